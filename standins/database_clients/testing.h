// A new database for the client libraries, and tests of a vendor's layer that is connected to one.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "foundation/testing.h"
#include "workers/framework/interfaces.h"

struct TestDatabase {
    TestDatabase() { std::ofstream(file).close(); }

    const TempFolder folder;
    const std::string file = folder.path() + "/database";
};

class DatabaseTest : public testing::Test {
protected:
    explicit DatabaseTest(IDBManager& manager) : connection(manager.CreateConnection()) {}
    ~DatabaseTest() override { connection->Disconnect(); }
    void SetUp() override {
        ASSERT_TRUE(connection->Connect(database.file.c_str(), "", "user", "password", "test")) << why();
        ASSERT_TRUE(connection->SetAutoCommit(true));
    }

    void run(const std::string& sql) {
        ASSERT_TRUE(connection->ExecuteSQL(sql.c_str(), 1)) << sql << ": " << why();
    }
    std::string why() const { return connection->GetStatus().GetDbErrMess1(); }
    int error() const { return connection->GetStatus().GetError(); }

    // "a,b;c,NULL;", or how far it came and then "failed"
    std::string select(const std::string& sql, int limit = -1) {
        return rows(connection->ExecuteSelect(sql.c_str(), limit));
    }
    static std::string rows(IDBResult* result) {
        std::string text;
        if (!result) return "failed";
        IDBRESULT_CODE code;
        while ((code = result->GetNextRow()) == IDB_OK) {
            for (int column = 0; column < result->GetColsNumber(); ++column) {
                bool is_null = false;
                const std::string value(result->GetColValue(column, is_null));
                text += (column > 0 ? "," : "") + (is_null ? "NULL" : value);
            }
            text += ';';
        }
        return code == IDB_NOMORE ? text : text + "failed";
    }
    // "name=value;"
    static std::string outputs(IDBResult* result) {
        std::string text;
        for (int i = 0; result && i < result->GetParsNumber(); ++i) {
            bool is_null = false;
            const std::string value(result->GetParValue(i, is_null));
            text += result->GetParName(i) + '=' + (is_null ? "NULL" : value) + ';';
        }
        return text;
    }

    // With the placeholders :a, :b... of these types and this size, in characters.
    std::unique_ptr<IDBBinding> binding_of(const char* sql, const std::vector<int>& types, int size = 10) {
        auto binding = connection->CreateBindingEx(sql, 0);
        bool ready = binding->Init(int(types.size()), sql, 0);
        for (size_t i = 0; ready && i < types.size(); ++i)
            ready = binding->InitColumn(int(i), std::string(1, char('a' + i)).c_str(), types[i], size);
        EXPECT_TRUE(ready) << why();
        return binding;
    }
    // A null pointer is a NULL.
    static bool execute(IDBBinding& binding, const std::vector<std::vector<const char*>>& rows) {
        if (!binding.SetRows(int(rows.size()))) return false;
        for (size_t row = 0; row < rows.size(); ++row) {
            binding.StartRow(int(row));
            for (size_t i = 0; i < rows[row].size(); ++i) {
                const char* const value = rows[row][i];
                if (!binding.SetValue(int(row), int(i), value ? value : "", !value)) return false;
            }
            if (!binding.EndRow(int(row))) return false;
        }
        return binding.Execute(int(rows.size()));
    }

    const TestDatabase database;
    const std::unique_ptr<IDBConnection> connection;
};
