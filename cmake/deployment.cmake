# Without a deployment of its own, a build belongs to the one that this machine can run for itself.
set(QUILLOMAR_ACCOUNT_ORIGIN http://127.0.0.1:21280 CACHE STRING "Where the account service and the downloads are")
set(QUILLOMAR_PORTAL_ORIGIN ${QUILLOMAR_ACCOUNT_ORIGIN} CACHE STRING "Where people look after their account in a browser")
set(QUILLOMAR_PASSKEY_DOMAIN localhost CACHE STRING "What passkeys belong to")
set(QUILLOMAR_SUPPORT_ADDRESS support@localhost CACHE STRING "Whom people write to")
set(QUILLOMAR_SNAPSHOT_VERIFICATION_KEYS "" CACHE STRING
    "The public keys that sign the accounts' trust snapshots: 64 hexadecimal digits each, with commas between")

# name_deployment(FILE): defines the settings for FILE.
function(name_deployment file)
  foreach(setting ACCOUNT_ORIGIN PORTAL_ORIGIN PASSKEY_DOMAIN SUPPORT_ADDRESS SNAPSHOT_VERIFICATION_KEYS)
    set_property(SOURCE ${file} APPEND PROPERTY COMPILE_DEFINITIONS ${setting}="${QUILLOMAR_${setting}}")
  endforeach()
endfunction()
