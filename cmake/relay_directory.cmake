set(QUILLOMAR_RELAYS "" CACHE FILEPATH
    "File with the relays that the programs use, one per line: region, host name, IPv4 address and public key")
set(QUILLOMAR_LOCAL_RELAYS 127.0.1.1 127.0.1.2 127.0.1.3 CACHE STRING
    "Addresses of the local relays for SG, HK and CN, which are used if QUILLOMAR_RELAYS is empty")

# make_relay_key(FILE PUBLIC_KEY) creates the key of a local relay, unless it exists. Writes the secret for the relay's
# QUILLOMAR_POP_ECHO_SECRET_HEX to FILE, and stores the public key in the variable PUBLIC_KEY.
function(make_relay_key file public_key)
  set(der ${file}.der)
  cmake_path(GET file PARENT_PATH folder)
  file(MAKE_DIRECTORY ${folder})
  if(NOT EXISTS ${der})
    execute_process(COMMAND openssl genpkey -algorithm ed25519 -outform DER -out ${der} COMMAND_ERROR_IS_FATAL ANY)
    file(CHMOD ${der} PERMISSIONS OWNER_READ OWNER_WRITE)
  endif()
  file(READ ${der} secret OFFSET 16 HEX)
  file(TOUCH ${file})
  file(CHMOD ${file} PERMISSIONS OWNER_READ OWNER_WRITE)
  file(WRITE ${file} ${secret})
  execute_process(COMMAND openssl pkey -inform DER -in ${der} -pubout -outform DER -out ${der}.pub
                  COMMAND_ERROR_IS_FATAL ANY)
  file(READ ${der}.pub key OFFSET 12 HEX)
  set(${public_key} ${key} PARENT_SCOPE)
endfunction()

# make_local_relays(FILE) writes a file with the local relays in the format of QUILLOMAR_RELAYS. Their secrets are next
# to it, in SG.key and so on.
function(make_local_relays file)
  set(lines "")
  foreach(region address IN ZIP_LISTS regions QUILLOMAR_LOCAL_RELAYS)
    make_relay_key(${PROJECT_BINARY_DIR}/relays/${region}.key key)
    string(APPEND lines "${region} ${address} ${address} ${key}\n")
  endforeach()
  file(CONFIGURE OUTPUT ${file} CONTENT "${lines}" @ONLY)
endfunction()

# define_relays(FILE) defines RELAY_ENTRIES for a source file: the path of an include file with an initializer per relay.
function(define_relays file)
  set(regions SG HK CN)
  set(relays ${QUILLOMAR_RELAYS})
  if(NOT relays)
    set(relays ${PROJECT_BINARY_DIR}/relays/directory.txt)
    make_local_relays(${relays})
  endif()
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${relays})

  set(entries "")
  file(STRINGS ${relays} lines)
  foreach(line IN LISTS lines)
    string(REGEX REPLACE "[ \t]+" ";" fields "${line}")
    string(REPEAT "[0-9a-f]" 64 key)
    if(NOT fields MATCHES "^[A-Za-z0-9-]+;[A-Za-z0-9.-]+;[0-9]+\\.[0-9]+\\.[0-9]+\\.[0-9]+;${key}$")
      message(FATAL_ERROR "${relays}: not a region, host name, IPv4 address and public key: ${line}")
    endif()
    string(REPLACE ";" "\", \"" values "${fields}")
    string(APPEND entries "{\"${values}\"},\n")
  endforeach()
  set(header ${PROJECT_BINARY_DIR}/relays/relay_entries.inc)
  file(CONFIGURE OUTPUT ${header} CONTENT "${entries}" @ONLY)
  set_property(SOURCE ${file} APPEND PROPERTY COMPILE_DEFINITIONS RELAY_ENTRIES="${header}")
  set_property(SOURCE ${file} APPEND PROPERTY OBJECT_DEPENDS ${header})
endfunction()
