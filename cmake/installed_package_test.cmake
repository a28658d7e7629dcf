# Installs the built library into a fresh folder, then builds and runs the examples against that package alone.
set(stage ${BUILD}/package_test)
file(REMOVE_RECURSE ${stage})

function(run)
    execute_process(COMMAND ${ARGN} RESULT_VARIABLE result OUTPUT_VARIABLE output ERROR_VARIABLE output)
    if(result)
        message(FATAL_ERROR "${ARGN}\n${output}")
    endif()
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${stage}/prefix)
run(${CMAKE_COMMAND} -S ${EXAMPLES} -B ${stage}/examples -G Ninja -DCMAKE_PREFIX_PATH=${stage}/prefix)
run(${CMAKE_COMMAND} --build ${stage}/examples)
run(${CMAKE_COMMAND} --build ${stage}/examples --target run_examples)

# The same package as pkg-config gives it.
file(GLOB_RECURSE pc ${stage}/prefix/*/nyxsdk.pc)
execute_process(COMMAND pkg-config --cflags --libs ${pc} OUTPUT_VARIABLE flags
    OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
separate_arguments(flags)
run(c++ -std=c++20 ${EXAMPLES}/convert.cpp ${flags} -o ${stage}/convert)
