#include "workers/framework/program.h"
#include "workers/oracle/connection.h"

int main(int argc, char** argv, char** envp) {
    init_oci();  // without the library, opening a database fails and says why
    DBManager manager;
    return dravel(argc, argv, envp, &manager);
}
