# Installs the built library into a fresh folder, then builds and runs the examples and the programs of the
# README against that package alone.
set(stage ${BUILD}/package_test)
set(files ${stage}/files)
file(REMOVE_RECURSE ${stage})
file(MAKE_DIRECTORY ${files})

# Runs a command among the files. Its code and what it prints must match the patterns.
function(expect code pattern)
    execute_process(COMMAND ${ARGN} WORKING_DIRECTORY ${files}
        RESULT_VARIABLE result OUTPUT_VARIABLE output ERROR_VARIABLE output)
    if(NOT result MATCHES "^${code}$" OR NOT output MATCHES "${pattern}")
        message(FATAL_ERROR "${ARGN}\nended with ${result}; expected were ${code} and \"${pattern}\":\n${output}")
    endif()
endfunction()

function(run)
    expect(0 ".*" ${ARGN})
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${stage}/prefix)
run(${CMAKE_COMMAND} -S ${EXAMPLES} -B ${stage}/examples -G Ninja -DCMAKE_PREFIX_PATH=${stage}/prefix
    "-DCMAKE_CXX_FLAGS=-Wall -Wextra -Werror")
run(${CMAKE_COMMAND} --build ${stage}/examples -j3)
set(sample ${stage}/examples/sample)
set(convert ${stage}/examples/convert)

# The programs of the README, with the package as pkg-config gives it.
file(READ ${EXAMPLES}/../README.md readme)
string(REGEX MATCH "```cpp\n([^`]*)```.*```cpp\n([^`]*)```" blocks "${readme}")
file(WRITE ${files}/house.cpp "${CMAKE_MATCH_1}")
file(WRITE ${files}/meshes.cpp "${CMAKE_MATCH_2}")
# The pieces of the tour are one program.
file(READ ${EXAMPLES}/../docs/tour.md page)
while(page MATCHES "```cpp\n([^`]*)```(.*)")
    file(APPEND ${files}/tour.cpp "${CMAKE_MATCH_1}")
    set(page "${CMAKE_MATCH_2}")
endwhile()
file(GLOB_RECURSE pc ${stage}/prefix/*/nyxsdk.pc)
execute_process(COMMAND pkg-config --cflags --libs ${pc} OUTPUT_VARIABLE flags
    OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
separate_arguments(flags UNIX_COMMAND "${flags}")
get_filename_component(libraries ${pc}/../.. ABSOLUTE)
# What the headers declare can be linked.
expect(0 "^$" ${CMAKE_CURRENT_LIST_DIR}/hidden_functions.sh ${BUILD}/CMakeFiles/nyxsdk_objects.dir
    ${libraries}/libnyxsdk-4_0.so ${stage}/prefix)
set(compilers) # which run side by side
foreach(program house meshes tour)
    list(APPEND compilers COMMAND
        c++ -std=c++20 -Wall -Wextra -Werror ${program}.cpp ${flags} -Wl,-rpath,${libraries} -o ${program})
endforeach()
execute_process(${compilers} WORKING_DIRECTORY ${files} COMMAND_ERROR_IS_FATAL ANY)
run(./house)
expect(0 "^Read house.nyx: [0-9]+ objects\nWrote copy.nyx\n$" ${convert} house.nyx copy.nyx)

# A project may also take the library in as a sub-folder, and needs no GoogleTest for that. It may make errors
# of warnings that the library has. Building all of that again would show nothing new: one source is enough.
file(WRITE ${stage}/parent/CMakeLists.txt "cmake_minimum_required(VERSION 3.25)
project(parent CXX)
include(CTest)
add_executable(house house.cpp)
set(CMAKE_UNITY_BUILD ON)
add_subdirectory(\"${EXAMPLES}/..\" nyxsdk)
target_link_libraries(house PRIVATE nyxsdk::nyxsdk)")
file(COPY ${files}/house.cpp DESTINATION ${stage}/parent)
expect(0 "CMAKE_BUILD_TYPE is empty" ${CMAKE_COMMAND} -S ${stage}/parent -B ${stage}/parent/build -G Ninja
    -DCMAKE_DISABLE_FIND_PACKAGE_GTest=ON "-DCMAKE_CXX_FLAGS=-Wall -Wextra -Werror -Werror=shadow")
run(${CMAKE_COMMAND} --build ${stage}/parent/build --target CMakeFiles/house.dir/house.cpp.o
    nyxsdk/CMakeFiles/nyxsdk_objects.dir/nyxfilesdk/math/matrix.cpp.o)

# The sample comes back whole.
expect(0 "\n    board: KNyxMesh, 4 points, 4 UVs, skinned to bone, material wood with texture grain.ppm\n" ${sample})
expect(0 "\n  bone, Lcl Translation Y: 0 at 0 s, 20 at 1 s, 0 at 2 s\n" ${sample} .)

expect(0 "\nlift lasts 2 s\n.*\nlift: board at 0 0 0\n  point at -14.1421 20 .*\nlift: bone at 0 20 0\n  key 0\n  key 20\n\
.*\nhoist: flag at 0 100 0\n.*shows [^\n]*/grain.ppm\n.*\n  2 triangles"
    ./tour sample.nyx)
file(REMOVE ${files}/tour.dae ${files}/tour.nyx)

# Its motion goes through all versions.
run(${convert} sample.nyx copy.nyx)
run(${convert} copy.nyx six.nyx binary6)
run(${convert} six.nyx five.nyx encrypted5)
foreach(file copy six five)
    expect(0 "^lift\n.*  bone: \\(0, 0, 0\\) .* \\(0, 20, 0\\) .* \\(0, 0, 0\\)\n" ${stage}/examples/motion ${file}.nyx)
endforeach()

# Its picture goes through all formats and forms, each in a folder of its own that is moved before it is read.
# Nothing is left of the one before.
file(READ ${files}/grain.ppm picture)
file(REMOVE ${files}/grain.ppm)
set(from sample.nyx)
foreach(step "scene.nyx;ascii" "scene.nyx;encrypted" scene.dae "scene.nyx;ascii6" "scene.nyx;encrypted6" scene.vts
        "scene.nyx;binary5" "scene.nyx;ascii5" scene.obj scene.nyx scene.dae)
    list(POP_FRONT step name)
    run(${convert} ${from} new/${name} ${step})
    file(REMOVE_RECURSE ${files}/moved ${files}/sample.qmd)
    file(RENAME ${files}/new ${files}/moved)
    set(from moved/${name})
    expect(0 "board: [46] points, [12] polygons\n" ./meshes ${from})
    file(GLOB_RECURSE copies ${files}/moved/grain.ppm) # beside the file, or out of it
    list(GET copies 0 copy)
    file(READ ${copy} last)
    if(NOT last STREQUAL picture)
        message(FATAL_ERROR "The picture has changed on its way to ${name}: ${last}")
    endif()
    file(STRINGS ${files}/moved/${name} elsewhere REGEX "<init_from>file:")
    if(elsewhere)
        message(FATAL_ERROR "${name} has its picture elsewhere: ${elsewhere}")
    endif()
endforeach()
run(${convert} ${from} scene.dxf)
run(${convert} scene.dxf again.dxf)

# What stands upright does so in version 5 as well, which has no axes.
file(WRITE ${files}/wall.dxf "0\nSECTION\n2\nENTITIES\n0\n3DFACE\n10\n0\n20\n0\n30\n0\n11\n1\n21\n0\n31\n0\n"
    "12\n1\n22\n0\n32\n5\n13\n0\n23\n0\n33\n5\n0\nENDSEC\n0\nEOF\n")
run(${convert} wall.dxf wall.dae)
foreach(drawing wall.dxf wall.dae)
    run(${convert} ${drawing} wall5.nyx binary5)
    run(${convert} wall5.nyx wall.obj)
    expect(0 "\nv 1.0+ 5.0+ -?0.0+\n" cat wall.obj)
endforeach()
# COLLADA has right-handed axes alone.
run(${convert} wall5.nyx right.nyx ascii)
file(READ ${files}/right.nyx text)
string(REGEX REPLACE "(\"CoordAxisSign\"[^\n]*,)1" "\\1-1" text "${text}")
file(WRITE ${files}/left.nyx "${text}")
run(${convert} left.nyx left.dae)
run(${convert} left.dae left.obj)
expect(0 "\nv -1.0+ 5.0+ -?0.0+\n" cat left.obj)

# What costs nothing of the scene is shown, and stops nothing.
file(WRITE ${files}/odd.mtl "newmtl wood\nmap_Kd gone.png\n")
file(WRITE ${files}/odd.obj "mtllib odd.mtl\nusemtl wood\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\nbevel on\n")
expect(0 "^Warning: [^\n]*bevel.*Warning: [^\n]*gone.png.*Wrote " ${convert} odd.obj odd.nyx)

# Conversions side by side into one folder, whose pictures share a name: each model shows its own.
set(triangle "usemtl wood\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n")
foreach(i RANGE 1 12)
    file(WRITE ${files}/models/${i}/wood.ppm "P3 1 1 255 ${i} 0 0")
    file(WRITE ${files}/models/${i}/m.mtl "newmtl wood\nmap_Kd wood.ppm\n")
    file(WRITE ${files}/models/${i}/m.obj "mtllib m.mtl\n${triangle}")
endforeach()
run(sh -c "for i in models/*\ndo '${convert}' $i/m.obj together/\${i#models/}.obj &\ndone\nwait")
foreach(i RANGE 1 12)
    file(STRINGS ${files}/together/${i}.mtl map REGEX "^map_Kd ")
    string(REPLACE "map_Kd " "${files}/together/" map "${map}")
    file(READ ${map} picture)
    if(NOT picture STREQUAL "P3 1 1 255 ${i} 0 0")
        message(FATAL_ERROR "Model ${i} shows another one's picture: ${picture}")
    endif()
endforeach()

# So do two of one name in one model, though its folder has another picture where the first one's copy goes.
file(WRITE ${files}/floor/oak/wood.ppm "P3 1 1 255 1 0 0")
file(WRITE ${files}/floor/wood.ppm "P3 1 1 255 2 0 0")
file(WRITE ${files}/floor/m.mtl "newmtl wood\nmap_Kd oak/wood.ppm\nnewmtl pine\nmap_Kd wood.ppm\n")
file(WRITE ${files}/floor/m.obj "mtllib m.mtl\n${triangle}usemtl pine\nf 3 2 1\n")
run(${convert} floor/m.obj laid/m.dae)
file(READ ${files}/laid/m.dae scene)
file(READ ${files}/laid/wood.ppm picture)
if(NOT scene MATCHES "<init_from>./wood.ppm<.*<init_from>./wood1.ppm<" OR NOT picture STREQUAL "P3 1 1 255 1 0 0")
    message(FATAL_ERROR "The floor shows other pictures: ${scene}")
endif()

# A new file replaces no material library of another one.
file(WRITE ${files}/chair.mtl "newmtl wood\n")
file(WRITE ${files}/chair_old.obj "mtllib chair.mtl\n${triangle}")
expect(1 "chair.mtl is there already" ${convert} chair_old.obj chair.obj)

# Writes a text file of one document.
function(store name type rest)
    file(WRITE ${files}/${name}.nyx "; NYX 7.0.0 project file\nNYXHeaderExtension: { NYXVersion: 7000 }\n"
        "Documents: {\n Count: 1\n Document: 1, \"${name}\", \"${type}\" { }\n}\n${rest}\n")
endfunction()

# An object that was made from one of a library still refers to it. Where a format can't, and for a library
# inside of the scene, pictures come along.
set(textures "Definitions: { ObjectType: \"Texture\" { }\n ObjectType: \"Video\" { } }\nObjects: { Texture: 2,")
file(WRITE ${files}/oak.ppm "P3 1 1 255 4 0 0")
store(woods KNyxLibrary "${textures} \"Texture::oak\", \"\" { FileName: \"oak.ppm\" } }")
store(room Scene "References: {
    FilePathUrl: \"woods.nyx\" { DocumentPath: \"woods\" }
    Reference: \"oak\", \"External\" { Object: \"Texture::oak\"\n DocumentPath: \"woods\" }
}\n${textures} \"Texture::floor\", \"\", \"ReferenceTo\", \"oak\" { }
    Texture: 3, \"Texture::wall\", \"\", \"ReferenceTo\", \"oak\" { FileName: \"elm.ppm\" }
    Video: 4, \"Video::elm\", \"Clip\" { FileName: \"elm.ppm\" }
}\nConnections: { C: \"OO\", 4, 3 }")
file(WRITE ${files}/elm.ppm "P3 1 1 255 5 0 0")
expect(1 "holds a library" ${convert} woods.nyx out.nyx)
run(${convert} room.nyx copy.nyx)
run(${convert} copy.nyx binary.nyx)
run(${convert} room.nyx sent/room.dae)
run(${convert} room.nyx sent7/room.nyx ascii)
file(WRITE ${files}/shed.nyx "; NYX 7.0.0 project file\nNYXHeaderExtension: { NYXVersion: 7000 }
Documents: {\n Count: 2\n Document: 1, \"shed\", \"Scene\" { }\n Document: 5, \"inside\", \"KNyxLibrary\" { }\n}
References: { Reference: \"oak\", \"Internal\" { Object: 2, \"Texture::oak\"\n DocumentPath: \"shed\", \"inside\" } }
${textures} \"Texture::oak\", \"\", \"Doc\", 5 { FileName: \"oak.ppm\" }
    Texture: 3, \"Texture::floor\", \"\", \"ReferenceTo\", \"oak\" { }
    Texture: 4, \"Texture::elm\", \"\", \"Doc\", 5 { FileName: \"elm.ppm\" }
}\nConnections: { C: \"OO\", 5, 1 }\n")
run(${convert} shed.nyx built/shed.nyx ascii)
foreach(copy sent/oak sent/elm sent7/elm built/oak built/elm)
    if(NOT EXISTS ${files}/${copy}.ppm)
        message(FATAL_ERROR "${copy}.ppm was left behind")
    endif()
endforeach()
file(REMOVE ${files}/woods.nyx)
expect(0 "Warning: Objects of the document \"woods\" are missing, such as .*, and shown as they were saved\n" ${convert} copy.nyx away.nyx)
expect(1 "parts would be lost\nObjects of the document \"woods\" are missing, such as [^\n]*\n$" ${convert} room.nyx out.nyx)

# Failures say what is wrong, and write nothing.
file(COPY ${EXAMPLES}/../tests/io/secret.nyx DESTINATION ${files})
run(${convert} sample.nyx ascii.nyx ascii)
file(READ ${files}/ascii.nyx text LIMIT 9000)
file(WRITE ${files}/cut.nyx "${text}")
expect(0 "^Usage: .*encrypted5.*stays as it is.\n$" ${EXAMPLES}/../run.sh --help)
expect(1 "^Usage: " ${convert} sample.nyx)
expect(1 "no form \"bin\"" ${convert} sample.nyx out.nyx bin)
expect(1 "are the same file" ${convert} sample.nyx ./sample.nyx ascii)
expect(1 "gone.nyx can't be read: No such file" ${convert} gone.nyx out.nyx)
expect(1 "house.cpp can't be read: there is no reader" ${convert} house.cpp out.nyx)
expect(1 "cut.nyx can't be read: File is corrupted" ${convert} cut.nyx out.nyx)
expect(1 "secret.nyx can't be read: File is password protected" ${convert} secret.nyx out.nyx)
expect(1 "out.txt can't be written: there is no writer" ${convert} sample.nyx out.txt)
expect(1 "can't be written: Not a directory" ${convert} sample.nyx house.cpp/out.nyx)
if(EXISTS ${files}/out.nyx)
    message(FATAL_ERROR "A failed conversion has left a file")
endif()
