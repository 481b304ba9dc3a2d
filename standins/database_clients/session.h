// What both client libraries stand on: a login to a database that is an SQLite file, and statements there.
// What goes wrong is thrown as a Failure, which each library reports in its vendor's way.
#pragma once

#include <sqlite3.h>

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct Failure {
    int number;         // ORA-nnnnn
    std::string state;  // SQLSTATE
    std::string text;
};

struct Value {
    enum Kind { null, text, binary } kind = null;
    std::string bytes;
};

Value number(double value);  // as text that reads as the same

struct Procedure {
    std::vector<std::string> parameters;
    std::string body;
};

class Session {
public:
    Session(const std::string& file, const std::string& password);

    sqlite3* database() const { return database_.get(); }
    bool in_transaction() const { return !sqlite3_get_autocommit(database()); }
    void begin();  // unless a transaction is open
    void commit();
    void rollback();
    void check_constraints();  // the deferred ones, which else wait for the commit
    Procedure procedure(const std::string& name);

    [[noreturn]] void fail(int result);  // throws what the last call on the database left
    void warn() { warned_ = true; }
    bool take_warning() { return std::exchange(warned_, false); }
    void lose_answer() { loses_answer_ = true; }  // to the next commit
    bool takes_loss() { return std::exchange(loses_answer_, false); }
    void raise(Failure failure) { raised_ = std::make_unique<Failure>(std::move(failure)); }  // by a function

private:
    struct Close {
        void operator()(sqlite3* database) const { sqlite3_close_v2(database); }
    };
    void run(const char* sql);

    std::unique_ptr<sqlite3, Close> database_;
    std::unique_ptr<Failure> raised_;
    bool warned_ = false, loses_answer_ = false;
};

class Statement {
public:
    Statement(Session& session, const std::string& sql);

    int placeholders() const { return sqlite3_bind_parameter_count(statement_.get()); }
    int placeholder(const std::string& name) const;  // its position from 1, or 0
    void bind(int position, const Value& value);     // stays until it is bound again
    bool step();                                     // a row is there; begins a transaction for changes
    void run();                                      // all of it, from the start
    void rewind() { sqlite3_reset(statement_.get()); }
    bool found_nothing() const;  // to update or delete

    int columns() const { return sqlite3_column_count(statement_.get()); }
    std::string name(int column) const { return sqlite3_column_name(statement_.get(), column); }
    Value value(int column) const;

    // As the table declares it: "varchar(20)" is {"VARCHAR", 20}. An expression is a VARCHAR of 4000.
    struct Type {
        std::string name;
        int size;
    };
    Type type(int column) const;

private:
    struct Finalize {
        void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
    };
    Session& session_;
    std::unique_ptr<sqlite3_stmt, Finalize> statement_;
};

// Runs PROCEDURE(ARGUMENT, ...). An argument is an expression or one of the placeholders ":name" and "?1",
// "?2"..., and may have "parameter=>" in front. What the procedure sets comes back in the placeholders. Its
// queries, yet to be read, are its result sets.
std::vector<std::unique_ptr<Statement>> call(Session& session, const std::string& text,
                                             std::map<std::string, Value>& placeholders);

// The parts between separators, without the blanks in front of them and without empty ones.
std::vector<std::string> split(const std::string& text, char separator);

// What the vendors' SQL has and SQLite lacks.
void add_functions(Session& session);
std::string translate(const std::string& sql);  // SEQUENCE.NEXTVAL becomes a function
