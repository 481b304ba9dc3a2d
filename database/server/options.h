// The options of the thread that serves database workers, as a tree: section "TarnwickThread" of an
// application's options names them by their paths.
//
//     tarnwick/postgre_name = ./dravel_postgre_64        a plain postgre_name is ignored
#pragma once

#include <climits>
#include <functional>
#include <string>
#include <vector>

#include "database/options/properties.h"
#include "foundation/lists/option.h"
#include "foundation/threads/told_once.h"

// From 1 on the thread logs more of what it does. One level for the process.
int GetAppVerboseLevel();
int SetAppVerboseLevel(int level);  // the one before

class TarnwickOptions : public GPropertyList {
public:
    TarnwickOptions();

    std::string GetProcessName(int database_type);  // the program that works such a database
    std::string GetClientName(int database_type);   // for people
    // What workers of this type find in the list "dravel" of the access point unless that says otherwise.
    KVListOwner GetDravelOptions(int database_type) const;

    // The address on which workers are served, and to which they are told to connect.
    GProperty& host = add<GFileNameProperty>("host", "localhost", not_null);
    // When an open asks for none.
    GIntegerProperty& dbprocesses_per_client =
        add<GIntegerProperty>("dbprocesses_per_client", "1", 1, INT_MAX);
    // Seconds; 0 and below: none.
    GIntegerProperty& db_request_timeout = add<GIntegerProperty>("db-request-timeout", "0", INT_MIN, INT_MAX);
    // Seconds to register, and to end.
    GIntegerProperty& client_stop_timeout = add<GIntegerProperty>("client_stop_timeout", "30", 0, INT_MAX);

    // Passed on to the workers.
    GProperty& stored_proc_result_table =  // read after each procedure; 0: none
        add<GStringProperty>("stored_proc_result_table", "0", 3);
    GProperty& autocommit = add<GBooleanProperty>("autocommit", "on", 8);
    GProperty& oracle_bind = add<GBooleanProperty>("oracle_bind", "off", 8);
    GProperty& tran_batch_mode = add<GBooleanProperty>("tran_batch_mode", "0", 0);
    GProperty& ignore_dbname = add<GBooleanProperty>("ignore_dbname", "no", 8);
    GProperty& reconnect_timeout = add<GIntegerProperty>("reconnect_timeout", "3600", 0, INT_MAX);

    // Prints a worker's counters when it is released, from debug level 1 on.
    GIntegerProperty& dump_connection = add<GBooleanProperty>("dump_connection", 1, 2, 8);

private:
    GPropertyList& mssql_ = add<GPropertyList>("mssql", NULL_PROPERTY, not_null);
    GIntegerProperty& max_binding_memory_ =
        mssql_.add<GIntegerProperty>("max-binding-memory", "250", 1, INT_MAX);
    GProperty& utf8_ucs2_ = mssql_.add<GBooleanProperty>("utf8-ucs2", "false", 3);
};

namespace quorvane {

// The root of the tree: the list TarnwickThread with the list tarnwick, and what lies beside that.
class ThreadOptions : GPropertyList {
public:
    using Refused = std::function<void(const std::string& path, const std::string& value)>;
    // Told of each value that an option can't have, but not again when the next load has it, too: it may
    // come with every attempt to reach a database.
    explicit ThreadOptions(Refused refused);

    // Takes what an application's options name, or gives it its default. All else stays.
    void load(const TKVList* application, bool is_default = false);
    bool set(const std::string& path, const char* value);  // false: unknown, or refused
    static std::vector<Option> rows();                     // all that section "TarnwickThread" may have

    TarnwickOptions& tarnwick() const { return tarnwick_; }
    int debug() const { return debug_; }  // developer's traces up to this level

private:
    void onError(GPropertyList& owner, PropertyResult result, const std::string& name,
                 const std::string& value) override;

    const Refused refused_;
    ToldOnce told_;
    GPropertyList& thread_ = add<GPropertyList>("TarnwickThread");
    TarnwickOptions& tarnwick_ = thread_.add<TarnwickOptions>();
    int debug_ = 0;
};

}  // namespace quorvane
