# A library that holds the files of a folder. Its name is also the function that gives them.
function(korvel_embed name folder)
    set(output ${CMAKE_BINARY_DIR}/${name})
    add_custom_command(OUTPUT ${output}.cpp ${output}.bin
        COMMAND python3 cmake/embed.py ${name} ${folder} ${output}
        DEPENDS cmake/embed.py ${ARGN}
        WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} VERBATIM)
    add_library(${name} STATIC ${output}.cpp)
    set_source_files_properties(${output}.cpp PROPERTIES OBJECT_DEPENDS ${output}.bin)
    target_link_libraries(${name} PUBLIC shell)
    add_dependencies(${name} precompiled)
endfunction()

# The page is built anew when one of its sources has changed.
file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS frontend/src/* frontend/public/*)
list(FILTER page_sources EXCLUDE REGEX "\\.test\\.tsx?$")
set(page ${PROJECT_SOURCE_DIR}/frontend/dist/index.html)
add_custom_command(OUTPUT ${page}
    COMMAND npm run --silent build -- --logLevel warn
    DEPENDS ${page_sources} frontend/index.html frontend/vite.config.ts frontend/package-lock.json
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/frontend VERBATIM)
korvel_embed(embedded_page frontend/dist ${page})
