/*
 * Turns a call given as text into an anonymous PL/SQL block, binds each parameter to it by name,
 * runs it once and copies the output parameters into the result. The vendor gets addresses inside
 * the list of arguments when they are bound and uses them during the execution, so the list must
 * neither move nor go before that is over. A step that fails ends the call with null.
 */
#include "workers/oracle/procedure.h"

namespace {

constexpr size_t most_name_characters = 64;
constexpr size_t output_size = 32767;  // the longest text that a procedure can answer

struct Argument {
    uint16_t type;
    std::string bytes;  // as the vendor reads or writes them
    int16_t indicator = 0;
    OCIBind* bind = nullptr;
};

// In 4 bytes when they hold the number, else in 8.
template <class Short, class Long>
Argument number_argument(uint16_t type, Long number) {
    const auto bytes_of = [](auto value) {
        return std::string(reinterpret_cast<const char*>(&value), sizeof value);
    };
    // 7 survives the way to int32_t and back and goes in 4 bytes, 9007199254740993 doesn't and
    // goes in 8. Likewise 0.5 fits a float and 0.1 doesn't.
    const auto short_number = static_cast<Short>(number);
    return {type, static_cast<Long>(short_number) == number ? bytes_of(short_number) : bytes_of(number)};
}

Argument argument_of(const DBSPParam& parameter) {
    switch (parameter.type) {
        case SPT_LONG:
            return number_argument<int32_t>(SQLT_INT, parameter.lvalue);
        case SPT_NUMBER:
            return number_argument<float>(SQLT_FLT, parameter.number);
        case SPT_OUTPUT:
            return {SQLT_CHR, std::string(output_size, '\0'), -1};  // else it is sent as a value
        default:
            // SQLT_STR ends at a NUL, so one is added here and counted in the bound size.
            return {SQLT_STR, parameter.value + '\0'};
    }
}

// begin PROCEDURE(a=>:a,b=>:b); end;
std::string block_of(const DBSPParamParser& call) {
    std::string block = "begin\n" + call.spname + "(";
    for (const DBSPParam& parameter : call.params) {
        if (block.back() != '(') block += ',';
        block.append(parameter.name).append("=>:").append(parameter.name);
    }
    return block + ");\nend;";
}

}  // namespace

std::unique_ptr<DBSPResult> call_procedure(DBConnection& connection, const char* text) {
    DBSPParamParser call;
    if (call.Parse(text, most_name_characters, 0, true) < 0) return nullptr;
    const OciStatement statement = connection.prepare(block_of(call).c_str());
    if (!statement) return nullptr;

    std::vector<Argument> arguments;
    arguments.reserve(call.params.size());  // they stay where they are bound
    for (const DBSPParam& parameter : call.params) {
        Argument& argument = arguments.emplace_back(argument_of(parameter));
        if (!connection.succeeded(g_OCIBindByName(
                statement.get(), &argument.bind, connection.error(), (":" + parameter.name).c_str(), -1,
                argument.bytes.data(), int32_t(argument.bytes.size()), argument.type, &argument.indicator,
                nullptr, nullptr, 0, nullptr, OCI_DEFAULT))) {
            return nullptr;
        }
    }
    if (!connection.execute(statement.get(), 1)) return nullptr;

    auto result = std::make_unique<DBSPResult>();
    for (size_t i = 0; i < arguments.size(); ++i) {
        if (call.params[i].type != SPT_OUTPUT) continue;
        // The buffer began as zeros, so the text ends at the first one behind the answer. A
        // negative indicator means null.
        result->add_output(call.params[i].name,
                           arguments[i].indicator < 0 ? nullptr : arguments[i].bytes.c_str());
    }
    return result;
}
