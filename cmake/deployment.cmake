# Settings of the deployment. The defaults are for a deployment that runs on this machine.
set(QUILLOMAR_ACCOUNT_ORIGIN http://127.0.0.1:21280 CACHE STRING "URL of the account service and the downloads")
set(QUILLOMAR_PORTAL_ORIGIN ${QUILLOMAR_ACCOUNT_ORIGIN} CACHE STRING "URL of the website for managing accounts")
set(QUILLOMAR_PASSKEY_DOMAIN localhost CACHE STRING "Domain of the passkeys")
set(QUILLOMAR_SUPPORT_ADDRESS support@localhost CACHE STRING "Email address for users who need help")
set(QUILLOMAR_SNAPSHOT_VERIFICATION_KEYS "" CACHE STRING
    "Public keys that sign the accounts' trust snapshots: 64 hexadecimal digits each, separated by commas")

# Otherwise the mistake is only noticed by users: with plain http they can't sign in, and with a slash at the end the app
# doesn't find their login again after a restart.
if(NOT QUILLOMAR_ACCOUNT_ORIGIN MATCHES "^(https://[^/]+|http://(localhost|127[.0-9]+|\\[::1])(:[0-9]+)?)$")
  message(FATAL_ERROR "QUILLOMAR_ACCOUNT_ORIGIN must be https:// and a host name, without a path or a slash at the end: "
                      "${QUILLOMAR_ACCOUNT_ORIGIN}")
endif()

# With a malformed key, users couldn't allow others to control their computer.
string(REPEAT "[0-9a-fA-F]" 64 key)
if(NOT QUILLOMAR_SNAPSHOT_VERIFICATION_KEYS MATCHES "^(${key}(,${key})*)?$")
  message(FATAL_ERROR "QUILLOMAR_SNAPSHOT_VERIFICATION_KEYS must be keys of 64 hexadecimal digits, separated by commas: "
                      "${QUILLOMAR_SNAPSHOT_VERIFICATION_KEYS}")
endif()

# define_deployment(FILE) defines these settings for a source file.
function(define_deployment file)
  foreach(setting ACCOUNT_ORIGIN PORTAL_ORIGIN PASSKEY_DOMAIN SUPPORT_ADDRESS SNAPSHOT_VERIFICATION_KEYS)
    set_property(SOURCE ${file} APPEND PROPERTY COMPILE_DEFINITIONS ${setting}="${QUILLOMAR_${setting}}")
  endforeach()
endfunction()
