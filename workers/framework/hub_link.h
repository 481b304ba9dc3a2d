// The worker's one connection to the hub, which sends requests and gets replies.
#pragma once

#include <deque>
#include <string>

#include "foundation/messages/message.h"

int connect_to_hub(const std::string& host, int port);  // the socket, or -1
// Adds what has come to the requests; a packet that is no message comes as nothing.
void collect(std::deque<MessageOwner>& requests);
bool receive(std::deque<MessageOwner>& requests);  // waits while there are none; false: none will come
void fnSendToClient(MessageOwner reply);           // takes its time when the hub doesn't read
void send_at_once();                               // what was sent doesn't wait for the next receive
bool hub_is_gone();                                // nobody reads any more
bool hub_failed();                                 // the connection ended with an error, not by being closed
void close_hub_link();
