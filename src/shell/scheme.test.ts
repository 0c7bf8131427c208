/*
 * Registers the link scheme and then opens a link, to see that a small program gets it whole as
 * its last parameter. On Linux the real openers do this inside a temporary home; for macOS and
 * Windows the commands are only recorded, and the line they would register is run by sh. In each
 * case the program leaves its parameters in a file, which the test waits for.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { registerScheme } from './scheme.ts';

/**
 * The "&", ";" and "$c" would split or change the link if a shell read it unquoted, and "%20" must
 * not be decoded.
 */
const LINK = 'zorvanta://auth?token=a%20b&refresh_token=$c;d';

const isInstalled = (program: string) =>
  process.env.PATH!.split(delimiter).some(folder => existsSync(join(folder, program)));

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'home-'));
  vi.stubEnv('HOME', home);
  // Empty values make registerScheme fall back to the folders under the temporary home.
  for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'XDG_CURRENT_DESKTOP']) vi.stubEnv(name, '');
  // Without a display, links would be opened in a browser for terminals.
  vi.stubEnv('DISPLAY', ':0');
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true });
});

/** Notes how it was started. */
async function writeProgram(path: string): Promise<void> {
  // Written under another name and then renamed, so that a reader never finds half a file.
  await writeFile(
    path,
    `import { renameSync, writeFileSync } from 'node:fs';
     writeFileSync('${home}/part', JSON.stringify(process.argv.slice(1)));
     renameSync('${home}/part', '${home}/received');`,
  );
}

async function readStart(): Promise<string[]> {
  return JSON.parse(await vi.waitFor(() => readFile(join(home, 'received'), 'utf8'), 10_000));
}

// The two ways in which a Linux system opens links. Without a desktop, it understands only simple paths.
it.for([
  { opener: 'xdg-open', script: 'start.mjs' },
  { opener: 'gio', parameters: ['open'], script: `a "b" $c %u 'd' \`e\`.mjs` },
])(
  '$opener starts $script with the whole link',
  { timeout: 20_000 },
  async ({ opener, parameters = [], script }, { skip }) => {
    const missing = [opener, 'xdg-mime'].find(program => !isInstalled(program));
    skip(process.platform !== 'linux' || missing !== undefined, `${missing} is not installed`);
    const path = join(home, script);
    await writeProgram(path);
    // The project's own folder may have no simple path.
    const node = join(home, 'node');
    await symlink(process.execPath, node);
    await registerScheme([node, path]);
    await promisify(execFile)(opener, [...parameters, LINK]);
    expect(await readStart()).toEqual([path, LINK]);
  },
);

// What these systems run for a link, as a line for the shell.
it.skipIf(process.platform === 'win32').each([
  {
    platform: 'darwin',
    script: `a "b" $c 'd'.mjs`,
    // Takes the command out of the AppleScript string and removes that string's escapes, then adds
    // the link in single quotes as "quoted form of" does.
    lineOf: (commands: string[]) => {
      const [, text] = commands.join('\n').match(/do shell script "(.*) " & quoted form of link/)!;
      return `${text.replace(/\\(.)/g, '$1')} '${LINK}'`;
    },
  },
  {
    platform: 'win32',
    script: 'a & b.mjs',
    // The last command ends with the opener and "/f", so the opener is second from the end. Inside
    // its double quotes sh would replace "$c", hence the backslash.
    lineOf: (commands: string[]) => commands.at(-2)!.replace('%1', LINK.replace('$', '\\$')),
  },
])('$platform starts "$script" with the whole link', async ({ platform, script, lineOf }) => {
  const path = join(home, script);
  await writeProgram(path);
  const commands: string[] = [];
  await registerScheme([process.execPath, path], platform, async (program, parameters) => {
    commands.push(program, ...parameters);
    // The real compiler would make this folder, and registerScheme writes its source file into it
    // afterwards.
    if (program === 'osacompile') await mkdir(join(parameters[1], 'Contents/Resources'), { recursive: true });
  });
  await promisify(execFile)('sh', ['-c', lineOf(commands)]);
  expect(await readStart()).toEqual([path, LINK]);
});
