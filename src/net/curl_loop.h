#pragma once

#include <curl/curl.h>

#include <memory>

#include "net/runtime.h"

namespace korvel {

// A request that a CurlLoop carries out. `go_on` is never called from within libcurl, so it may do
// anything, even destroy the transfer.
class CurlTransfer {
 public:
    // Called when the transfer has ended, before `go_on`. After this call, `curl_easy_getinfo` no
    // longer returns the connection's socket.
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

// Runs libcurl's transfers on the event loop of one worker thread. All HTTP clients on that thread
// can share the CurlLoop, because libcurl never reuses a connection for a request that needs
// another proxy. Use it only on that thread. It is destroyed together with the worker.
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
