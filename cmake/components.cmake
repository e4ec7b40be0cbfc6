# What a folder's CMakeLists.txt uses to say which tests, fuzzers, benchmarks and Node add-ons it has.

include(GoogleTest)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(Threads REQUIRED)

set(SANITIZE "" CACHE STRING "Value of -fsanitize for everything that is built")
if(SANITIZE)
  add_compile_options(-O1 -g1 -fno-omit-frame-pointer -fsanitize=${SANITIZE})
  add_link_options(-fsanitize=${SANITIZE})
  if(SANITIZE MATCHES undefined)
    # What Node hands out has no type information that the check "vptr" could read.
    add_compile_options(-fno-sanitize-recover=undefined -fno-sanitize=vptr)
  endif()
endif()

# What the presets "fuzz" and "tsan" build.
add_custom_target(fuzzers)
add_custom_target(thread_tests)

# Tests carry the folder's path as their label, and " threads" behind it where the thread sanitizer
# has something to see.
function(_component_label result with_threads)
  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  if(with_threads)
    string(APPEND folder " threads")
  endif()
  set(${result} ${folder} PARENT_SCOPE)
endfunction()

# Seconds after which a test is taken to hang: it may have to share a single core with others, under
# a sanitizer.
set(TEST_TIMEOUT 1500)

# Starts a program on a display of its own, whether the machine has one or not.
set(WITH_DISPLAY ${CMAKE_SOURCE_DIR}/scripts/with-display)

# component_test(NAME [THREADS] [DISPLAY] SOURCES file... LINK library...): a GoogleTest program.
# DISPLAY: it opens windows.
function(component_test name)
  cmake_parse_arguments(PARSE_ARGV 1 ARG "THREADS;DISPLAY" "" "SOURCES;LINK")
  _component_label(label ${ARG_THREADS})
  add_executable(${name} ${ARG_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR})
  target_link_libraries(${name} PRIVATE ${ARG_LINK} GTest::gtest GTest::gtest_main Threads::Threads)
  if(ARG_DISPLAY)
    set_target_properties(${name} PROPERTIES CROSSCOMPILING_EMULATOR "${WITH_DISPLAY}")
    # The graphics driver loses a few bytes when it is unloaded.
    set(environment ENVIRONMENT ASAN_OPTIONS=detect_leaks=0)
  endif()
  gtest_discover_tests(${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
    DISCOVERY_TIMEOUT ${TEST_TIMEOUT} WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}
    PROPERTIES LABELS ${label} TIMEOUT ${TEST_TIMEOUT} ${environment})
  if(ARG_THREADS)
    add_dependencies(thread_tests ${name})
  endif()
endfunction()

# stress_test(NAME): the same tests once more, with a collection wherever one is allowed.
function(stress_test name)
  _component_label(label FALSE)
  add_test(NAME ${name}.stress COMMAND ${name} WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
  set_tests_properties(${name}.stress PROPERTIES
    ENVIRONMENT VM_TEST_FLAGS=--stress_collections LABELS ${label} TIMEOUT ${TEST_TIMEOUT})
endfunction()

# component_benchmark(NAME SOURCES file... LINK library...): a Google Benchmark program. Under a
# sanitizer it would only take time to build.
function(component_benchmark name)
  if(SANITIZE)
    return()
  endif()
  cmake_parse_arguments(PARSE_ARGV 1 ARG "" "" "SOURCES;LINK")
  add_executable(${name} ${ARG_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR})
  target_link_libraries(${name} PRIVATE ${ARG_LINK} benchmark::benchmark benchmark::benchmark_main)
endfunction()

# component_fuzzer(NAME SOURCES file... LINK library... [CORPUS folder]): built by the preset "fuzz"
# alone, into build/fuzz/fuzzers; the starting inputs lie beside it in NAME.corpus.
function(component_fuzzer name)
  if(NOT SANITIZE MATCHES fuzzer)
    return()
  endif()
  cmake_parse_arguments(PARSE_ARGV 1 ARG "" "CORPUS" "SOURCES;LINK")
  add_executable(${name} EXCLUDE_FROM_ALL ${ARG_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzzers)
  target_link_libraries(${name} PRIVATE ${ARG_LINK})
  target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  if(ARG_CORPUS)
    add_custom_command(TARGET ${name} POST_BUILD COMMAND ${CMAKE_COMMAND} -E copy_directory
      ${CMAKE_CURRENT_SOURCE_DIR}/${ARG_CORPUS} ${CMAKE_BINARY_DIR}/fuzzers/${name}.corpus)
  endif()
  add_dependencies(fuzzers ${name})
endfunction()

# The Node that will load the add-ons, and its headers: the one that scripts/setup has fetched, else
# the machine's. Looked for anew each time, as the first may appear or go.
find_program(NODE_PROGRAM NAMES node nodejs HINTS ${CMAKE_SOURCE_DIR}/build/node/bin NO_CACHE REQUIRED)
if(NOT NODE_INCLUDE_DIR)
  file(REAL_PATH ${NODE_PROGRAM} node_real_path)
  cmake_path(GET node_real_path PARENT_PATH node_folder)
  cmake_path(SET NODE_INCLUDE_DIR NORMALIZE ${node_folder}/../include/node)
endif()
if(NOT EXISTS ${NODE_INCLUDE_DIR}/node_api.h)
  message(FATAL_ERROR "No node_api.h in ${NODE_INCLUDE_DIR}: run scripts/setup, or set NODE_INCLUDE_DIR")
endif()

# uses_node(TARGET): for what includes Node's or V8's headers.
function(uses_node target)
  # Behind the system's folders, for Node's headers bring a zlib.h and an OpenSSL of their own.
  target_compile_options(${target} PRIVATE -idirafter ${NODE_INCLUDE_DIR})
  # An upgrade of Node may bring headers that are older than what was built: their version has it built anew.
  file(MD5 ${NODE_INCLUDE_DIR}/node_version.h version)
  target_compile_definitions(${target} PRIVATE NODE_HEADERS=${version})
endfunction()

# node_addon(NAME SOURCES file... LINK library...): a shared library NAME.node in bin/.
function(node_addon name)
  cmake_parse_arguments(PARSE_ARGV 1 ARG "" "" "SOURCES;LINK")
  add_library(${name} MODULE ${ARG_SOURCES})
  set_target_properties(${name} PROPERTIES PREFIX "" SUFFIX .node)
  uses_node(${name})
  target_link_libraries(${name} PRIVATE ${ARG_LINK})
endfunction()

# Node itself isn't built with the sanitizers, so their run-time libraries have to come first: in
# Node alone, not in the display's server. The compiler is asked once for all tests.
function(_sanitizer_libraries result)
  if(NOT SANITIZER_LIBRARIES)
    foreach(library IN ITEMS libasan.so libubsan.so)
      execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=${library}
        OUTPUT_VARIABLE path OUTPUT_STRIP_TRAILING_WHITESPACE)
      list(APPEND paths ${path})
    endforeach()
    list(JOIN paths " " paths)
    set(SANITIZER_LIBRARIES ${paths} CACHE INTERNAL "")
  endif()
  set(${result} ${SANITIZER_LIBRARIES} PARENT_SCOPE)
endfunction()

# node_test(NAME FILE test.js [DISPLAY]): runs `node --test`. The folder of the built programs and
# add-ons stands in the environment variable BIN. DISPLAY: it opens windows.
function(node_test name)
  cmake_parse_arguments(PARSE_ARGV 1 ARG "DISPLAY" "FILE" "")
  _component_label(label FALSE)
  set(command ${NODE_PROGRAM} --test ${CMAKE_CURRENT_SOURCE_DIR}/${ARG_FILE})
  set(environment BIN=${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
  if(SANITIZE MATCHES address)
    _sanitizer_libraries(preload)
    list(PREPEND command env "LD_PRELOAD=${preload}")
    list(APPEND environment ASAN_OPTIONS=detect_leaks=0)
  endif()
  if(ARG_DISPLAY)
    list(PREPEND command ${WITH_DISPLAY})
  endif()
  add_test(NAME ${name} COMMAND ${command})
  set_tests_properties(${name} PROPERTIES
    ENVIRONMENT "${environment}" LABELS "${label}" TIMEOUT ${TEST_TIMEOUT})
endfunction()
