# A folder of src/ becomes the library vembra_<folder>, which uses the folders declared before it.
# VEMBRA_LIBRARIES lists all of them, each before those that it uses.
function(vembra_folder name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.cpp)
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    if(NOT sources)
        return()
    endif()
    add_library(vembra_${name} STATIC ${sources})
    target_include_directories(vembra_${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_compile_options(vembra_${name} PRIVATE ${VEMBRA_WARNINGS})
    target_link_libraries(vembra_${name} PUBLIC ${VEMBRA_LIBRARIES} ${ARGN})
    set(VEMBRA_LIBRARIES vembra_${name} ${VEMBRA_LIBRARIES} PARENT_SCOPE)
endfunction()

# A program is the main.cpp of its folder.
function(vembra_program program folder)
    add_executable(${program} ${CMAKE_SOURCE_DIR}/src/${folder}/main.cpp)
    target_compile_options(${program} PRIVATE ${VEMBRA_WARNINGS})
    target_link_libraries(${program} PRIVATE vembra_${folder})
endfunction()
