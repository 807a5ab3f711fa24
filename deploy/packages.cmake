# The Debian packages quillomar and quillomar-relay. The version contains the time of the build, because apt only
# installs a package whose version has changed. A commit can be built several times, with different settings. The end
# of the version, such as ~debian13, is the release on which the package was built, because it only runs there.
string(TIMESTAMP build_time "%Y%m%d.%H%M%S" UTC)
cmake_host_system_information(RESULT release QUERY DISTRIB_ID DISTRIB_VERSION_ID)
string(JOIN "" release ${release})
set(CPACK_PACKAGE_VERSION "${PROJECT_VERSION}+${build_time}~${release}")

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_DIRECTORY ${PROJECT_BINARY_DIR}/packages)
set(CPACK_PACKAGE_CONTACT "Quillomar <${QUILLOMAR_SUPPORT_ADDRESS}>")
set(CPACK_SET_DESTDIR ON)  # installed files contain paths of other installed files
set(CPACK_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_DEB_COMPONENT_INSTALL ON)
set(CPACK_COMPONENTS_ALL app relay)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION net)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_CONTROL_STRICT_PERMISSION ON)

# The programs load libavcodec at runtime, so it isn't detected as a dependency.
string(REGEX MATCH "^[0-9]+" avcodec ${AVCODEC_libavcodec_VERSION})
set(CPACK_DEBIAN_APP_PACKAGE_NAME quillomar)
set(CPACK_DEBIAN_APP_DESCRIPTION "remote desktop
Shows and controls the desktop of another computer, with its sound, its
clipboard and its files, and lets others control this one if you want.")
set(CPACK_DEBIAN_APP_PACKAGE_RECOMMENDS
    "fonts-inter, fonts-jetbrains-mono, fonts-noto-cjk, libavcodec${avcodec}, qt6-translations-l10n, xdg-utils")
# Debian 13 has renamed this library. Otherwise, an upgrade of Debian 12 removes the package on computers on which no
# other program needs the library.
set(CPACK_DEBIAN_APP_PACKAGE_DEPENDS "libpipewire-0.3-0t64 | libpipewire-0.3-0")
set(CPACK_DEBIAN_APP_PACKAGE_CONTROL_EXTRA ${PROJECT_SOURCE_DIR}/deploy/app/debian/prerm)

set(relay ${PROJECT_SOURCE_DIR}/deploy/relay/debian)
set(CPACK_DEBIAN_RELAY_PACKAGE_NAME quillomar-relay)
set(CPACK_DEBIAN_RELAY_DESCRIPTION "relay for Quillomar's remote desktops
Helps controllers to find the computers of their account, and forwards the
sessions if a direct connection isn't possible.")
set(CPACK_DEBIAN_RELAY_PACKAGE_DEPENDS systemd)
set(CPACK_DEBIAN_RELAY_PACKAGE_CONTROL_EXTRA ${relay}/postinst ${relay}/prerm ${relay}/postrm)
include(CPack)
