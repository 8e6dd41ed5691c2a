pkg_check_modules(PIXBUF REQUIRED IMPORTED_TARGET gdk-pixbuf-2.0 libwebp)
target_link_libraries(app PUBLIC PkgConfig::PIXBUF)
