// Makes the system start the application for links such as "zorvanta://auth?…". An application that runs already gets
// them as the command line of a later start.
import { execFile } from 'node:child_process';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { APPLICATION_NAME } from '@zorvanta/shared/settings';

export const LINK_SCHEME = 'zorvanta';

type Run = (program: string, parameters: string[]) => Promise<unknown>;

/** The command is a program with its parameters; the link becomes the last of them. */
export async function registerScheme(
  command: readonly string[],
  platform: string = process.platform,
  run: Run = promisify(execFile),
): Promise<void> {
  if (platform === 'darwin') await registerOnMac(command, run);
  else if (platform === 'win32') await registerOnWindows(command, run);
  else await registerOnLinux(command, run);
}

async function registerOnLinux(command: readonly string[], run: Run): Promise<void> {
  const dataFolder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const applications = join(dataFolder, 'applications');
  const entry = `${LINK_SCHEME}-links.desktop`;
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${APPLICATION_NAME}`,
    `Exec=${command.map(quoteForDesktopEntry).join(' ')} %u`,
    `MimeType=x-scheme-handler/${LINK_SCHEME};`,
    'NoDisplay=true',
    '',
  ];
  await mkdir(applications, { recursive: true });
  await writeFile(join(applications, entry), lines.join('\n'));
  await run('xdg-mime', ['default', entry, `x-scheme-handler/${LINK_SCHEME}`]);
}

function quoteForDesktopEntry(part: string): string {
  const literal = part.replaceAll('%', '%%');
  // Where no desktop runs, links are opened by a script that knows no quotes.
  if (/^[\w%+,./:=@-]+$/.test(literal)) return literal;
  const quoted = literal.replace(/["`$\\]/g, '\\$&');
  // A backslash is special in every value of the file, inside quotes too.
  return `"${quoted.replaceAll('\\', '\\\\')}"`;
}

/** Only an application bundle can receive links there, so a tiny one passes them on. */
async function registerOnMac(command: readonly string[], run: Run): Promise<void> {
  const bundle = join(homedir(), 'Applications', `${APPLICATION_NAME} Links.app`);
  const properties = join(bundle, 'Contents', 'Info.plist');
  const source = join(bundle, 'Contents', 'Resources', 'links.applescript');
  const shellCommand = command.map(part => `'${part.replaceAll("'", "'\\''")}'`).join(' ');
  const script = [
    'on open location link',
    `do shell script "${shellCommand.replace(/["\\]/g, '\\$&')} " & quoted form of link & " > /dev/null 2>&1 &"`,
    'end open location',
  ].join('\n');
  if ((await readFile(source, 'utf8').catch(() => '')) === script) return;

  await mkdir(join(homedir(), 'Applications'), { recursive: true });
  await run('osacompile', ['-o', bundle, '-e', script]);
  const types = [{ CFBundleURLName: APPLICATION_NAME, CFBundleURLSchemes: [LINK_SCHEME] }];
  await run('plutil', ['-replace', 'CFBundleURLTypes', '-json', JSON.stringify(types), properties]);
  // Without an icon in the dock.
  await run('plutil', ['-replace', 'LSUIElement', '-bool', 'true', properties]);
  await writeFile(source, script);
  // The changes have broken the seal that the compiler set.
  await run('codesign', ['--force', '--sign', '-', bundle]);
  await run(
    '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister',
    ['-f', bundle],
  );
}

async function registerOnWindows(command: readonly string[], run: Run): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${LINK_SCHEME}`;
  const opener = [...command, '%1'].map(part => `"${part}"`).join(' ');
  await run('reg', ['add', key, '/ve', '/d', `URL:${APPLICATION_NAME}`, '/f']);
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', opener, '/f']);
}
