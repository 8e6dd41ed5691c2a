# Returns the .cpp files in the folders of a library, so that a new feature needs no change here.
# Files ending in _test.cpp belong to the tests instead, a main.cpp to its program.
function(korvel_sources result)
    set(found "")
    foreach(folder ${ARGN})
        file(GLOB_RECURSE files CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
        list(APPEND found ${files})
    endforeach()
    list(FILTER found EXCLUDE REGEX "_test\\.cpp$|/main\\.cpp$")
    set(${result} "${found}" PARENT_SCOPE)
endfunction()

# All targets share one precompiled header, with the standard library and fmt. Its path is relative
# to the build folder, so that all work trees can share ccache's entries. ccache recognises the
# header by the .sum file. -fno-pch-timestamp leaves out the times at which the system's headers were
# last changed: otherwise, each update of a package would make the precompiled header invalid.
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
if(KORVEL_AUTOMATION)
    target_compile_definitions(base PRIVATE KORVEL_AUTOMATION)
endif()
korvel_library(net FOLDERS src/net USES base PkgConfig::CURL)
target_compile_options(net PRIVATE -Wno-deprecated-declarations)  # Boost uses deprecated features.
korvel_library(shell FOLDERS src/shell EXCEPT src/shell/gtk USES base PkgConfig::GIO PkgConfig::BROTLI)
korvel_library(app FOLDERS src EXCEPT src/base src/net src/shell USES net shell)

# A library that only one feature needs is named by a libraries.cmake in that feature's folder.
file(GLOB_RECURSE more_libraries CONFIGURE_DEPENDS
    ${PROJECT_SOURCE_DIR}/src/*/libraries.cmake ${PROJECT_SOURCE_DIR}/packages/*/libraries.cmake)
foreach(libraries ${more_libraries})
    include(${libraries})
endforeach()

# Before compiling, check that each folder includes only files that it may use.
file(GLOB_RECURSE checked CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/*.h ${PROJECT_SOURCE_DIR}/src/*.cpp
    ${PROJECT_SOURCE_DIR}/packages/*.h ${PROJECT_SOURCE_DIR}/packages/*.cpp
    ${PROJECT_SOURCE_DIR}/service/*.h ${PROJECT_SOURCE_DIR}/service/*.cpp)
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/layers
    COMMAND python3 cmake/layers.py ${CMAKE_BINARY_DIR}/layers
    DEPENDS cmake/layers.py ${checked}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
add_custom_target(check-layers DEPENDS ${CMAKE_BINARY_DIR}/layers)
add_dependencies(base check-layers)

# Write the list of all features. This runs after each change of a header, but the list is compiled
# only if it has changed.
file(GLOB_RECURSE headers CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/src/*.h)
list(FILTER headers EXCLUDE REGEX "^src/(base|net|shell|bridge|application)/")
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/features.cpp
    COMMAND python3 cmake/gather.py features ${CMAKE_BINARY_DIR}/features.cpp src/application/order.txt ${headers}
    DEPENDS cmake/gather.py src/application/order.txt ${headers}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
target_sources(app PRIVATE ${CMAKE_BINARY_DIR}/features.cpp)

# Build the files in the features' folders "embedded" into the program.
file(GLOB_RECURSE embedded CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/commands/*)
list(FILTER embedded INCLUDE REGEX "/embedded/")
add_custom_command(OUTPUT embedded.cpp
    COMMAND ${CMAKE_COMMAND} "-DFILES=${embedded}" -DOUTPUT=embedded.cpp
            -P ${PROJECT_SOURCE_DIR}/cmake/embed.cmake
    DEPENDS ${embedded} cmake/embed.cmake VERBATIM)
target_sources(app PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/embedded.cpp)

# Write the page's typed list of commands.
add_executable(korvel-contract cmake/contract.cpp)
target_link_libraries(korvel-contract PRIVATE app)
set(contract ${PROJECT_SOURCE_DIR}/frontend/src/native/contract.ts)
add_custom_command(OUTPUT ${contract} COMMAND korvel-contract ${contract}
    DEPENDS korvel-contract VERBATIM)
add_custom_target(contract DEPENDS ${contract})

# The program that stands in for all outside services, in development and in tests.
korvel_library(stand-in FOLDERS service USES net ZLIB::ZLIB)
file(GLOB services CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/service/*.cpp)
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/services.cpp
    COMMAND python3 cmake/gather.py service ${CMAKE_BINARY_DIR}/services.cpp ${services}
    DEPENDS cmake/gather.py ${services}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
target_sources(stand-in PRIVATE ${CMAKE_BINARY_DIR}/services.cpp)
add_executable(korvel-service service/main.cpp)
target_link_libraries(korvel-service PRIVATE stand-in)
