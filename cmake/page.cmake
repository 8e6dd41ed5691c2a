# Build the page again when one of its sources has changed.
file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS frontend/src/* frontend/public/*)
list(FILTER page_sources EXCLUDE REGEX "\\.test\\.tsx?$|/native/contract\\.ts$")
set(page ${PROJECT_SOURCE_DIR}/frontend/dist/index.html)
add_custom_command(OUTPUT ${page}
    COMMAND npm run --silent build -- --logLevel warn
    DEPENDS ${page_sources} ${contract} frontend/index.html frontend/vite.config.ts frontend/package-lock.json
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/frontend VERBATIM)

# Build the page's files into the program.
set(embedded_page ${CMAKE_BINARY_DIR}/embedded_page)
add_custom_command(OUTPUT ${embedded_page}.cpp ${embedded_page}.bin
    COMMAND python3 cmake/embed_page.py frontend/dist ${embedded_page}
    DEPENDS cmake/embed_page.py ${page}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
set_source_files_properties(${embedded_page}.cpp PROPERTIES OBJECT_DEPENDS ${embedded_page}.bin)
add_library(embedded_page STATIC ${embedded_page}.cpp)
target_link_libraries(embedded_page PUBLIC shell)
add_dependencies(embedded_page precompiled)

korvel_library(shell_gtk FOLDERS src/shell/gtk USES shell embedded_page PkgConfig::GTK_SHELL)
if(KORVEL_AUTOMATION)
    target_compile_definitions(shell_gtk PRIVATE KORVEL_AUTOMATION)
endif()

add_executable(korvel src/main.cpp)
target_link_libraries(korvel PRIVATE app shell_gtk)
