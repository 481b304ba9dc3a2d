// Tables for which several rows may come in one statement, and with parameters in place of literals: nobody
// can tell them from single inserts.
#pragma once

#include <libpq-fe.h>

#include <string>

// In doubt false. Only inside a transaction, which goes on whatever the server thinks of the question. The
// table is the one that an insert would find under this name.
bool is_ordinary_table(PGconn* connection, const std::string& table, bool is_question_prepared);

// The question, which takes the server a tenth of the time when it has it prepared under this name.
extern const std::string ordinary_table_question;
constexpr char ordinary_table_question_name[] = "question";
