korvel_library(p2p FOLDERS packages/p2p USES net)
# Plain names: the flags that pkg-config adds for them would make every file of the application
# another one to ccache.
target_link_libraries(p2p PRIVATE ngtcp2_crypto_gnutls ngtcp2 gnutls)
target_link_libraries(app PUBLIC p2p)
