# How everything is compiled and linked, and where it lands in the build folder.

set(CMAKE_C_STANDARD 99)
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)  # __int128
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# Every static library ends up in a shared one, which exports its contract and nothing else.
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# The libraries find each other side by side, in the build folder as in an installed tree.
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_BUILD_WITH_INSTALL_RPATH ON)
set(CMAKE_INSTALL_RPATH "$ORIGIN:$ORIGIN/../lib")

find_program(CCACHE ccache)
if(CCACHE)
  # With relative paths, every checkout of the project finds what another has compiled.
  set(launcher env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

# A user's build has no tests, and nobody to heed its warnings, of which a new compiler has new ones.
# GCC 12 reports overlaps that don't exist in std::string's own code, hence -Wno-restrict. Only the
# fuzzer is built with another compiler.
if(WITH_TESTS AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  add_compile_options(-Werror -Wall -Wextra -Wno-missing-field-initializers -Wno-restrict)
else()
  add_compile_options(-w)
endif()
add_compile_options(-ffunction-sections -fdata-sections -fno-semantic-interposition)
# Without it, __FILE__ is the path in this checkout, and no other finds in the cache what was compiled
# here in large units.
add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=)
add_link_options(LINKER:--gc-sections)
include_directories(${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)

set(SANITIZE "" CACHE STRING "Sanitizers to build with, as for -fsanitize")
if(SANITIZE)
  # With instrumented code GCC's flow analysis reports variables that are in fact set.
  add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer
                      -Wno-maybe-uninitialized)
  add_link_options(-fsanitize=${SANITIZE})
endif()
