# bench/<name>.cpp becomes the program bench-<name>, which ./dev bench <name> runs.
find_package(benchmark REQUIRED)
file(GLOB measurements CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/bench/*.cpp)
foreach(source IN LISTS measurements)
    get_filename_component(name ${source} NAME_WE)
    add_executable(bench-${name} ${source})
    target_include_directories(bench-${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    # -march: a library that we measure ourselves against shall be at its best, also when it is all headers.
    target_compile_options(bench-${name} PRIVATE ${VEMBRA_WARNINGS} -march=native)
    target_link_libraries(bench-${name} PRIVATE vembra_test_support benchmark::benchmark)
endforeach()
