# Every .cpp file of a room belongs to that room's library; files ending in _test.cpp belong to the
# tests. So a new feature needs no change here.
function(korvel_sources result)
    set(found "")
    foreach(folder ${ARGN})
        file(GLOB_RECURSE files CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
        list(APPEND found ${files})
    endforeach()
    list(FILTER found EXCLUDE REGEX "_test\\.cpp$")
    set(${result} "${found}" PARENT_SCOPE)
endfunction()

# One precompiled header for everything: the standard library and fmt.
add_library(precompiled STATIC cmake/precompiled.cpp)
target_link_libraries(precompiled PUBLIC fmt::fmt Threads::Threads)
target_precompile_headers(precompiled PRIVATE cmake/precompiled.h)

# ccache hashes this text in place of the precompiled file, whose bytes differ between build folders.
file(SHA256 ${PROJECT_SOURCE_DIR}/cmake/precompiled.h precompiled_text)
file(WRITE ${CMAKE_BINARY_DIR}/CMakeFiles/precompiled.dir/cmake_pch.hxx.pch.sum
    "${precompiled_text} ${CMAKE_CXX_COMPILER_VERSION}")

function(korvel_library name)
    cmake_parse_arguments(ARG "" "" "FOLDERS;USES" ${ARGN})
    korvel_sources(sources ${ARG_FOLDERS})
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${ARG_USES} fmt::fmt Threads::Threads)
    target_precompile_headers(${name} REUSE_FROM precompiled)
endfunction()

korvel_library(base FOLDERS src/base
    USES PkgConfig::SQLITE PkgConfig::SODIUM PkgConfig::OPENSSL PkgConfig::ZSTD ICU::uc ICU::i18n)
