# Compiler, linker and warnings, the same for every folder.
if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()
set(CMAKE_C_FLAGS_RELEASE "-O2")
set(CMAKE_CXX_FLAGS_RELEASE "-O2")

find_program(CCACHE ccache)
if(CCACHE)
    # Relative paths let checkouts in different folders share what one of them has compiled.
    set(launcher env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

find_program(MOLD mold)
if(MOLD AND CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    add_link_options(-fuse-ld=mold)
endif()

# A program loads what it uses, not all that its folders use.
add_link_options(-Wl,--as-needed)

# -ffp-contract=off: some stored numbers depend on single-precision results that a fused multiply-add would change.
add_compile_options(-ffp-contract=off)
set(VEMBRA_WARNINGS -Wall -Wextra -Wno-missing-field-initializers -Werror=return-type -Werror=format-security)

option(VEMBRA_SANITIZE "Address and undefined-behaviour sanitizers" OFF)
if(VEMBRA_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-omit-frame-pointer -fno-sanitize-recover=undefined -g1)
    add_link_options(-fsanitize=address,undefined)
    add_compile_definitions(VEMBRA_CHECK_LOCK_ORDER)
endif()

option(VEMBRA_FUZZ "Programs that try the readers of untrusted bytes; needs clang" OFF)
if(VEMBRA_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-omit-frame-pointer
        -fno-sanitize-recover=undefined -g1)
    add_link_options(-fsanitize=address,undefined)
endif()
