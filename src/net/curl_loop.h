#pragma once

#include <curl/curl.h>

#include <memory>

#include "net/runtime.h"

namespace korvel {

// A request as the loop sees it. `go_on` is called from outside libcurl, so the transfer may do
// anything there, even destroy itself.
class CurlTransfer {
 public:
    // The transfer has ended, and its handle still has the details. A call of `go_on` follows.
    virtual void ended(CURLcode code) = 0;
    virtual void go_on() = 0;

    // libcurl's callbacks call the next two functions, so these must not start or end transfers.
    virtual bool has_response_head() const = 0;
    // libcurl now waits until it can receive (CURL_POLL_IN), send (CURL_POLL_OUT) or both. Called
    // only when that changes.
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

    // Returns an empty handle for a new request.
    CURL* take_handle();
    void start(CURL* handle, CurlTransfer& transfer);
    // For libcurl's callbacks: calls the transfer's `go_on` as soon as libcurl has returned.
    void wake(CurlTransfer& transfer);
    // Takes a handle back. Ends the transfer if it is still running.
    void give_back(CURL* handle, CurlTransfer& transfer);

 private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace korvel
