target_link_libraries(app PUBLIC ZLIB::ZLIB)
