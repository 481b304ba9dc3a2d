# The 32-bit build: the machine's own headers, and i386 libraries that lie in the build folder.
set(packages ${PROJECT_BINARY_DIR}/packages)
if(NOT EXISTS ${packages})
    message(STATUS "Downloading i386 libraries")
    execute_process(COMMAND ${PROJECT_SOURCE_DIR}/cmake/i386_packages.sh ${packages} COMMAND_ERROR_IS_FATAL ANY)
endif()

set(libraries ${packages}/usr/lib/i386-linux-gnu)
set(OPENSSL_SSL_LIBRARY ${libraries}/libssl.so.3)
set(OPENSSL_CRYPTO_LIBRARY ${libraries}/libcrypto.so.3)
set(PostgreSQL_LIBRARY ${libraries}/libpq.so.5)
set(SQLite3_LIBRARY ${libraries}/libsqlite3.so.0)
# They need others, from both folders.
set(CMAKE_BUILD_RPATH ${libraries} ${packages}/lib/i386-linux-gnu)
add_link_options(-Wl,--disable-new-dtags)
# Some headers lie in the folder of the machine's architecture, though they are the same for all.
add_compile_options(-idirafter /usr/include/x86_64-linux-gnu)

# Not every kernel runs i386 programs. Emulated ones abort when a signal is to end them, or has interrupted a wait
# for another thread, show their command line, and can't start others, so these tests are left out.
execute_process(COMMAND /lib/ld-linux.so.2 --version RESULT_VARIABLE is_refused OUTPUT_QUIET ERROR_QUIET)
if(is_refused OR CMAKE_CROSSCOMPILING_EMULATOR)
    set(CMAKE_CROSSCOMPILING_EMULATOR qemu-i386-static)
    string(JOIN ":" QUORVANE_TEST_FILTER "-HubTest.*" "BrisletTest.ChangesAHubThatRuns"
           "BrisletTest.EndsWhenTheServerIsSilentOrTheUserWantsIt" "LoopTest.ASignalHandlerEndsThePoll"
           "*ASignalThatComesWithInputDoesNotHideIt/*_network"
           "DatabaseTest.SaysAtOnceWhyAWorkerCantBeStarted" "OracleWorker.NeedsNoClientLibraryToStart")
endif()
