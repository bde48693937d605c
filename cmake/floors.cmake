# Keeps includes pointing down, as a script that is a test. ARCHITECTURE.md draws the floors and gives
# the reasons; whoever moves a wall changes both.
cmake_minimum_required(VERSION 3.25)
cmake_path(GET CMAKE_CURRENT_LIST_DIR PARENT_PATH root)

# house(NAME ON HOUSE... FLOORS FOLDER... [LIBRARIES LIBRARY=FOLDER...]): a file may include what lies on
# its own floor or below it, and all of the houses that its own stands on. The floors come lowest first.
# The public headers in include/LIBRARY belong to that floor.
function(house name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "ON;FLOORS;LIBRARIES")
  set(height 0)
  foreach(floor ${arg_FLOORS})
    math(EXPR height "${height} + 1")
    set(height_of_${floor} ${height} PARENT_SCOPE)
    set(house_of_${floor} ${name} PARENT_SCOPE)
    foreach(library ${arg_LIBRARIES})
      if(library MATCHES "^(.+)=${floor}$")
        set(height_of_${CMAKE_MATCH_1} ${height} PARENT_SCOPE)
        set(house_of_${CMAKE_MATCH_1} ${name} PARENT_SCOPE)
      endif()
    endforeach()
  endforeach()
  set(below_${name} ${name} ${arg_ON} PARENT_SCOPE)
  set(houses ${houses} ${name} PARENT_SCOPE)
endfunction()

house(platform FLOORS platform)
house(engine ON platform
      FLOORS engine/base engine/types engine/storage engine/cache engine/tree engine/eval
             engine/catalog engine/provider engine/parse engine/validate engine/plan engine/exec
             engine/callbacks engine/distributed engine/csv engine/entry)
house(svclayer ON platform
      FLOORS svclayer/protocol svclayer/runtime svclayer/config svclayer/events svclayer/service)
house(auth ON platform svclayer FLOORS auth)
house(widgets ON platform FLOORS widgets)
house(odbc ON platform svclayer widgets
      FLOORS odbc/base odbc/framework odbc/client odbc/dialogs)
house(backend ON platform
      FLOORS backend/sockets/core backend/hostlayer backend/sockets/tls backend/stashroom
             backend/errtexts backend/filestream backend/casebook backend/java backend/valformat
      LIBRARIES sockcore=backend/sockets/core hostlayer=backend/hostlayer
                socktls=backend/sockets/tls stashroom=backend/stashroom errtexts=backend/errtexts
                filestream=backend/filestream casebook=backend/casebook jnibridge=backend/java
                jvmhost=backend/java valformat=backend/valformat)
house(admin ON platform svclayer widgets odbc
      FLOORS admin/net admin/client admin/management admin/cli admin/console admin/snapin
             admin/manager)

set(upward_includes
    engine/provider/condition_dumps.cpp:engine/callbacks/callbacks.h
    engine/provider/condition_dumps.cpp:engine/callbacks/restrictions.h
    engine/provider/table_run.h:engine/plan/result_table.h
    engine/provider/table_run.h:engine/plan/search_plan.h
    engine/validate/join_order.cpp:engine/plan/join_plan.h
    engine/validate/join_order.cpp:engine/plan/search_plan.h
    engine/validate/table_queries.cpp:engine/plan/planner.h)

# Sets `result` to the nearest folder of a path that is a floor; empty if none is.
function(find_floor result path)
  while(path AND NOT DEFINED height_of_${path})
    cmake_path(GET path PARENT_PATH path)
  endwhile()
  set(${result} "${path}" PARENT_SCOPE)
endfunction()

set(wrong "")
foreach(house ${houses})
  file(GLOB_RECURSE files RELATIVE ${root} ${root}/${house}/*.cpp ${root}/${house}/*.h)
  list(FILTER files EXCLUDE REGEX "_test\\.cpp$|/testing/")
  foreach(file ${files})
    find_floor(floor ${file})
    if(NOT floor)
      continue()  # a folder that nothing stands on
    endif()
    file(STRINGS ${root}/${file} lines REGEX "^#include \"")
    foreach(line ${lines})
      string(REGEX REPLACE "^#include \"(.*)\".*" "\\1" header "${line}")
      find_floor(target ${header})
      if(target AND (NOT house_of_${target} IN_LIST below_${house} OR
          (house_of_${target} STREQUAL house AND height_of_${target} GREATER height_of_${floor}))
         AND NOT "${file}:${header}" IN_LIST upward_includes)
        list(APPEND wrong "${file} includes ${header}")
      endif()
    endforeach()
  endforeach()
endforeach()
if(wrong)
  list(JOIN wrong "\n  " wrong)
  message(FATAL_ERROR "These includes run upward (see ARCHITECTURE.md):\n  ${wrong}")
endif()
