#include "workers/oracle/binding.h"

#include <algorithm>
#include <cstring>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"

using namespace database_error;

namespace {

// The vendor's type for a column type of the protocol, or 0.
uint16_t vendor_type(int type) {
    constexpr uint16_t large_types[] = {SQLT_LVC, SQLT_LVB, SQLT_CLOB, SQLT_BLOB};  // of 12 to 15
    if (type >= 1 && type <= 11) return SQLT_STR;
    return type >= 12 && type <= 15 ? large_types[type - 12] : uint16_t(0);
}

// Of memory, for the elements of a column: one long value makes all of them long.
constexpr size_t most_bytes = 256 * 1024 * 1024;

// Bytes that an element takes for a value of this length.
size_t element_size(uint16_t type, size_t length) {
    switch (type) {
        case SQLT_STR:
            return length + 1;
        case SQLT_LVC:
        case SQLT_LVB:
            return sizeof(int32_t) + length;
        default:
            return sizeof(OCILobLocator*);
    }
}

}  // namespace

bool DBBinding::Init(int columns, const char* statement, int) {
    text_ = statement;
    connection_.status().clear();
    if (static_cast<size_t>(columns) > text_.size()) {
        dberrlog("Binding: stmt='%s' has fewer than %d placeholders\n", statement, columns);
        return false;
    }
    columns_.resize(static_cast<size_t>(columns));
    statement_ = connection_.prepare(statement);
    if (!statement_) dblog("Can't prepare SQL-statement\n");
    return statement_ != nullptr;
}

// What was bound stays; only the large objects went with the session.
bool DBBinding::ReInit() {
    for (const Column& column : columns_) {
        if (column.lobs) column.lobs->forget();
    }
    return true;
}

bool DBBinding::InitColumn(int number, const char* name, int type, int size) {
    Column& column = columns_[static_cast<size_t>(number)];
    column.name = name ? name : "";
    column.type = vendor_type(type);
    column.size = column.type == SQLT_STR ? size : 0;
    if (Verbose > 2 && Debug > 4) {
        dblog("Column=%d, name='%s', type=%d, OCIType=%d, size=%d\n", number, column.name.c_str(), type,
              column.type, size);
    }
    if (column.type == 0) return connection_.status().refuse(typeConversion, "Incorrect column type\n");
    if (column.type == SQLT_CLOB || column.type == SQLT_BLOB) {
        column.lobs = std::make_unique<TemporaryLobs>(
            connection_, column.type == SQLT_CLOB ? OCI_TEMP_CLOB : OCI_TEMP_BLOB);
    }
    return true;
}

bool DBBinding::SetRows(int rows) {
    connection_.status().clear();
    if (Verbose > 2 && Debug > 4) dblog("Set count of rows to %d\n", rows);
    rows_ = rows;
    for (Column& column : columns_) {
        column.values.assign(static_cast<size_t>(rows), nullptr);
        // The first time, to hear whether the vendor takes the column.
        if (column.element_size == 0 && !make_room(column, 1, element_size(column.type, 0))) {
            dblog("can't set number of rows\n");
            return false;
        }
    }
    return true;
}

bool DBBinding::SetValue(int row, int column, const char* text, bool is_null) {
    if (column < 0 || column >= GetCols()) return false;
    if (columns_[static_cast<size_t>(column)].set(row, text, is_null, connection_.status())) return true;
    dblog("Can't set value for %d row in %d column\n", row, column);
    return false;
}

bool DBBinding::Execute(int rows) {
    connection_.status().clear();
    if (rows == 0) return true;
    if (rows > rows_) return connection_.status().refuse(invalidPosition, "There are no such rows");
    LobWrites texts, binaries;
    for (Column& column : columns_) {
        LobWrites& writes = column.type == SQLT_CLOB ? texts : binaries;
        if (!lay_out(column, static_cast<size_t>(rows), writes)) return false;
    }
    if (!texts.send(connection_) || !binaries.send(connection_)) {
        dblog("Can't write data into locators\n");
        return false;
    }
    if (connection_.execute(statement_.get(), rows)) return true;
    dblog("Can't execute binding\n");
    return false;
}

// The vendor hears of the size that is needed now: with more than 4000 bytes it may refuse short texts, too.
// The memory stays for later executions.
bool DBBinding::make_room(Column& column, size_t rows, size_t element_size) {
    if (element_size > most_bytes / rows) {
        return connection_.status().refuse(
            noMem, "The values of column '" + column.name + "' are too long for so many rows at once");
    }
    const size_t size = rows * element_size;
    const bool is_enough = rows <= column.indicators.size() && size <= column.elements.size();
    if (is_enough && element_size == column.element_size) return true;
    if (size > column.elements.size()) column.elements.resize(size);
    if (rows > column.indicators.size()) column.indicators.resize(rows);
    const auto position = static_cast<uint32_t>(&column - columns_.data()) + 1;
    const bool is_bound = connection_.succeeded(
        g_OCIBindByPos(statement_.get(), &column.bind, connection_.error(), position, column.elements.data(),
                       static_cast<int32_t>(element_size), column.type, column.indicators.data(), nullptr,
                       nullptr, 0, nullptr, OCI_DEFAULT));
    column.element_size = is_bound ? element_size : 0;
    return is_bound;
}

bool DBBinding::lay_out(Column& column, size_t rows, LobWrites& writes) {
    size_t longest = 0;
    for (const char* value : column.values) longest = std::max(longest, value ? strlen(value) : 0);
    if (!make_room(column, rows, element_size(column.type, longest))) return false;
    if (column.lobs && !column.lobs->reserve(rows)) return false;

    for (size_t row = 0; row < rows; ++row) {
        const char* const value = column.values[row];
        column.indicators[row] = value ? 0 : -1;
        if (!value && !column.lobs) continue;
        char* const element = column.elements.data() + row * column.element_size;
        const size_t length = value ? strlen(value) : 0;
        if (column.lobs) {  // also for a NULL, since the vendor may look at every one
            OCILobLocator* const locator = column.lobs->emptied(row, length);
            if (!locator) {
                dblog("ERROR. Can't set value for '%s' column in %zu row (length: %zu).\n",
                      column.name.c_str(), row, length);
                return false;
            }
            memcpy(element, &locator, sizeof locator);
            writes.add(locator, value, length);
        } else if (column.type == SQLT_STR) {
            memcpy(element, value, length + 1);
        } else {
            const auto size = static_cast<int32_t>(length);
            memcpy(element, &size, sizeof size);
            memcpy(element + sizeof size, value, length);
        }
    }
    return true;
}
