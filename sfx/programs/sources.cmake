# What the self-extractors are made of; shared by their own project and by the tests of the main one.
get_filename_component(root ${CMAKE_CURRENT_LIST_DIR}/../.. ABSOLUTE)

file(GLOB sfx_portable CONFIGURE_DEPENDS ${root}/sfx/stub/*.cpp)
list(FILTER sfx_portable EXCLUDE REGEX "_(test|fuzz)\\.cpp$|/self_extractor\\.cpp$")
foreach(borrowed common/archives/crc16 common/archives/sfx_settings
        engine/codecs/block_inflater engine/codecs/deflate64 engine/codecs/zip_crypto
        engine/formats/lzh/adaptive_code engine/formats/lzh/block_code engine/formats/lzh/decoder
        engine/formats/lzh/methods)
    list(APPEND sfx_portable ${root}/${borrowed}.cpp)
endforeach()

# sfx_linux_library(<target>): all of a Linux self-extractor but main() and RunProgram().
function(sfx_linux_library target)
    add_executable(make_cp932 ${root}/sfx/programs/make_cp932.cpp)
    set_target_properties(make_cp932 PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tools)
    add_custom_command(OUTPUT cp932_table.cpp COMMAND make_cp932 cp932_table.cpp DEPENDS make_cp932)
    file(GLOB linux CONFIGURE_DEPENDS ${root}/sfx/linux/*.cpp)
    list(FILTER linux EXCLUDE REGEX "/main\\.cpp$")
    add_library(${target} STATIC ${sfx_portable} ${linux} cp932_table.cpp)
    target_link_libraries(${target} PUBLIC nettle)
endfunction()
