# tests/<folder>/*_test.cpp becomes the program vembra_<folder>_tests; tests/support is linked into each of them.
# tests/support/tools/<name>.cpp becomes the small program <name>, which is never shipped.
find_package(GTest REQUIRED)
include(GoogleTest)

# Only the tests of the windows wait for the window's libraries to load.
list(REMOVE_ITEM VEMBRA_LIBRARIES vembra_app)
file(GLOB support CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/*.cpp)
add_library(vembra_test_support STATIC ${support})
# Who needs these places includes them, so that all else compiles alike in every checkout.
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/tests/places.h CONTENT
    "#define VEMBRA_SOURCE_DIR \"${CMAKE_SOURCE_DIR}\"\n#define VEMBRA_BIN_DIR \"${CMAKE_RUNTIME_OUTPUT_DIRECTORY}\"\n")
target_include_directories(vembra_test_support PUBLIC ${CMAKE_SOURCE_DIR}/tests ${CMAKE_BINARY_DIR}/tests)
target_link_libraries(vembra_test_support PUBLIC ${VEMBRA_LIBRARIES} GTest::gmock GTest::gtest)

file(GLOB tools CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/tools/*.cpp)
set(tool_names "")
foreach(tool IN LISTS tools)
    get_filename_component(name ${tool} NAME_WE)
    string(REPLACE "_" "-" name ${name})
    add_executable(${name} ${tool})
    target_compile_options(${name} PRIVATE ${VEMBRA_WARNINGS})
    target_link_libraries(${name} PRIVATE vembra_test_support)
    list(APPEND tool_names ${name})
endforeach()
target_link_libraries(desk PRIVATE vembra_app) # it ticks like the desktop program
target_link_libraries(form PRIVATE outside::webkit) # which brings the desktop's own windows

file(GLOB test_folders CONFIGURE_DEPENDS LIST_DIRECTORIES true ${CMAKE_SOURCE_DIR}/tests/*)
foreach(path IN LISTS test_folders)
    get_filename_component(name ${path} NAME)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${path}/*_test.cpp)
    if(NOT IS_DIRECTORY ${path} OR NOT sources)
        continue()
    endif()
    set(program vembra_${name}_tests)
    add_executable(${program} ${sources})
    target_compile_options(${program} PRIVATE ${VEMBRA_WARNINGS})
    target_link_libraries(${program} PRIVATE vembra_test_support GTest::gtest_main)
    add_dependencies(${program} ${tool_names} vembra-mcp)
    gtest_discover_tests(${program} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
endforeach()
target_link_libraries(vembra_app_tests PRIVATE vembra_app vembra_page)

add_test(NAME folders_use_only_the_folders_above_them
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/tests/include_direction.py ${CMAKE_SOURCE_DIR})

add_test(NAME pages_and_letters_of_somebodys_money_and_health_are_known
    COMMAND judge-pages ${CMAKE_SOURCE_DIR}/tests/rules/pages.jsonl ${CMAKE_SOURCE_DIR}/tests/rules/letters.jsonl)

add_test(NAME computers_hold_the_same_whatever_their_store_does COMMAND sync-month 2 3 1)
set_tests_properties(computers_hold_the_same_whatever_their_store_does PROPERTIES TIMEOUT 300)

add_test(NAME the_page_is_laid_out_and_has_no_common_mistakes
    COMMAND node_modules/.bin/biome check --error-on-warnings WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}/web)
add_test(NAME the_window_is_used_like_a_person_would
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/tests/app/window_test.py ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
set_tests_properties(the_window_is_used_like_a_person_would PROPERTIES SKIP_RETURN_CODE 77 TIMEOUT 300)
add_test(NAME the_window_lasts
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/tests/app/week_test.py ${CMAKE_RUNTIME_OUTPUT_DIRECTORY} 30000 5)
set_tests_properties(the_window_lasts PROPERTIES SKIP_RETURN_CODE 77 TIMEOUT 600)
add_test(NAME two_desktops_share_a_memory
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/tests/app/computers_test.py ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
set_tests_properties(two_desktops_share_a_memory PROPERTIES SKIP_RETURN_CODE 77 TIMEOUT 300)
add_test(NAME a_language_model_reads_what_was_found
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/tests/app/reader_test.py ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
set_tests_properties(a_language_model_reads_what_was_found PROPERTIES SKIP_RETURN_CODE 77 TIMEOUT 300)

# The protocol's public client talks to the server.
find_program(NPM npm)
set(client ${CMAKE_BINARY_DIR}/protocol_client)
add_test(NAME protocol_client_is_installed COMMAND sh -c
    "mkdir -p '${client}' && cp '${CMAKE_SOURCE_DIR}'/tests/mcp/client/* '${CMAKE_SOURCE_DIR}'/tests/mcp/client/.npmrc '${client}' \
     && cd '${client}' && { cmp -s package-lock.json installed || { '${NPM}' ci --no-progress && cp package-lock.json installed; }; }")
add_test(NAME the_public_client_gets_answers_from_every_tool
    COMMAND node ${client}/client.mjs ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
set_tests_properties(protocol_client_is_installed PROPERTIES FIXTURES_SETUP protocol_client)
set_tests_properties(the_public_client_gets_answers_from_every_tool PROPERTIES FIXTURES_REQUIRED protocol_client TIMEOUT 300)

# Meaning is tried with a small model that is made once and kept in the user's cache. Tests of GoogleTest get their
# fixtures here, because their names are known only when they run.
add_test(NAME trial_model_is_made
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/tests/support/embedding_model.py trial)
set_tests_properties(trial_model_is_made PROPERTIES FIXTURES_SETUP trial_model)
file(WRITE ${CMAKE_BINARY_DIR}/fixtures.cmake
    "set_tests_properties(TrialModel.finds_meaning_without_a_common_word PROPERTIES FIXTURES_REQUIRED trial_model)\n")
set_property(DIRECTORY APPEND PROPERTY TEST_INCLUDE_FILES ${CMAKE_BINARY_DIR}/fixtures.cmake)
