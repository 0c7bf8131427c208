/** The user's session, language, display, network and folders. Chromium and its libraries know no others. */
const WANTED = [
  /^(PATH|HOME|USER|LOGNAME|SHELL|TZ|TMPDIR|TEMP|TMP)$/,
  /^(LANG|LANGUAGE|LC_\w+)$/,
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XCURSOR_\w+|XMODIFIERS|XDG_\w+|DBUS_\w+|DESKTOP_SESSION)$/,
  /^(CHROME|CHROMIUM|GTK|GDK|QT|KDE|GNOME|IBUS|FONTCONFIG|PULSE|PIPEWIRE|LIBGL|LIBVA|MESA|VK|LD)_\w+$/,
  /^(https?|all|no|ftp)_proxy$/i,
  /^SSL_CERT_(FILE|DIR)$/,
  // Windows and macOS.
  /^(SYSTEMROOT|SYSTEMDRIVE|WINDIR|COMSPEC|PATHEXT|OS|APPDATA|LOCALAPPDATA|PROGRAMDATA|ALLUSERSPROFILE|PUBLIC)$/i,
  /^(USERPROFILE|USERNAME|USERDOMAIN\w*|HOMEDRIVE|HOMEPATH|(COMMON)?PROGRAM(FILES|W6432)(\(X86\))?)$/i,
  /^(NUMBER_OF_PROCESSORS|PROCESSOR_\w+|SESSIONNAME|COMPUTERNAME|__CF\w*)$/i,
];

/** What a browser gets of the host's environment: pages run in it, and the keys of other services are none of theirs. */
export function browserEnvironment(environment = process.env): Record<string, string> {
  const wanted = Object.entries(environment).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined && WANTED.some(pattern => pattern.test(entry[0])),
  );
  return Object.fromEntries(wanted);
}
