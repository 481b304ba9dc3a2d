#include <algorithm>
#include <iterator>

#include "database/protocol/protocol.h"
#include "workers/oracle/connection.h"

using namespace database_error;

int DBManager::ErrConvert(int vendor_error) {
    static constexpr struct {
        int first, last;
        int code;
    } codes[] = {
        // the first that fits
        {60, 60, deadLock},           {511, 511, notConnected},     {530, 530, notConnected},
        {903, 903, notFound},         {904, 904, cantOpen},         {942, 943, notFound},
        {1001, 1001, notConnected},   {1004, 1005, cantOpen},       {1012, 1012, notConnected},
        {1014, 1014, notConnected},   {1017, 1017, cantOpen},       {1031, 1031, noPrivilege},
        {1034, 1035, notConnected},   {1071, 1071, notConnected},   {1089, 1090, notConnected},
        {1722, 1722, typeConversion}, {1800, 1899, typeConversion}, {3113, 3114, notConnected},
        {3135, 3135, notConnected},   {4030, 4031, noMem},          {6500, 6500, noMem},
        {6502, 6502, typeConversion}, {6511, 6511, cantOpen},       {6559, 6560, invalidPosition},
        {6564, 6564, notFound},       {12154, 12154, notConnected}, {12203, 12203, notConnected},
        {12541, 12541, notConnected}, {12560, 12560, notConnected}, {12571, 12571, notConnected},
        {25403, 25403, notConnected}, {25406, 25406, notConnected}, {25400, 25425, dbFailover},
    };
    const auto* const row = std::ranges::find_if(
        codes, [=](const auto& range) { return range.first <= vendor_error && vendor_error <= range.last; });
    return row == std::end(codes) ? serverError : row->code;
}
