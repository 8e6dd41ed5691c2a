# Every .cpp file of a room belongs to that room's library; files ending in _test.cpp belong to the
# tests, a main.cpp to its program. So a new feature needs no change here.
function(korvel_sources result)
    set(found "")
    foreach(folder ${ARGN})
        file(GLOB_RECURSE files CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
        list(APPEND found ${files})
    endforeach()
    list(FILTER found EXCLUDE REGEX "_test\\.cpp$|/main\\.cpp$")
    set(${result} "${found}" PARENT_SCOPE)
endfunction()

# One precompiled header for everything: the standard library and fmt. It is named relative to the
# build folder, so that ccache serves every work tree from the same entries; ccache takes the .sum file
# as its identity. It holds no times of the system's headers: an update of a package that leaves them as
# they were would spoil it.
set(precompiled precompiled.h)
configure_file(cmake/precompiled.h ${precompiled} COPYONLY)
file(SHA256 ${PROJECT_SOURCE_DIR}/cmake/precompiled.h precompiled_text)
file(WRITE ${CMAKE_BINARY_DIR}/${precompiled}.pch.sum "${precompiled_text} ${CMAKE_CXX_COMPILER_VERSION}")

string(TOUPPER ${CMAKE_BUILD_TYPE} type)
separate_arguments(flags UNIX_COMMAND "${CMAKE_CXX_FLAGS} ${CMAKE_CXX_FLAGS_${type}}")
get_directory_property(options COMPILE_OPTIONS)
add_custom_command(OUTPUT ${precompiled}.pch
    COMMAND ${CMAKE_CXX_COMPILER} ${flags} ${options} -std=c++23 -DFMT_SHARED
            -Xclang -fno-pch-timestamp -x c++-header ${precompiled} -o ${precompiled}.pch
            -MD -MF ${precompiled}.d -MT ${precompiled}.pch
    DEPENDS cmake/precompiled.h
    DEPFILE ${precompiled}.d
    WORKING_DIRECTORY ${CMAKE_BINARY_DIR} VERBATIM)
add_custom_target(precompiled DEPENDS ${precompiled}.pch)
add_compile_options("SHELL:-include ${precompiled}")

function(korvel_library name)
    cmake_parse_arguments(ARG "" "" "FOLDERS;EXCEPT;USES" ${ARGN})
    korvel_sources(sources ${ARG_FOLDERS})
    foreach(folder ${ARG_EXCEPT})
        list(FILTER sources EXCLUDE REGEX "^${PROJECT_SOURCE_DIR}/${folder}/")
    endforeach()
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${ARG_USES} fmt::fmt Threads::Threads)
    add_dependencies(${name} precompiled)
endfunction()

korvel_library(base FOLDERS src/base
    USES PkgConfig::SQLITE PkgConfig::SODIUM PkgConfig::OPENSSL PkgConfig::ZSTD ICU::uc ICU::i18n)
korvel_library(net FOLDERS src/net USES base PkgConfig::CURL)
korvel_library(shell FOLDERS src/shell EXCEPT src/shell/gtk USES base PkgConfig::GIO PkgConfig::BROTLI)
korvel_library(chat-transfer FOLDERS packages/chat-transfer USES base)
korvel_library(app FOLDERS src/lib src/commands src/image_optimizer
    USES net shell chat-transfer PkgConfig::PIXBUF PkgConfig::PLIST PkgConfig::JAVASCRIPT)
target_sources(app PRIVATE src/deployment.cpp)

# Files that features carry inside the program.
file(GLOB embedded CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/commands/*/embedded/*)
add_custom_command(OUTPUT embedded.cpp
    COMMAND ${CMAKE_COMMAND} "-DFILES=${embedded}" -DOUTPUT=embedded.cpp
            -P ${PROJECT_SOURCE_DIR}/cmake/embed.cmake
    DEPENDS ${embedded} cmake/embed.cmake VERBATIM)
target_sources(app PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/embedded.cpp)

# Prints the page's typed list of commands: ./dev contract
add_executable(korvel-contract cmake/contract.cpp)
target_link_libraries(korvel-contract PRIVATE app)

# Stands in for all outside services, for development and tests.
korvel_library(stand-in FOLDERS service USES net ZLIB::ZLIB)
add_executable(korvel-service service/main.cpp)
target_link_libraries(korvel-service PRIVATE stand-in)
