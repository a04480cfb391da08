# tests/fuzz/<name>.cpp becomes fuzz-<name>, which feeds a reader of untrusted bytes with ever new ones. It needs the
# packages clang-16 and libclang-rt-16-dev:
#     cmake -G Ninja -B build-fuzz -DVEMBRA_FUZZ=ON -DBUILD_TESTING=OFF -DCMAKE_C_COMPILER=clang-16 -DCMAKE_CXX_COMPILER=clang++-16
#     cmake --build build-fuzz --target fuzzers
#     build-fuzz/bin/fuzz-mail -max_total_time=300 corpus/ samples/
file(GLOB fuzzers CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/fuzz/*.cpp)
foreach(source IN LISTS fuzzers)
    get_filename_component(name ${source} NAME_WE)
    add_executable(fuzz-${name} EXCLUDE_FROM_ALL ${source} ${CMAKE_SOURCE_DIR}/tests/support/compound_files.cpp
        ${CMAKE_SOURCE_DIR}/tests/support/zip_files.cpp)
    target_include_directories(fuzz-${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(fuzz-${name} PRIVATE vembra_ingestor)
    target_link_options(fuzz-${name} PRIVATE -fsanitize=fuzzer)
    list(APPEND programs fuzz-${name})
endforeach()
add_custom_target(fuzzers DEPENDS ${programs})
