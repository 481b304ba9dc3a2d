# What a folder holds, told by the names of its files:
#   *_test.cpp   tests, together one program with GoogleTest
#   *_fuzz.cpp   fuzz targets, one program each; tests replay corpus/<name>/
#   the rest     the library or program of the folder's name
# A folder inside that has a CMakeLists.txt of its own is a library or program of its own.

# quorvane_library(<name> [USES <libraries>...] [EXCEPT <files>...])
function(quorvane_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;EXCEPT")
    quorvane_sources(sources ${arg_EXCEPT})
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
    target_compile_features(${name} PUBLIC cxx_std_20)
    target_link_libraries(${name} PUBLIC ${arg_USES} Threads::Threads)
    quorvane_tests(${name})
endfunction()

# quorvane_embed(<target> <file>)   which the sources of the target and of its users include as a text, <file>.inc
function(quorvane_embed target file)
    file(READ ${file} text)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(CONFIGURE OUTPUT ${file}.inc CONTENT "R\"file(@text@)file\"" @ONLY)
    target_include_directories(${target} PUBLIC ${CMAKE_CURRENT_BINARY_DIR})
endfunction()

# quorvane_program(<name> [USES <libraries>...] [EXCEPT <files>...] [TESTS_BESIDE <command>])
# All but main.cpp is also the library <name>_parts, which its tests use. With TESTS_BESIDE these run all at once,
# as arguments of a command that provides what they need.
function(quorvane_program name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "TESTS_BESIDE" "USES;EXCEPT")
    quorvane_sources(sources main.cpp ${arg_EXCEPT})
    if(sources)
        # Objects, since libraries also call what a program supplies.
        add_library(${name}_parts OBJECT ${sources})
        target_include_directories(${name}_parts PUBLIC ${PROJECT_SOURCE_DIR})
        target_link_libraries(${name}_parts PUBLIC ${arg_USES} Threads::Threads)
        quorvane_tests(${name}_parts ${arg_TESTS_BESIDE})
        set(arg_USES ${name}_parts)
    endif()
    add_executable(${name} main.cpp)
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR})
    target_link_libraries(${name} PRIVATE ${arg_USES} Threads::Threads)
    quorvane_loads_security_module(${name})
endfunction()

# The sources of this folder that are neither tests nor fuzz targets nor among the given names.
function(quorvane_sources out)
    quorvane_files(sources *.cpp)
    list(FILTER sources EXCLUDE REGEX "_(test|fuzz)\\.cpp$")
    list(REMOVE_ITEM sources ${ARGN})
    set(${out} ${sources} PARENT_SCOPE)
endfunction()

function(quorvane_files out pattern)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} ${pattern})
    file(GLOB_RECURSE others CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CMakeLists.txt)
    foreach(other ${others})
        get_filename_component(folder ${other} DIRECTORY)
        if(folder)
            list(FILTER files EXCLUDE REGEX "^${folder}/")
        endif()
    endforeach()
    set(${out} ${files} PARENT_SCOPE)
endfunction()

function(quorvane_tests library)
    if(NOT BUILD_TESTING)
        return()
    endif()
    quorvane_files(tests *_test.cpp)
    if(tests)
        add_executable(${library}_test ${tests})
        target_link_libraries(${library}_test PRIVATE ${library} GTest::gmock GTest::gtest_main)
        if(ARGN)
            add_test(NAME ${library}_test COMMAND ${ARGN} ${CMAKE_CROSSCOMPILING_EMULATOR} $<TARGET_FILE:${library}_test>)
            set_tests_properties(${library}_test PROPERTIES TIMEOUT 120)
        else()
            gtest_discover_tests(${library}_test DISCOVERY_MODE PRE_TEST NO_PRETTY_VALUES TEST_FILTER "${QUORVANE_TEST_FILTER}"
                                 PROPERTIES TIMEOUT 120)
        endif()
    endif()
    quorvane_files(targets *_fuzz.cpp)
    foreach(source ${targets})
        get_filename_component(target ${source} NAME_WE)
        add_executable(${target} ${source})
        target_link_libraries(${target} PRIVATE ${library})
        if(QUORVANE_FUZZ)
            target_link_options(${target} PRIVATE -fsanitize=fuzzer)
        else()
            target_sources(${target} PRIVATE ${PROJECT_SOURCE_DIR}/cmake/replay_corpus.cpp)
            add_test(NAME ${target} COMMAND ${target} ${CMAKE_CURRENT_SOURCE_DIR}/corpus/${target})
        endif()
    endforeach()
endfunction()

# quorvane_runs(<target> <NAME> <program>...)
# For tests and benchmarks that start other programs: these are built first, and the text NAME is each one's command
# for a shell.
function(quorvane_runs target)
    while(ARGN AND TARGET ${target})
        list(POP_FRONT ARGN name program)
        add_dependencies(${target} ${program})
        list(JOIN CMAKE_CROSSCOMPILING_EMULATOR " " emulator)
        string(STRIP "${emulator} '$<TARGET_FILE:${program}>'" command)
        target_compile_definitions(${target} PRIVATE "${name}=\"${command}\"")
    endwhile()
endfunction()

# Builds the security module too, and lets the program find it when it runs from the build tree.
function(quorvane_loads_security_module program)
    add_dependencies(${program} krellis_openssl_64)
    set_property(TARGET ${program} APPEND PROPERTY BUILD_RPATH ${PROJECT_BINARY_DIR}/security_module)
    # Old-style, as only that kind of path is searched when a sanitizer makes the call that loads the library.
    target_link_options(${program} PRIVATE -Wl,--disable-new-dtags)
endfunction()

# quorvane_install_once(<file>)   which its user changes: one that is there already stays
function(quorvane_install_once file)
    get_filename_component(name ${file} NAME)
    install(CODE "if(NOT EXISTS \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${name}\")
                      file(INSTALL \"${CMAKE_CURRENT_SOURCE_DIR}/${file}\" DESTINATION \"\${CMAKE_INSTALL_PREFIX}\")
                  endif()")
endfunction()

# quorvane_install_pages(<page> <name>...)   into the same folder, where their links lead from one to the other
function(quorvane_install_pages)
    set(pages ${ARGN})
    while(pages)
        list(POP_FRONT pages page name)
        file(READ ${page} text)
        set(others ${ARGN})
        while(others)
            list(POP_FRONT others other its_name)
            string(REGEX REPLACE "\\]\\([./]*${other}" "](${its_name}" text "${text}")
        endwhile()
        file(WRITE ${CMAKE_CURRENT_BINARY_DIR}/pages/${name} "${text}")
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${page})
        install(FILES ${CMAKE_CURRENT_BINARY_DIR}/pages/${name} DESTINATION .)
    endwhile()
endfunction()

# quorvane_install(<target>...)   into one folder, where they look for libraries, too
# As files, since CMake pads the library path of a target that is to be installed with ":". An empty entry is the
# current folder, from which a program of the build tree would take libraries that anybody has put there.
function(quorvane_install)
    foreach(target ${ARGN})
        install(PROGRAMS $<TARGET_FILE:${target}> DESTINATION .)
        get_target_property(kind ${target} TYPE)
        if(kind STREQUAL EXECUTABLE)
            set(change "RPATH_SET FILE \"\${file}\" NEW_RPATH \"\\\$ORIGIN\"")
        else()
            set(change "RPATH_REMOVE FILE \"\${file}\"")
        endif()
        install(CODE "set(file \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/$<TARGET_FILE_NAME:${target}>\")
                      file(${change})")
    endforeach()
endfunction()
