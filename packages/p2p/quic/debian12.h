#pragma once
// Lets our code, which is written for version 1 of ngtcp2, use the older version in Debian 12.
// Delete this file once Korvel no longer supports Debian 12.

#include <ngtcp2/ngtcp2.h>

#define qlog_write qlog.write

struct ngtcp2_transport_params_1 : ngtcp2_transport_params {
    uint8_t original_dcid_present;  // Not used: the older library always sends original_dcid.
};
#define ngtcp2_transport_params ngtcp2_transport_params_1

struct ngtcp2_pkt_hd_1 : ngtcp2_pkt_hd {
    const uint8_t* token;
    size_t tokenlen;
};
inline int ngtcp2_accept(ngtcp2_pkt_hd_1* head, const uint8_t* packet, size_t size) {
    const int result = ngtcp2_accept(static_cast<ngtcp2_pkt_hd*>(head), packet, size);
    head->token = head->ngtcp2_pkt_hd::token.base;
    head->tokenlen = head->ngtcp2_pkt_hd::token.len;
    return result;
}
#define ngtcp2_pkt_hd ngtcp2_pkt_hd_1

#define ngtcp2_conn_info ngtcp2_conn_stat
#define ngtcp2_conn_get_conn_info ngtcp2_conn_get_conn_stat

#define ngtcp2_ccerr ngtcp2_connection_close_error
#define ngtcp2_ccerr_set_application_error ngtcp2_connection_close_error_set_application_error
#define ngtcp2_ccerr_set_tls_alert ngtcp2_connection_close_error_set_transport_error_tls_alert
#define ngtcp2_ccerr_set_liberr ngtcp2_connection_close_error_set_transport_error_liberr

inline const ngtcp2_ccerr* ngtcp2_conn_get_ccerr(ngtcp2_conn* connection) {
    thread_local ngtcp2_ccerr error;
    ngtcp2_conn_get_connection_close_error(connection, &error);
    return &error;
}

inline int ngtcp2_conn_shutdown_stream_read(ngtcp2_conn* connection, uint32_t, int64_t stream,
                                            uint64_t code) {
    return ngtcp2_conn_shutdown_stream_read(connection, stream, code);
}
