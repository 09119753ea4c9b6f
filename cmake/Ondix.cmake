# What every target of the project shares: warnings, arithmetic rules, sanitizers and the precompiled header.

find_package(TBB REQUIRED)
find_package(Threads REQUIRED)

string(COMPARE NOTEQUAL "${ONDIX_SANITIZE}" "" isSanitized)
add_library(OndixBuildRules INTERFACE)
target_compile_options(OndixBuildRules INTERFACE
    -Wall -Wextra -Wpedantic
    # Another project that holds this one may have more warnings.
    $<$<BOOL:${PROJECT_IS_TOP_LEVEL}>:-Werror>
    # Several results are fixed to the bit, on every machine.
    -ffp-contract=off
    # Otherwise gcc inlines none of the functions that a shared library exports.
    $<$<CONFIG:Release>:-fno-semantic-interposition>
    -fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=
    # With optimisation and instrumentation gcc 12 sees uninitialised values and overflows that aren't there.
    "$<$<AND:$<CXX_COMPILER_ID:GNU>,$<OR:$<CONFIG:Release>,${isSanitized}>>:-Wno-maybe-uninitialized;-Wno-stringop-overflow;-Wno-stringop-overread;-Wno-array-bounds;-Wno-restrict;-Wno-mismatched-new-delete>")
if(ONDIX_SANITIZE)
    add_compile_options(-fsanitize=${ONDIX_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=all)
    add_link_options(-fsanitize=${ONDIX_SANITIZE})
    # The thread sanitizer doesn't know fences; the code that uses them doesn't rely on them alone.
    target_compile_options(OndixBuildRules INTERFACE $<$<CXX_COMPILER_ID:GNU>:-Wno-tsan>)
endif()

# ondix_target(<target>): the project's rules on a target of its own code.
function(ondix_target target)
    target_link_libraries(${target} PRIVATE $<BUILD_INTERFACE:OndixBuildRules>)
    if(ONDIX_PCH)
        target_precompile_headers(${target} PRIVATE ${PROJECT_SOURCE_DIR}/cmake/Precompiled.h)
    endif()
endfunction()

# ondix_tests(<name> <folder> <libraries...>): one test program of the .cpp files below a folder. Every case runs
# in a process of its own, because the engine starts once per process.
function(ondix_tests name folder)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    if(NOT sources OR NOT ONDIX_BUILD_TESTS)
        return()
    endif()
    find_package(GTest REQUIRED)
    include(GoogleTest)
    add_executable(${name} ${sources} ${PROJECT_SOURCE_DIR}/tests/support/main.cpp)
    ondix_target(${name})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests/support)
    target_link_libraries(${name} PRIVATE ${ARGN} GTest::gtest)
    gtest_discover_tests(${name} TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 300)
endfunction()
