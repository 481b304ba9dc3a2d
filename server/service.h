// The steps of a component that is started and stopped in order, such as the net listener, and timers that
// any thread may ask for.
#pragma once

#include <atomic>

enum TGServiceStatus : int {
    G_SERVICE_UNAVAILABLE = 0,
    G_SERVICE_STARTED = 1,
    G_SERVICE_STOPPED = 2,
    G_SERVICE_PENDING = 3,
};

// Each step answers 0, or -1 when it failed; one that doesn't fit the present status changes nothing.
class CGService {
public:
    virtual ~CGService() = default;

    virtual int create() { return move(G_SERVICE_UNAVAILABLE, G_SERVICE_STOPPED); }
    virtual int start() { return move(G_SERVICE_STOPPED, G_SERVICE_STARTED); }
    virtual int suspend() { return move(G_SERVICE_STARTED, G_SERVICE_PENDING); }
    virtual int resume() { return move(G_SERVICE_PENDING, G_SERVICE_STARTED); }
    virtual int stop() {
        move(G_SERVICE_STARTED, G_SERVICE_STOPPED);
        return move(G_SERVICE_PENDING, G_SERVICE_STOPPED);
    }
    virtual int destroy() {
        if (is_running()) stop();
        set_service_status(G_SERVICE_UNAVAILABLE);
        return 0;
    }

    TGServiceStatus get_service_status() const { return status_; }

protected:
    void set_service_status(TGServiceStatus status) { status_ = status; }
    bool is_running() const { return status_ == G_SERVICE_STARTED || status_ == G_SERVICE_PENDING; }

private:
    int move(TGServiceStatus from, TGServiceStatus to) {
        status_.compare_exchange_strong(from, to);
        return 0;
    }

    std::atomic<TGServiceStatus> status_ = G_SERVICE_UNAVAILABLE;  // any thread may ask
};

class CGTimerCallback {
public:
    virtual void HandleTimer(unsigned long arg) = 0;  // on the main thread

    // Once, after so many milliseconds; from any thread. It can't be taken back.
    void RegisterTimer(unsigned long msec, unsigned long arg);

protected:
    ~CGTimerCallback() = default;
};
