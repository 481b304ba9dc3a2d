// Finds, loads and keeps the security module of the process. It is loaded for the first connection that asks
// for TLS; a failed attempt is made again for the next.
#pragma once

#include "connection/security/security_module.h"

enum SCPROVIDER : int {
    SCPROVIDER_UNKNOWN = 0,
    SCPROVIDER_RSA_FIPS140 = 1,
    SCPROVIDER_RSA = 2,
    SCPROVIDER_OPENSSL_FIPS140 = 3,
    SCPROVIDER_OPENSSL = 4,
    SCPROVIDER_OS = 5,
};
const char* GetSecurityModuleName(SCPROVIDER provider);  // the file; null for an unknown one

int ConnLoadSecurityModule();  // 0 or 2001; log message 2002 says why, once
int ISChannel_Create(ISecuredConnection* connection, const _CONN_SC_CONFIG* config, ISChannel** channel);
void ISChannel_SetVerboseLevel(int level);
int ISChannel_Close();  // unloads the module; no channel may be left
