# A Debian package with the programs, made by ./dev package.
set(home lib/vembra) # the programs look for the model runtime beside themselves
install(TARGETS vembra vembra-ask vembra-mcp DESTINATION ${home})
install(FILES ${MODULES}/onnxruntime-node/bin/napi-v6/linux/${onnx_folder}/libonnxruntime.so.1 DESTINATION ${home})
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/links)
foreach(program vembra vembra-ask vembra-mcp)
    file(CREATE_LINK ../lib/vembra/${program} ${CMAKE_BINARY_DIR}/links/${program} SYMBOLIC)
    install(FILES ${CMAKE_BINARY_DIR}/links/${program} DESTINATION bin)
endforeach()
install(FILES ${CMAKE_SOURCE_DIR}/web/icon.svg DESTINATION share/icons/hicolor/scalable/apps RENAME vembra.svg)
install(FILES ${CMAKE_SOURCE_DIR}/src/app/vembra.desktop DESTINATION share/applications)

execute_process(
    COMMAND ${Python3_EXECUTABLE} ${CMAKE_SOURCE_DIR}/cmake/write_copyright.py ${MODULES} ${CMAKE_BINARY_DIR}/copyright
    COMMAND_ERROR_IS_FATAL ANY)
install(FILES ${CMAKE_BINARY_DIR}/copyright DESTINATION share/doc/vembra)

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGING_INSTALL_PREFIX /usr)
set(CPACK_PACKAGE_NAME vembra)
set(CPACK_PACKAGE_CONTACT "The Vembra team <vembra@localhost>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "private memory of your work")
set(CPACK_PACKAGE_DESCRIPTION "Vembra notices what you work on, keeps it encrypted on this machine, and answers questions about it with the sources named. Other assistants can ask it through vembra-mcp.")
set(CPACK_STRIP_FILES ON)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION utils)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_DEPENDS "librsvg2-common") # draws the icon
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "tesseract-ocr, poppler-utils, git, libtss2-esys-3.0.2-0, libtss2-tctildr0")
include(CPack)
