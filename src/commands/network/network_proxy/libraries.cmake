pkg_check_modules(JAVASCRIPT REQUIRED IMPORTED_TARGET javascriptcoregtk-4.1)
target_link_libraries(app PUBLIC PkgConfig::JAVASCRIPT)
