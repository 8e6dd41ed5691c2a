pkg_check_modules(PLIST REQUIRED IMPORTED_TARGET libplist-2.0)
target_link_libraries(app PUBLIC PkgConfig::PLIST)
