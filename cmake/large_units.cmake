# Builds with less work for the compiler, which otherwise spends half its time on headers: each folder
# of a target is compiled as one unit, and the standard library's headers are read once for all. So
# names in the unnamed namespaces of a folder must differ.
#
# It suits whoever builds once: a user, or a sanitizer's run. A developer, who builds with the tests,
# compiles file by file and waits only for the files that changed; that build also finds a missing
# #include. -DLARGE_UNITS=ON or OFF decides otherwise.

if(NOT DEFINED LARGE_UNITS AND (SANITIZE OR NOT WITH_TESTS))
  set(LARGE_UNITS ON)
endif()

# A class whose members have such names is then reported, since its file is not the unit itself.
if(LARGE_UNITS AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-subobject-linkage>)
  # GCC collects its garbage less often if it may use 400 MB before.
  add_compile_options(--param=ggc-min-heapsize=400000)
endif()

function(compile_in_large_units folder)
  get_property(targets DIRECTORY ${folder} PROPERTY BUILDSYSTEM_TARGETS)
  foreach(target ${targets})
    get_property(type TARGET ${target} PROPERTY TYPE)
    get_property(decided TARGET ${target} PROPERTY UNITY_BUILD SET)
    if(type MATCHES "LIBRARY|EXECUTABLE" AND NOT type STREQUAL "INTERFACE_LIBRARY" AND NOT decided)
      set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
      get_property(sources TARGET ${target} PROPERTY SOURCES)
      list(FILTER sources INCLUDE REGEX "\\.cpp$")
      list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
      foreach(source ${sources})
        cmake_path(ABSOLUTE_PATH source BASE_DIRECTORY ${folder} NORMALIZE
                   OUTPUT_VARIABLE path)
        cmake_path(RELATIVE_PATH path BASE_DIRECTORY ${PROJECT_SOURCE_DIR})
        cmake_path(GET path PARENT_PATH group)
        string(MAKE_C_IDENTIFIER "${group}" group)
        set_property(SOURCE ${source} TARGET_DIRECTORY ${target} PROPERTY UNITY_GROUP ${group})
      endforeach()
      # The libraries share what `platform` has compiled, as all have the same options.
      if(target STREQUAL "platform")
        target_precompile_headers(platform PRIVATE <algorithm> <charconv> <chrono>
          <condition_variable> <deque> <filesystem> <functional> <map> <memory> <mutex> <optional>
          <random> <set> <sstream> <string> <thread> <unordered_map> <variant> <vector>)
      elseif(sources AND NOT type STREQUAL "EXECUTABLE")
        target_precompile_headers(${target} REUSE_FROM platform)
      endif()
    endif()
  endforeach()
  get_property(subfolders DIRECTORY ${folder} PROPERTY SUBDIRECTORIES)
  foreach(subfolder ${subfolders})
    compile_in_large_units(${subfolder})
  endforeach()
endfunction()
