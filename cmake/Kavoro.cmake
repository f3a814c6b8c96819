# What every folder's CMakeLists.txt uses: flags, and one function each for libraries, modules, programs and tests.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

find_program(KAVORO_CCACHE ccache)
if(KAVORO_CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${PROJECT_SOURCE_DIR}/cmake/cached_compiler.sh)
    set(CMAKE_C_COMPILER_LAUNCHER ${KAVORO_CCACHE})
endif()

find_program(KAVORO_MOLD mold)
if(KAVORO_MOLD)  # links the window tests in a fraction of the time
    add_link_options(-fuse-ld=mold)
endif()

# GCC 12 warns of overlapping copies inside std::string where there are none.
add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers $<$<CXX_COMPILER_ID:GNU>:-Wno-restrict>)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
add_compile_definitions(_FILE_OFFSET_BITS=64 KAVORO_WEB_HOST="${KAVORO_WEB_HOST}")
if(KAVORO_LANGUAGE STREQUAL "en")
    add_compile_definitions(KAVORO_ENGLISH)
endif()
if(KAVORO_SANITIZE)
    add_compile_options(-fsanitize=${KAVORO_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -O1)
    add_link_options(-fsanitize=${KAVORO_SANITIZE})
    # Tests start some hundred times, and without millions of addresses to adjust that takes a quarter less.
    add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:-no-pie>)
    add_library(ending_threads OBJECT ${CMAKE_SOURCE_DIR}/common/testing/ending_threads.cpp)
    link_libraries($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:ending_threads>)
endif()
if(KAVORO_FUZZ)  # the fuzzer steers by what it reaches in the libraries
    add_compile_options(-fsanitize=fuzzer-no-link)
    add_link_options(-fsanitize=fuzzer-no-link)
endif()
include_directories(${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/generated)

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
include(GoogleTest)

# kavoro_precompile(<target>): reads the headers that nearly every source of a target with windows needs only once. The
# release preset goes without, so that a missing include is still noticed.
function(kavoro_precompile target)
    if(KAVORO_PRECOMPILE)
        target_compile_options(${target} PRIVATE  # lets ccache see through it
            $<IF:$<CXX_COMPILER_ID:GNU>,-fpch-preprocess,SHELL:-Xclang -fno-pch-timestamp>)
        if(KAVORO_SANITIZE)  # windows wait for the user, so optimising them would only cost build time
            target_compile_options(${target} PRIVATE -O0)
        endif()
        target_precompile_headers(${target} PRIVATE ${ARGN}
            <QApplication> <QBoxLayout> <QCheckBox> <QComboBox> <QDialog> <QLabel> <QLineEdit> <QMainWindow> <QMenu>
            <QPushButton> <QSpinBox> <QTextEdit> <QTreeView> <algorithm> <filesystem> <fstream> <functional> <map>)
        # GIO has a member named "signals", so it must be read before Qt makes a macro of that word.
        get_target_property(sources ${target} SOURCES)
        list(FILTER sources EXCLUDE REGEX "^${CMAKE_BINARY_DIR}/")
        foreach(source ${sources})
            file(STRINGS ${source} usesGio REGEX "^#include <(gio|libsecret)/")
            if(usesGio)
                set_source_files_properties(${source} PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
            endif()
        endforeach()
    endif()
endfunction()

# kavoro_sources(<variable> <folder>...): every source below the folders that is neither a test nor a fuzz target.
function(kavoro_sources variable)
    set(found)
    foreach(folder ${ARGN})
        file(GLOB here CONFIGURE_DEPENDS ${folder}/*.cpp ${folder}/*.h)
        list(APPEND found ${here})
    endforeach()
    list(FILTER found EXCLUDE REGEX "_(test|fuzz)\\.cpp$")
    set(${variable} ${found} PARENT_SCOPE)
endfunction()

# The time limits, in seconds, are only to end what hangs. A busy machine is far from them, also with tests that wait for
# each other.
set(KAVORO_EACH_TEST DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 600 PROPERTIES TIMEOUT 1200)

# kavoro_tests(<target> FOLDERS <folder>... LIBRARIES <library>...): all *_test.cpp of the folders as one program.
# Each test runs as a process of its own with an empty home. DESKTOP marks tests with real programs of a desktop, which
# do not run under the sanitizers.
function(kavoro_tests target)
    cmake_parse_arguments(ARG "DESKTOP" "" "FOLDERS;LIBRARIES;SOURCES" ${ARGN})
    set(found ${ARG_SOURCES})
    foreach(folder ${ARG_FOLDERS})
        file(GLOB here CONFIGURE_DEPENDS ${folder}/*_test.cpp)
        list(APPEND found ${here})
    endforeach()
    if(NOT found)
        return()
    endif()
    add_executable(${target} ${found})
    target_link_libraries(${target} PRIVATE ${ARG_LIBRARIES} kavoro_testing GTest::gtest Threads::Threads)
    set_target_properties(${target} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    if(ARG_DESKTOP)
        set(label LABELS desktop)
    endif()
    gtest_discover_tests(${target} ${KAVORO_EACH_TEST} ${label})
endfunction()

# kavoro_fuzz(<folder> LIBRARIES <library>...): a libFuzzer program for each *_fuzz.cpp.
function(kavoro_fuzz folder)
    if(NOT KAVORO_FUZZ)
        return()
    endif()
    cmake_parse_arguments(ARG "" "" "LIBRARIES" ${ARGN})
    file(GLOB found CONFIGURE_DEPENDS ${folder}/*_fuzz.cpp)
    foreach(source ${found})
        get_filename_component(name ${source} NAME_WE)
        add_executable(${name} ${source})
        target_compile_options(${name} PRIVATE -fsanitize=fuzzer)
        target_link_options(${name} PRIVATE -fsanitize=fuzzer)
        target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES})
        set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz)
    endforeach()
endfunction()

# kavoro_version(<target> <description> [version]): the version texts that ReadVersionInfo finds in the file.
function(kavoro_version target description)
    set(version ${PROJECT_VERSION}.0)
    if(ARGN)  # not ARGV2, which without such an argument is that of the calling function
        set(version ${ARGN})
    endif()
    set(KAVORO_STAMP_DESCRIPTION "${description}")
    set(KAVORO_STAMP_VERSION "${version}")
    configure_file(${CMAKE_SOURCE_DIR}/cmake/version_stamp.cpp.in ${CMAKE_BINARY_DIR}/generated/${target}_version.cpp @ONLY)
    target_sources(${target} PRIVATE ${CMAKE_BINARY_DIR}/generated/${target}_version.cpp)
endfunction()

# kavoro_module(<target> <file name> <description> [version]): a library that is loaded by name, "zelbor.so".
function(kavoro_module target file description)
    set_target_properties(${target} PROPERTIES PREFIX "" OUTPUT_NAME ${file} SUFFIX ".so")
    target_link_options(${target} PRIVATE -Wl,--exclude-libs,ALL)
    if(NOT KAVORO_SANITIZE)  # clang leaves the sanitizer's functions to the program
        target_link_options(${target} PRIVATE -Wl,--no-undefined)
    endif()
    kavoro_version(${target} "${description}" ${ARGN})
endfunction()

# kavoro_table(<kind> <table> <output base> [conditions]): turns a table of texts, settings or commands into C++. Commands
# are checked against the source that answers their conditions.
function(kavoro_table kind table base)
    set(out ${CMAKE_BINARY_DIR}/generated/${base})
    add_custom_command(
        OUTPUT ${out}.h ${out}.cpp
        COMMAND make_tables ${kind} ${table} ${out} ${base} ${ARGN}
        DEPENDS make_tables ${table} ${ARGN}
        VERBATIM)
    set_source_files_properties(${out}.h ${out}.cpp PROPERTIES GENERATED TRUE)
endfunction()

# kavoro_beside_tests(<test target> <target>...): programs look for their libraries and helpers in their own folder, and
# so do tests. Builds the targets first and links their files into the tests' folder.
function(kavoro_beside_tests tests)
    add_dependencies(${tests} ${ARGN})
    foreach(target ${ARGN})
        add_custom_command(TARGET ${tests} POST_BUILD
            COMMAND ln -sfn ../bin/$<TARGET_FILE_NAME:${target}> ${CMAKE_BINARY_DIR}/tests/)
    endforeach()
endfunction()
