/*
 * Runs the framework's main program with a manager for PostgreSQL connections.
 */
#include "workers/framework/program.h"
#include "workers/postgresql/connection.h"

int main(int argc, char** argv, char** envp) {
    DBManager manager;
    return dravel(argc, argv, envp, &manager);
}
