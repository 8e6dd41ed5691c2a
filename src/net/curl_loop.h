#pragma once

#include <curl/curl.h>

#include <memory>

#include "net/runtime.h"

namespace korvel {

// A request as the loop sees it. The loop calls from outside libcurl, so that the transfer may do
// anything, even destroy itself.
class CurlTransfer {
 public:
    // The exchange is over; the handle still knows how it went. `go_on` follows.
    virtual void ended(CURLcode code) = 0;
    virtual void go_on() = 0;

    // These two are called from within libcurl.
    virtual bool answered() const = 0;  // The answer has begun.
    // It waits until it can go on with receiving or sending (CURL_POLL_IN, CURL_POLL_OUT) or both.
    // Told only when that changes.
    virtual void waits_for(int /*what*/) {}

 protected:
    ~CurlTransfer() = default;
};

// libcurl's transfers on one worker, driven by that worker's event loop. All clients share it,
// since libcurl itself keeps connections with different proxies or certificates apart. It lasts as
// long as the worker and is touched only there.
class CurlLoop {
 public:
    static CurlLoop& of(Worker& worker);

    explicit CurlLoop(boost::asio::io_context& io);
    ~CurlLoop();

    // A handle to be furnished with a request.
    CURL* take_handle();
    void start(CURL* handle, CurlTransfer& transfer);
    // From within libcurl's callbacks: the transfer is to go on as soon as libcurl has returned.
    void wake(CurlTransfer& transfer);
    // Ends the transfer at once where it still runs.
    void give_back(CURL* handle, CurlTransfer& transfer);

 private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace korvel
