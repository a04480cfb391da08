# web/ becomes one object that holds the page's compressed files. What the page knows of the program is written first, by
# a small program that asks the tables in C++; so a field that is renamed there fails this build.
find_program(NODE node REQUIRED)
file(CREATE_LINK ${MODULES} ${CMAKE_SOURCE_DIR}/web/node_modules SYMBOLIC)

add_executable(write-page-types ${CMAKE_SOURCE_DIR}/web/write_types.cpp)
target_compile_options(write-page-types PRIVATE ${VEMBRA_WARNINGS})
target_link_libraries(write-page-types PRIVATE vembra_app)
set(page_types ${CMAKE_SOURCE_DIR}/web/program_types.ts)
add_custom_command(OUTPUT ${page_types}
    COMMAND write-page-types ${page_types} DEPENDS write-page-types COMMENT "Writing the page's types")

file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/web/*)
list(FILTER page_sources EXCLUDE REGEX "/node_modules/|\\.cpp$|program_types")
set(page_assets ${CMAKE_BINARY_DIR}/page/page_assets.cpp)
add_custom_command(OUTPUT ${page_assets}
    COMMAND ${NODE} ${CMAKE_SOURCE_DIR}/web/build.mjs ${CMAKE_BINARY_DIR}/page
    DEPENDS ${page_sources} ${page_types} COMMENT "Building the page" VERBATIM)
add_library(vembra_page STATIC ${page_assets})
target_include_directories(vembra_page PRIVATE ${CMAKE_SOURCE_DIR}/src)
