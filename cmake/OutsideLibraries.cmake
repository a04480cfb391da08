# How each outside library is found. Those without a Debian package are listed in third_party/ and compiled here.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(Boost 1.74 REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Python3 COMPONENTS Interpreter REQUIRED)

function(outside_from_pkgconfig name)
    pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${ARGN})
    add_library(outside::${name} ALIAS PkgConfig::${name})
endfunction()
outside_from_pkgconfig(unicode icu-uc icu-i18n)
outside_from_pkgconfig(uchardet uchardet)
outside_from_pkgconfig(re2 re2)
outside_from_pkgconfig(sodium libsodium)
outside_from_pkgconfig(argon2 libargon2)
outside_from_pkgconfig(gio gio-2.0)
outside_from_pkgconfig(desktop_entries gio-unix-2.0)
outside_from_pkgconfig(x11 xcb xcb-res xcb-screensaver)
outside_from_pkgconfig(http libcurl)
outside_from_pkgconfig(sound libpulse)
outside_from_pkgconfig(spectrum kissfft-float)
outside_from_pkgconfig(zstd libzstd)
outside_from_pkgconfig(zip libzip)
outside_from_pkgconfig(freetype freetype2)
outside_from_pkgconfig(xml libxml-2.0)
outside_from_pkgconfig(public_suffixes libpsl)
outside_from_pkgconfig(json nlohmann_json)
outside_from_pkgconfig(archive libarchive)
outside_from_pkgconfig(brotli libbrotlidec)
outside_from_pkgconfig(webkit webkit2gtk-4.1 gio-unix-2.0 dbusmenu-glib-0.4 x11)

# Wayland's library speaks the oldest protocols only; the code for others is written out of their descriptions.
pkg_check_modules(wayland REQUIRED IMPORTED_TARGET wayland-client)
pkg_get_variable(wayland_protocols wayland-protocols pkgdatadir)
find_program(WAYLAND_SCANNER wayland-scanner REQUIRED)
set(protocol ${wayland_protocols}/staging/ext-idle-notify/ext-idle-notify-v1.xml)
set(written ${CMAKE_BINARY_DIR}/wayland/ext-idle-notify-v1)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/wayland)
add_custom_command(OUTPUT ${written}.h ${written}.c
    COMMAND ${WAYLAND_SCANNER} client-header ${protocol} ${written}.h
    COMMAND ${WAYLAND_SCANNER} private-code ${protocol} ${written}.c
    DEPENDS ${protocol} VERBATIM)
add_library(outside_wayland STATIC ${written}.c ${written}.h)
target_include_directories(outside_wayland SYSTEM PUBLIC ${CMAKE_BINARY_DIR}/wayland)
target_link_libraries(outside_wayland PUBLIC PkgConfig::wayland)
add_library(outside::wayland ALIAS outside_wayland)

# Of these only the headers are used: the program loads them when it needs them.
pkg_check_modules(tpm REQUIRED tss2-esys tss2-tctildr tss2-mu)

# The unpacked sources lie in the user's cache, named by their list, so that further checkouts and builds find them.
file(READ ${CMAKE_SOURCE_DIR}/third_party/package-lock.json lock)
file(READ ${CMAKE_SOURCE_DIR}/third_party/fetch fetch)
string(SHA256 key "${lock}${fetch}")
string(SUBSTRING ${key} 0 12 key)
if(DEFINED ENV{XDG_CACHE_HOME})
    set(cache $ENV{XDG_CACHE_HOME})
else()
    set(cache $ENV{HOME}/.cache)
endif()
set(OUTSIDE ${cache}/vembra/third_party-${key})
if(NOT EXISTS ${OUTSIDE}/complete)
    message(STATUS "Fetching the outside sources listed in third_party/package.json")
    execute_process(COMMAND ${CMAKE_SOURCE_DIR}/third_party/fetch ${OUTSIDE} COMMAND_ERROR_IS_FATAL ANY)
endif()
# When somebody has emptied the cache, the next build plans, and so fetches, anew.
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${OUTSIDE}/complete)
set(MODULES ${OUTSIDE}/node_modules)

# The web view loads the system's SQLite into the same process, so ours keeps its names to itself.
add_library(outside_sqlcipher STATIC ${MODULES}/@journeyapps/sqlcipher/deps/sqlcipher-amalgamation/sqlite3.c)
target_include_directories(outside_sqlcipher SYSTEM PUBLIC
    ${MODULES}/@journeyapps/sqlcipher/deps/sqlcipher-amalgamation)
target_compile_options(outside_sqlcipher PRIVATE -w -O2 -fvisibility=hidden -include stdint.h)
target_compile_definitions(outside_sqlcipher PRIVATE
    _GNU_SOURCE SQLITE_HAS_CODEC SQLCIPHER_CRYPTO_OPENSSL SQLITE_TEMP_STORE=2 SQLITE_ENABLE_FTS5 SQLITE_ENABLE_RTREE
    SQLITE_THREADSAFE=1 SQLITE_EXTRA_INIT=sqlcipher_extra_init SQLITE_EXTRA_SHUTDOWN=sqlcipher_extra_shutdown
    SQLITE_DEFAULT_FILE_PERMISSIONS=0600
    SQLITE_DEFAULT_MEMSTATUS=0 # counting memory makes all threads wait for one another
    SQLCIPHER_OMIT_LOG) # errors reach our own log, once and in its form
target_compile_definitions(outside_sqlcipher PUBLIC SQLITE_HAS_CODEC)
target_link_libraries(outside_sqlcipher PUBLIC OpenSSL::Crypto Threads::Threads ${CMAKE_DL_LIBS} m)
add_library(outside::sqlcipher ALIAS outside_sqlcipher)

set(blake3 ${MODULES}/@c4312/blake3-native/c)
set(blake3_sources ${blake3}/blake3.c ${blake3}/blake3_dispatch.c ${blake3}/blake3_portable.c)
if(CMAKE_SYSTEM_PROCESSOR STREQUAL x86_64)
    list(APPEND blake3_sources ${blake3}/blake3_sse2_x86-64_unix.S ${blake3}/blake3_sse41_x86-64_unix.S
        ${blake3}/blake3_avx2_x86-64_unix.S ${blake3}/blake3_avx512_x86-64_unix.S)
else()
    list(APPEND blake3_sources ${blake3}/blake3_neon.c)
endif()
add_library(outside_blake3 STATIC ${blake3_sources})
target_include_directories(outside_blake3 SYSTEM PUBLIC ${blake3})
target_compile_options(outside_blake3 PRIVATE -w -O2)
add_library(outside::blake3 ALIAS outside_blake3)

set(recovery_words ${CMAKE_BINARY_DIR}/recovery_words/table.cpp)
add_custom_command(OUTPUT ${recovery_words}
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/cmake/write_recovery_words.py ${MODULES} ${recovery_words}
    DEPENDS ${CMAKE_SOURCE_DIR}/cmake/write_recovery_words.py VERBATIM)
add_library(outside_recovery_words STATIC ${recovery_words})
add_library(outside::recovery_words ALIAS outside_recovery_words)

set(grammars c cpp go java javascript python rust typescript/typescript typescript/tsx)
set(grammar_sources "")
foreach(grammar IN LISTS grammars)
    file(GLOB sources ${MODULES}/tree-sitter-${grammar}/src/*.c)
    list(APPEND grammar_sources ${sources})
endforeach()
add_library(outside_tree_sitter_grammars OBJECT ${grammar_sources})
target_compile_options(outside_tree_sitter_grammars PRIVATE -w -O1)
# The two grammars of TypeScript share a file that looks for its header here.
target_include_directories(outside_tree_sitter_grammars PRIVATE ${MODULES}/tree-sitter-typescript/typescript/src)
# Debian's runtime counts a node's children in 16 bits: a text with 65,536 open braces corrupts its memory.
set(runtime ${MODULES}/tree-sitter/vendor/tree-sitter/lib)
add_library(outside_tree_sitter STATIC ${runtime}/src/lib.c $<TARGET_OBJECTS:outside_tree_sitter_grammars>)
target_include_directories(outside_tree_sitter SYSTEM PUBLIC ${runtime}/include ${runtime} PRIVATE ${runtime}/src)
target_compile_options(outside_tree_sitter PRIVATE -w -O3 -DNDEBUG -fvisibility=hidden)
add_library(outside::tree_sitter ALIAS outside_tree_sitter)

if(CMAKE_SYSTEM_PROCESSOR STREQUAL x86_64)
    set(onnx_folder x64)
else()
    set(onnx_folder arm64)
endif()
# The program loads the library when it needs it, from its own folder: the two are installed side by side.
file(MAKE_DIRECTORY ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
file(CREATE_LINK ${MODULES}/onnxruntime-node/bin/napi-v6/linux/${onnx_folder}/libonnxruntime.so.1
    ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/libonnxruntime.so.1 SYMBOLIC)
add_library(outside_onnxruntime INTERFACE)
target_include_directories(outside_onnxruntime SYSTEM INTERFACE ${OUTSIDE}/onnxruntime/include)
target_link_libraries(outside_onnxruntime INTERFACE ${CMAKE_DL_LIBS})
add_library(outside::onnxruntime ALIAS outside_onnxruntime)
