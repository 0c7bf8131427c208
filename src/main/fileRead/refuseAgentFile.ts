// Which files of the user's machine agents may have. A page under test can talk an agent into reading a file, uploading
// it or opening it in the browser, so this holds for all three.
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, posix, resolve, sep, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRemoteCopy } from '../attachmentStorage/remoteCopies.ts';
import { followLinks, isStoredFile } from '../storedFiles.ts';

export interface AgentFileAccess {
  /** The application's own data, with keys and sign-ins in it: closed. */
  userData: string;
  /** Stores whose files are meant for agents, whatever their names and also inside the user data. */
  openStores: string[];
}

/** Files, and folders with all that is in them. */
const BLOCKED_IN_HOME = [
  '.netrc',
  '.npmrc',
  '.bash_history',
  '.zsh_history',
  '.ssh',
  '.gnupg',
  '.aws',
  '.azure',
  '.gcloud',
  '.config/gcloud',
  '.kube',
  '.docker',
  '.git-credentials',
  '.pgpass',
  '.config/gh',
  // Browsers keep sign-ins in files of many names.
  '.config/google-chrome',
  '.config/chromium',
  '.config/microsoft-edge',
  '.config/BraveSoftware',
  '.mozilla',
  'snap/chromium',
  'snap/firefox',
  'Library/Application Support/BraveSoftware',
  'Library/Application Support/Microsoft Edge',
  'Library/Safari',
  'Library/Cookies',
  'AppData/Local/BraveSoftware',
  'Library/Application Support/Google/Chrome',
  'Library/Application Support/Firefox',
  'AppData/Local/Google/Chrome/User Data',
  'AppData/Local/Microsoft/Edge/User Data',
  'AppData/Roaming/Mozilla',
  // Where Windows has the same.
  'AppData/Roaming/gcloud',
  'AppData/Roaming/gnupg',
  'AppData/Roaming/Microsoft/Windows/PowerShell/PSReadLine',
  // Where the systems themselves keep passwords.
  'Library/Keychains',
  '.local/share/keyrings',
  'AppData/Roaming/Microsoft/Credentials',
  'AppData/Local/Microsoft/Credentials',
  'AppData/Roaming/Microsoft/Protect',
  'AppData/Local/Microsoft/Vault',
];

/** Processes show their environment, with keys in it, below "/proc". */
const BLOCKED_PLACES = ['/etc/shadow', '/etc/passwd', '/proc'];

const BLOCKED_BASENAMES = ['id_rsa', 'id_ed25519', 'id_ecdsa', 'id_dsa'];

const BLOCKED_EXTENSIONS = [
  ...['.pem', '.key', '.ppk', '.p12', '.pfx', '.jks', '.keystore'],
  ...['.keychain', '.keychain-db', '.kdbx', '.sqlite', '.db'],
];

/** Whatever its name, and whoever has named it. Plans that were made on another machine bring files as well. */
export const isMeantForAgents = (
  path: string,
  { openStores }: Pick<AgentFileAccess, 'openStores'>,
): boolean => openStores.some(store => isStoredFile(resolve(store), path)) || isRemoteCopy(path);

/** Why agents must not have this file, in words for the model, or nothing. A missing file is not refused. */
export function refuseAgentFile(path: string, access: AgentFileAccess): string | undefined {
  const file = resolve(path);
  const { userData } = access;
  if (!isMeantForAgents(file, access)) {
    if (isSensitivePath(file, userData)) return `Access denied: sensitive file blocked (${file})`;
    if (isSensitivePath(followLinks(file), userData)) {
      return 'Access denied: sensitive file blocked (symlink target)';
    }
  }
  // A folder could hold any of the above.
  return statSync(file, { throwIfNoEntry: false })?.isFile() === false ? `Not a file: ${file}` : undefined;
}

/** The same for what a browser is to open; an address that is no file's is not refused here. */
export function refuseAgentAddress(address: string, access: AgentFileAccess): string | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== 'file:') return undefined;
  try {
    return refuseAgentFile(fileURLToPath(url), access);
  } catch {
    // It lies on another machine, or no file can have this name.
    return `Access denied: no file of this machine (${address})`;
  }
}

/** Letter case never counts: disks that ignore it exist on every system. */
export function isSensitivePath(
  absolutePath: string,
  userData: string,
  platform: string = process.platform,
): boolean {
  const path = absolutePath.toLowerCase();
  const { basename, extname } = platform === 'win32' ? win32 : posix;
  // Windows reads "key.pem::$DATA" as "key.pem".
  const [name] = basename(path).split(':');
  return (
    isNetworkPath(path) ||
    (platform === 'win32' && hasLostEnding(path)) ||
    BLOCKED_BASENAMES.includes(name) ||
    BLOCKED_EXTENSIONS.includes(extname(name)) ||
    isDotenvFile(name) ||
    blockedPlaces(userData).some(place => isInside(place.toLowerCase(), path))
  );
}

/** Merely looking at such a path sends the user's Windows sign-in to the machine that it names. */
function isNetworkPath(path: string): boolean {
  return path.startsWith('\\\\');
}

/** Windows leaves out dots and spaces at the end of a name: "key.pem." is "key.pem" there. */
function hasLostEnding(path: string): boolean {
  return /[. ](?:[\\/:]|$)/.test(path);
}

function isDotenvFile(name: string): boolean {
  return name === '.env' || name.startsWith('.env.');
}

/** Each as it is written and where it really is, because the home folder can be a link itself. */
function blockedPlaces(userData: string): string[] {
  const inHome = BLOCKED_IN_HOME.map(name => join(homedir(), name));
  const places = [...inHome, ...BLOCKED_PLACES, resolve(userData)];
  return [...places, ...places.map(followLinks)];
}

function isInside(place: string, path: string): boolean {
  return path === place || path.startsWith(place + sep);
}
