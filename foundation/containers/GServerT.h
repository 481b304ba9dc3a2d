// Holds the connection to a server through a handle H. The derived class knows how to connect and disconnect;
// it also calls disconnect() in its destructor, as this one can no longer reach do_disconnect().
#pragma once

template <class H, class D>
class GTServer {
public:
    virtual ~GTServer() = default;

    int connect() {  // 1 when connected; a connection that there was is replaced, or kept when this one fails
        const H server = do_connect();
        if (!server) return 0;
        m_hServer = server;
        m_connected = 1;
        return 1;
    }
    int disconnect() {  // 1 when closed; else still connected, or not connected at all
        if (!m_connected || !do_disconnect()) return 0;
        m_connected = 0;
        m_hServer = {};
        return 1;
    }

    int is_connected() const { return m_connected; }
    void set_connected(int mode) { m_connected = mode; }
    H get_handler() const { return m_hServer; }
    void set_handler(H hServer) { m_hServer = hServer; }

protected:
    virtual H do_connect() { return {}; }      // the handle, or nothing
    virtual int do_disconnect() { return 0; }  // other than 0: closed

    int m_connected = 0;
    H m_hServer = {};
    D* m_pdServer = nullptr;
};
