/*
 * Checks what happens where no module can be loaded: each attempt fails with the same code, but
 * the reason is printed once. The code under test remembers printed reasons for the life of the
 * process, so an earlier failure there would leave nothing to capture.
 */
#include "connection/security/module_loader.h"

#include <gtest/gtest.h>

#include <string>

#include "connection/connlib.h"

// These tests have no module in their library path.
TEST(SecurityModule, WithoutOneOnlyTlsFails) {
    testing::internal::CaptureStderr();
    for (int attempt = 0; attempt < 2; attempt++)
        EXPECT_EQ(ConnLoadSecurityModule(), CONN_ERROR_NO_SECURITY_MODULE);
    const std::string printed = testing::internal::GetCapturedStderr();
    const std::string line = "'libkrellis_openssl_64.so', error code 'Unable to load any module file'";
    EXPECT_NE(printed.find(line), std::string::npos) << printed;
    // The first and the last occurrence are the same one.
    EXPECT_EQ(printed.find(line), printed.rfind(line)) << "told once: " << printed;
    EXPECT_EQ(commonlib_get_ossiran_version_info(), nullptr);
}
