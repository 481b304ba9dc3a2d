// Section "transport" of a connection's properties: what it can say, and what the log tells of the rest.
#pragma once

#include <string>
#include <string_view>

struct xkv_list_tag;

namespace quorvane {

// Whoever reads one names it so: a name that isn't in the list doesn't compile.
class TransportParameter {
public:
    static constexpr const char* names[] = {
        "tls",         "certificate",           "certificate-key", "trusted-ca",   "crl",
        "tls-mutual",  "client-auth",           "cipher-list",     "sec-protocol", "address",
        "port",        "tls-target-name-check", "ip-version",      "ip-tos",       "timeout"};

    consteval TransportParameter(const char* name) {
        while (std::string_view(*at_) != name) ++at_;
    }
    operator const char*() const { return *at_; }

private:
    const char* const* at_ = names;
};

struct TransportSwitch {
    TransportParameter name;
    bool by_default;
    enum { digits, words } takes;  // 1 and 0 only, or `on`, `false` and their kind, too
    const char* otherwise;         // what people are told that happens with other values

    bool is_on(xkv_list_tag* properties) const;
};
// The first two take no words: where one stands, it would shut out clients that speak in the clear, or let in
// strangers.
inline constexpr TransportSwitch
    tls = {"tls", false, TransportSwitch::digits, "all goes in the clear"},
    client_auth = {"client-auth", true, TransportSwitch::digits, "clients are asked for a certificate"},
    tls_mutual = {"tls-mutual", false, TransportSwitch::words, "clients without a certificate get in"};

// Tell the log, once, what somebody may count on though it has no effect.
void tell_without_effect(const std::string& fault);
void tell_wrong_value(TransportParameter name, std::string_view value, const char* can_be,
                      const char* otherwise);
// Names that are nearly right. All others may be the program's own.
void tell_unread_parameters(xkv_list_tag* properties);

}  // namespace quorvane
