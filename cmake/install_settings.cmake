# Installs the INI file `settings` into the folder `destination`. Administrators change such files, so
# an installed one is replaced only if it is still as it came, which a copy tells. Runs when
# installing; see install_settings() in targets.cmake.
cmake_policy(VERSION 3.25)

file(REAL_PATH "${CMAKE_INSTALL_PREFIX}" prefix)
cmake_path(GET settings FILENAME name)
set(installed "$ENV{DESTDIR}${prefix}/${destination}/${name}")
set(original "$ENV{DESTDIR}${prefix}/share/tabulon/original/${name}")

set(is_changed FALSE)
if(EXISTS "${installed}")
  set(is_changed TRUE)
  file(SHA256 "${installed}" present)
  foreach(known IN ITEMS "${original}" "${settings}")
    if(EXISTS "${known}")
      file(SHA256 "${known}" sum)
      if(sum STREQUAL present)
        set(is_changed FALSE)
      endif()
    endif()
  endforeach()
endif()

file(INSTALL "${settings}" DESTINATION "${prefix}/share/tabulon/original")
if(is_changed)
  message("-- Kept, as it has been changed: ${installed}. Compare it with ${original}")
else()
  file(INSTALL "${settings}" DESTINATION "${prefix}/${destination}")
endif()
