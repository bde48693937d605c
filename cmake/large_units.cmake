# Builds with less work for the compiler, which otherwise spends half its time on headers: 25 files of
# a target are compiled as one unit, and the standard library's headers are read once for all targets.
# So names in the unnamed namespaces of a target must differ, also from those in its headers.
#
# It suits whoever builds once: a user, or a sanitizer's run. A developer, who builds with the tests,
# compiles file by file and waits only for the files that changed; that build also finds a missing
# #include. -DLARGE_UNITS=ON or OFF decides otherwise.

if(NOT DEFINED LARGE_UNITS AND (SANITIZE OR NOT WITH_TESTS))
  set(LARGE_UNITS ON)
endif()
if(LARGE_UNITS)
  set(CMAKE_UNITY_BUILD ON)
  set(CMAKE_UNITY_BUILD_BATCH_SIZE 25)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # A class whose members have such names is reported, since its file is not the unit itself. And
    # GCC collects its garbage less often if it may use 400 MB before.
    add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-subobject-linkage>
                        --param=ggc-min-heapsize=400000)
  endif()
endif()

# For the libraries in and below a folder. They share what `platform` has compiled, as all have the
# same options.
function(read_standard_headers_once folder)
  get_property(targets DIRECTORY ${folder} PROPERTY BUILDSYSTEM_TARGETS)
  foreach(target ${targets})
    get_property(type TARGET ${target} PROPERTY TYPE)
    get_property(sources TARGET ${target} PROPERTY SOURCES)
    if(target STREQUAL "platform")
      target_precompile_headers(platform PRIVATE <algorithm> <charconv> <chrono> <condition_variable>
        <deque> <filesystem> <functional> <map> <memory> <mutex> <optional> <random> <set> <sstream>
        <string> <thread> <unordered_map> <variant> <vector>)
    elseif(type MATCHES "^(STATIC|SHARED|OBJECT)_LIBRARY$" AND sources MATCHES "\\.cpp")
      target_precompile_headers(${target} REUSE_FROM platform)
    endif()
  endforeach()
  get_property(subfolders DIRECTORY ${folder} PROPERTY SUBDIRECTORIES)
  foreach(subfolder ${subfolders})
    read_standard_headers_once(${subfolder})
  endforeach()
endfunction()
