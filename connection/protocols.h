// How messages are told apart on a stream: the framings of the library, tables of an application's own, and
// which of them new connections get.
#pragma once

struct connection;
struct xkv_list_tag;

// ADDP looks after the other end only when the client's parameters say so: "protocol=addp;addp-timeout=5"
// asks after five seconds without a word.
enum CONN_PROTO : int {
    CONN_PROTO_UNKNOWN = -1,
    CONN_PROTO_DEFAULT = 0,
    CONN_PROTO_TCP = 1,     // a raw stream
    CONN_PROTO_UDP = 2,     // datagrams: with one peer by ConnConnect, with anybody by ConnCreateServer
    CONN_PROTO_SIMPLE = 3,  // a length before each message; empty ones don't arrive
    CONN_PROTO_ADDP = 4,    // the same, and each end notices when the other is dead
    CONN_PROTO_KPL = 5,     // retired: refused
    CONN_PROTO_EXT = 6,     // the application's own table
    CONN_PROTO_HELLO = 7,
    CONN_PROTO_STAT = 8,
    CONN_PROTO_SETUP = 9,  // servers: finds out what each client speaks. What leaves before that isn't framed
    CONN_PROTO_SOCKET = 10,
    CONN_PROTO_FD = 11,  // a descriptor of the application
};

// An application's own framing. Each operation gets the connection's record first; it must not block, and
// what it hands out stays its own. All may be null but proto_packet_length, proto_process_input and one
// way of output.
struct protocol {
    int (*proto_init)(connection*);  // 0, or the connection is closed
    int (*proto_dispose)(connection*);
    // Length of the next packet; 0: too little to tell; below: not this protocol.
    int (*proto_packet_length)(connection*, unsigned char* data, int size);
    int (*proto_process_input)(connection*, unsigned char* data, int size, unsigned char** out,
                               int* out_size);
    int (*proto_process_output)(connection*, unsigned char* data, int size, unsigned char** out,
                                int* out_size);
    int (*proto_configure)(connection*, xkv_list_tag* params);
    // Instead of proto_process_output: the encoded length, then the encoding itself.
    int (*proto_output_length)(connection*, unsigned char* data, int size);
    int (*proto_output_copy)(connection*, unsigned char* data, int size, unsigned char* out, int offset,
                             int length);
    int pkt_header_len;
};

// These stand for the library's own framings; their operations are null.
extern protocol conn_tcp_protocol, conn_udp_protocol, conn_simple_protocol, addp_protocol, kpl_protocol,
    setup_protocol;

// What socket-style connections and servers get that name no framing.
extern protocol* conn_default_protocol;
extern protocol* conn_server_default_protocol;
extern xkv_list_tag* conn_default_proto_params;  // for the next client connection only

extern "C" {
void conn_set_default_protocol(protocol* table);  // null: simple
protocol* _conn_set_default_protocol(protocol* table);
void conn_set_server_default_protocol(protocol* table);  // null: setup
protocol* _conn_get_client_default_protocol();
protocol* _conn_get_server_default_protocol();
xkv_list_tag* conn_get_default_proto_params();  // a copy
void conn_clr_default_proto_params();

int conn_detect_protocol(const void* header, int length);
int conn_get_proto_by_ref(protocol* table);
int conn_get_proto_by_name(const char* name);  // null: simple; unknown: -1
protocol* conn_get_protocol_by_name(const char* name);
const char* ConnGetProtocolNameDebug(int id);
int conn_is_default_transport(const char* name);
int conn_is_default_protocol(const char* name);

// On an open connection; 0 or -1.
int conn_set_protocol(int fd, protocol* table);
int conn_protocol_reconfig(int fd, xkv_list_tag* params);
int setup_protocol_by_fd(int fd, xkv_list_tag* params);
int addp_xoff(int fd, int seconds);  // asks the peer not to poll for so long
int addp_xon(int fd);
// For who waits for a connection without running timers: does what its keep-alive has to do by now. May raise
// event 8.
void addp_check(int fd);

// What the peer's program has read, which its system can't tell. From the first call on, marks follow what is
// written here: at once after a pause, else some ten a second. The peer answers a mark when it has come to it.
// Gives the number of messages written since then for which that is still to come; a connection that has
// failed still knows. `ask`: a mark follows them now.
int addp_unread(int fd, bool ask);
// For who is about to close the connection: reads on to the peer's next mark, answers it and leaves what comes
// behind it, as the peer can send that to somebody else. True once the mark has come. `stop` false: reads on
// as before, with nothing left out.
bool addp_read_to_mark(int fd, bool stop);

int setup_client_protocol_configure(const char* server_name);  // from the local configuration file
int setup_server_protocol_configure(...);                      // does nothing: 0
int addp_xconfig(...);                                         // does nothing: -1
}
