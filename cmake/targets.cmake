# The few kinds of target that this project has. A folder is a unit: its sources are the .cpp files
# in it, and a file's tests sit beside it as NAME_test.cpp.

# Sets `result` to the sources of the folders given, without their tests.
function(folder_sources result)
  list(TRANSFORM ARGN APPEND "/*.cpp" OUTPUT_VARIABLE patterns)
  file(GLOB sources CONFIGURE_DEPENDS ${patterns})
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# All that an application needs, without tests and tools.
add_custom_target(driver)
# The same for the parts: the back end's libraries, the administration tools, the windows' programs.
add_custom_target(backend)
add_custom_target(admin)
add_custom_target(windows)

# add_contract_library(NAME [SOURCES ...] [LINK ...] [INSTALL])
# A shared library that exports only the C names declared with default visibility.
function(add_contract_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "INSTALL" "" "SOURCES;LINK")
  add_library(${name} SHARED ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_LINK})
  target_link_options(${name} PRIVATE LINKER:-Bsymbolic-functions
                      LINKER:--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
  if(arg_INSTALL)
    install(TARGETS ${name} LIBRARY DESTINATION lib)
    add_dependencies(driver ${name})
  endif()
endfunction()

# The last part of the back end's file names, as in libcasebook.so.1, by which the loader refuses a
# program that was compiled for other layouts. CONTRIBUTING.md says when it is raised.
set(BACKEND_LAYOUT 2)

# add_backend_library(NAME [SOURCES ...] [PUBLIC ...] [LINK ...])
# libNAME.so, with its public headers in include/NAME. It exports the C++ classes and the functions
# that these declare with default visibility. PUBLIC names the libraries whose headers they include.
function(add_backend_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;PUBLIC;LINK")
  add_library(${name} SHARED ${arg_SOURCES})
  set_target_properties(${name} PROPERTIES SOVERSION ${BACKEND_LAYOUT})
  target_link_libraries(${name} PUBLIC ${arg_PUBLIC} PRIVATE ${arg_LINK})
  target_link_options(${name} PRIVATE LINKER:-Bsymbolic-functions LINKER:--exclude-libs,ALL
                      LINKER:--version-script=${PROJECT_SOURCE_DIR}/cmake/backend_exports.map)
  add_dependencies(backend ${name})
  set_property(GLOBAL APPEND PROPERTY BACKEND_LIBRARIES ${name})
  install(TARGETS ${name} LIBRARY DESTINATION lib COMPONENT backend EXCLUDE_FROM_ALL)
  install(DIRECTORY ${PROJECT_SOURCE_DIR}/include/${name} DESTINATION include OPTIONAL
          COMPONENT backend EXCLUDE_FROM_ALL)
endfunction()

# install_settings(FILE DESTINATION [COMPONENT ...])
# An INI file that administrators change, which installing again doesn't undo.
function(install_settings file destination)
  install(CODE "
    set(settings \"${file}\")
    set(destination \"${destination}\")
    include(\"${PROJECT_SOURCE_DIR}/cmake/install_settings.cmake\")" ${ARGN})
endfunction()

# add_unit_tests(NAME [FOLDERS ...] [SOURCES ...] [LINK ...] [NEEDS ...])
# One GoogleTest program from the *_test.cpp files of FOLDERS (default: this folder). NEEDS names
# targets that it loads or runs. It finds them through LIBRARY_FOLDER and PROGRAM_FOLDER, and the
# project's files through SOURCE_FOLDER.
function(add_unit_tests name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "FOLDERS;SOURCES;LINK;NEEDS")
  if(NOT WITH_TESTS)
    return()
  endif()
  if(NOT arg_FOLDERS)
    set(arg_FOLDERS ${CMAKE_CURRENT_SOURCE_DIR})
  endif()
  list(TRANSFORM arg_FOLDERS APPEND "/*_test.cpp" OUTPUT_VARIABLE patterns)
  file(GLOB tests CONFIGURE_DEPENDS ${patterns})
  if(NOT tests)
    return()
  endif()
  add_executable(${name} ${tests} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_LINK} GTest::gmock GTest::gtest_main)
  use_built_files(${name} ${arg_NEEDS})
  add_test(NAME ${name} COMMAND ${name} --gtest_brief=1)
  # A connect that may prompt must not open a dialog on the developer's display.
  set_tests_properties(${name} PROPERTIES TIMEOUT 900
                       ENVIRONMENT_MODIFICATION "DISPLAY=unset:;WAYLAND_DISPLAY=unset:")
endfunction()

# build_before_tests(TESTS ... TARGETS ...): for tests that are scripts, which no target can bring
# along. CTest builds the targets before it runs the first of them.
function(build_before_tests)
  cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "TESTS;TARGETS")
  list(GET arg_TESTS 0 first)
  add_test(NAME build_for_${first}
           COMMAND ${CMAKE_COMMAND} --build ${PROJECT_BINARY_DIR} --target ${arg_TARGETS})
  # Two builds in one folder would get into each other's way.
  set_tests_properties(build_for_${first} PROPERTIES FIXTURES_SETUP ${first} RESOURCE_LOCK build)
  set_property(TEST ${arg_TESTS} APPEND PROPERTY FIXTURES_REQUIRED ${first})
endfunction()

# add_benchmark(NAME [SOURCES ...] [LINK ...] [NEEDS ...])
# A program from NAME.cpp and further SOURCES, in the folder "bench" of the build. `./run bench`
# runs them all. Where NAME is that of the library that it measures, the target is NAME_benchmark.
function(add_benchmark name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LINK;NEEDS")
  set(target ${name})
  if(TARGET ${name})
    set(target ${name}_benchmark)
  endif()
  add_executable(${target} ${name}.cpp ${arg_SOURCES})
  target_link_libraries(${target} PRIVATE ${arg_LINK})
  use_built_files(${target} ${arg_NEEDS})
  set_target_properties(${target} PROPERTIES
    OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bench)
endfunction()

function(use_built_files name)
  target_compile_definitions(${name} PRIVATE
    LIBRARY_FOLDER="${CMAKE_LIBRARY_OUTPUT_DIRECTORY}"
    PROGRAM_FOLDER="${CMAKE_RUNTIME_OUTPUT_DIRECTORY}"
    SOURCE_FOLDER="${PROJECT_SOURCE_DIR}")
  if(ARGN)
    add_dependencies(${name} ${ARGN})
  endif()
endfunction()

# Adds every subfolder that has a CMakeLists.txt.
function(add_subfolders)
  file(GLOB lists CONFIGURE_DEPENDS */CMakeLists.txt)
  foreach(list ${lists})
    cmake_path(GET list PARENT_PATH folder)
    add_subdirectory(${folder})
  endforeach()
endfunction()
