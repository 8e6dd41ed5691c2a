korvel_library(p2p FOLDERS packages/p2p USES net)
# Name these libraries directly. With the flags that pkg-config adds for them, ccache wouldn't
# recognise the application's files.
target_link_libraries(p2p PRIVATE ngtcp2_crypto_gnutls ngtcp2 gnutls)
target_link_libraries(app PUBLIC p2p)
