// Commands that go to the server one after the other without a wait for their answers. The server skips what
// follows a failed one. Meanwhile the connection can't be used in another way.
#pragma once

#include <functional>
#include <string>

#include "workers/postgresql/result.h"

class Pipeline {
public:
    explicit Pipeline(PGconn* connection);
    ~Pipeline();  // waits until the server has worked all of them
    Pipeline(const Pipeline&) = delete;
    Pipeline& operator=(const Pipeline&) = delete;

    // False: it can't be sent.
    bool send(const char* sql, int parameters = 0, const char* const* values = nullptr);
    bool prepare(const std::string& name, const std::string& statement);
    bool send_prepared(const std::string& name, int parameters, const char* const* values);
    // The answers up to here come as soon as they are there, not once many are. This costs both sides time.
    void hurry();
    void end();  // nothing else will be sent: the last answer and the end of the pipeline come together

    // To the first one that is still unanswered; nothing: the connection is lost. While it isn't there,
    // `wait` gets the socket and may come back at any time.
    Postgres<PGresult> answer(const std::function<void(int socket)>& wait = {});

private:
    bool sent(int result);

    PGconn* connection_;
    bool has_ended_ = false;
    size_t sent_ = 0, hurried_ = 0, answered_ = 0;
};
