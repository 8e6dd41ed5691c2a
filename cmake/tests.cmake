# One program holds all unit tests. ctest runs the tests of each file separately, so that
# "./dev test json" runs only those of files with "json" in their names.
file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS
    ${PROJECT_SOURCE_DIR}/src/*_test.cpp ${PROJECT_SOURCE_DIR}/packages/*_test.cpp)
file(GLOB test_support CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/support/*.cpp)
add_executable(unit-tests ${test_support} ${test_sources})
target_link_libraries(unit-tests PRIVATE app embedded_page)
target_include_directories(unit-tests PRIVATE tests)
target_compile_definitions(unit-tests PRIVATE
    KORVEL_PAGE_FOLDER="${PROJECT_SOURCE_DIR}/frontend/dist")
add_dependencies(unit-tests precompiled)

foreach(source ${test_sources})
    file(RELATIVE_PATH name ${PROJECT_SOURCE_DIR} ${source})
    string(REGEX REPLACE "_test\\.cpp$" "" name ${name})
    string(REGEX REPLACE "^src/" "" name ${name})
    add_test(NAME ${name} COMMAND unit-tests --source-file=*/${name}_test.cpp
             WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
endforeach()

add_test(NAME page COMMAND npm test --silent WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/frontend)

# The application without a window, for tests that drive it from outside.
add_executable(korvel-commands tests/runner/main.cpp)
target_link_libraries(korvel-commands PRIVATE app)
# Plays a phone in the tests of the link to phones.
add_executable(korvel-phone tests/phone/main.cpp)
target_link_libraries(korvel-phone PRIVATE p2p)
# Use Debian's own Python for these tests: no other one finds the modules of Debian's packages.
file(GLOB python_tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/*_test.py)
foreach(test ${python_tests})
    get_filename_component(name ${test} NAME)
    string(REGEX REPLACE "_test\\.py$" "" name ${name})
    add_test(NAME tests/${name} COMMAND /usr/bin/python3 ${test})
    # Tests with the real Codex tool or the real window are slow. ctest -LE slow leaves them out.
    file(STRINGS ${test} slow REGEX "^from (codex|window) import")
    if(slow)
        set_tests_properties(tests/${name} PROPERTIES LABELS slow)
    endif()
    set_tests_properties(tests/${name} PROPERTIES ENVIRONMENT
        "KORVEL=$<TARGET_FILE:korvel>;KORVEL_COMMANDS=$<TARGET_FILE:korvel-commands>;KORVEL_PHONE=$<TARGET_FILE:korvel-phone>;PYTHONPATH=${PROJECT_SOURCE_DIR}/tests/support;PYTHONDONTWRITEBYTECODE=1")
endforeach()

# Measures what has to be fast: ./dev bench
file(GLOB bench_sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/bench/*.cpp)
list(FILTER bench_sources EXCLUDE REGEX "/empty_window\\.cpp$")
add_executable(korvel-bench EXCLUDE_FROM_ALL ${bench_sources})
target_link_libraries(korvel-bench PRIVATE app)
target_include_directories(korvel-bench PRIVATE tests)
add_executable(empty-window EXCLUDE_FROM_ALL tests/bench/empty_window.cpp)
target_link_libraries(empty-window PRIVATE PkgConfig::GTK_SHELL fmt::fmt)
add_dependencies(empty-window precompiled)
