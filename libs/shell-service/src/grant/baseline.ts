// What no contained program ever sees, and which folders are the system's own.

import { posix, win32 } from 'node:path';

type Environment = Readonly<Record<string, string | undefined>>;

/** Keys, passwords and sessions of the person, from their home folder. */
const deniedHomeEntries = [
  '.ssh',
  '.gnupg',
  '.aws',
  '.azure',
  '.config/gcloud',
  '.config/gh',
  '.config/hub',
  '.docker',
  '.kube',
  '.netrc',
  '.npmrc',
  '.pypirc',
  '.git-credentials',
  '.config/git/credentials',
  '.cargo/credentials',
  '.cargo/credentials.toml',
  '.password-store',
  '.mozilla',
  '.config/google-chrome',
  '.config/chromium',
  '.bash_history',
  '.zsh_history',
  '.zshenv',
  '.zprofile',
  '.zshrc',
  '.zlogin',
];

/** The person's start-up files of Zsh. A terminal reads them; nothing may write them. */
export const zshStartupFiles = ['.zshenv', '.zprofile', '.zshrc', '.zlogin'] as const;

/**
 * Lists absolute paths whether or not they exist. The platform is an argument, so the result
 * doesn't depend on the system that runs this code. The set removes repeats, for instance when the
 * runtime folder is one of the fixed paths.
 */
export function shellBaselineDenied(
  platform: NodeJS.Platform,
  home: string,
  environment: Environment,
): string[] {
  // The plain join of node:path would follow the running system instead of the platform asked for.
  const { join } = platform === 'win32' ? win32 : posix;
  // Entries are written with slashes and split here, so on Windows ".config/gh" ends as
  // ".config\gh" below the home folder.
  const atHome = deniedHomeEntries.map((entry) => join(home, ...entry.split('/')));
  return [...new Set([...atHome, ...platformDenied(platform, home, environment)])];
}

function platformDenied(
  platform: NodeJS.Platform,
  home: string,
  environment: Environment,
): string[] {
  if (platform === 'linux') {
    // The session's runtime folder can lie outside /run, so it is added by name. Unset or empty,
    // it is left out, since an empty path would name no folder.
    const { XDG_RUNTIME_DIR: runtime } = environment;
    return [
      '/run',
      '/var/run',
      '/run/user',
      '/run/dbus',
      '/run/systemd',
      '/run/snapd.socket',
      '/run/docker.sock',
      '/var/run/docker.sock',
      '/var/lib/docker',
      '/run/containerd',
      ...(runtime ? [runtime] : []),
      posix.join(home, '.local/share/keyrings'),
    ];
  }
  if (platform === 'darwin') {
    // On macOS /var is a link to /private/var, so the runtime folder is listed under both
    // spellings.
    return [
      '/var/run',
      '/private/var/run',
      '/private/var/tmp',
      '/Library/Keychains',
      ...['Keychains', 'Application Support/com.apple.TCC', 'Cookies'].map((name) =>
        posix.join(home, 'Library', name),
      ),
    ];
  }
  // Platforms other than these three add nothing, and only the entries of the home folder remain
  // denied there.
  if (platform !== 'win32') return [];
  // Both data folders can be moved away from the home folder, so they are looked up instead of
  // being joined to it.
  const { roaming, local } = windowsDataFolders(home, environment);
  return [
    win32.join(home, 'Documents', 'PowerShell'),
    win32.join(home, 'Documents', 'WindowsPowerShell'),
    ...['Credentials', 'Protect', 'Crypto', 'SystemCertificates', 'Windows\\PowerShell'].map(
      (name) => win32.join(roaming, 'Microsoft', name),
    ),
    ...['Credentials', 'Vault', 'PowerShell', 'WindowsApps'].map((name) =>
      win32.join(local, 'Microsoft', name),
    ),
  ];
}

/** Folders that hold much more than one program needs, so that nobody is asked for a whole one. */
export function systemRoots(
  platform: NodeJS.Platform,
  home: string,
  environment: Environment,
): string[] {
  // Every platform but Windows comes through here, and those that aren't macOS get the Linux
  // folders.
  if (platform !== 'win32') {
    const shared = '/ /bin /sbin /usr /etc /var /opt /lib /dev /proc /sys /tmp';
    const own =
      platform === 'darwin'
        ? '/System /Library /Applications /Users /Volumes /private /private/var /private/etc'
        : '/home /root /srv /mnt /media /run /boot /lib64';
    // The lists are split at spaces, so a folder with a space in its name can't be added to them.
    return `${shared} ${own}`.split(' ');
  }
  // The drive is that of the home folder: "D:\Users\a" gives "D:\". A home path without a root
  // falls back to "C:\".
  const drive = win32.parse(home).root || 'C:\\';
  const { roaming, local } = windowsDataFolders(home, environment);
  // The environment's own paths come first, as Windows may be installed on another drive than the
  // home folder. The fallbacks assume the home folder's drive.
  return [
    drive,
    environment['SystemRoot'] ?? win32.join(drive, 'Windows'),
    environment['ProgramFiles'] ?? win32.join(drive, 'Program Files'),
    environment['ProgramFiles(x86)'] ?? win32.join(drive, 'Program Files (x86)'),
    environment['ProgramData'] ?? win32.join(drive, 'ProgramData'),
    win32.join(drive, 'Users'),
    roaming,
    local,
    win32.join(home, 'AppData'),
  ];
}

/**
 * Denied paths and system roots both take the folders from here, so they agree on where these lie.
 * The usual place below the home folder is used only when a variable is not set at all; an empty
 * one is kept.
 */
function windowsDataFolders(home: string, environment: Environment) {
  return {
    roaming: environment['APPDATA'] ?? win32.join(home, 'AppData', 'Roaming'),
    local: environment['LOCALAPPDATA'] ?? win32.join(home, 'AppData', 'Local'),
  };
}
