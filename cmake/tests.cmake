# One program holds all unit tests; ctest runs the tests of each file on their own, so that
# "./dev test json" runs what its name says.
file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS
    ${PROJECT_SOURCE_DIR}/src/*_test.cpp ${PROJECT_SOURCE_DIR}/packages/*_test.cpp)
add_executable(unit-tests tests/support/main.cpp ${test_sources})
target_link_libraries(unit-tests PRIVATE net shell)
target_include_directories(unit-tests PRIVATE tests)
add_dependencies(unit-tests precompiled)

foreach(source ${test_sources})
    file(RELATIVE_PATH name ${PROJECT_SOURCE_DIR} ${source})
    string(REGEX REPLACE "_test\\.cpp$" "" name ${name})
    string(REGEX REPLACE "^src/" "" name ${name})
    add_test(NAME ${name} COMMAND unit-tests --source-file=*/${name}_test.cpp)
    set_tests_properties(${name} PROPERTIES TIMEOUT 120)
endforeach()

add_test(NAME page COMMAND npm test --silent WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/frontend)
set_tests_properties(page PROPERTIES TIMEOUT 300)
