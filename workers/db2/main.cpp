/*
 * Runs dravel with one DBManager and returns its exit code.
 */
#include "workers/db2/connection.h"
#include "workers/framework/program.h"

int main(int argc, char** argv, char** envp) {
    DBManager manager;
    return dravel(argc, argv, envp, &manager);
}
