import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { registerScheme } from './scheme.ts';

const LINK = 'zorvanta://auth?token=a%20b&refresh_token=$c;d';

const isInstalled = (program: string) =>
  process.env.PATH!.split(delimiter).some(folder => existsSync(join(folder, program)));

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'home-'));
  vi.stubEnv('HOME', home);
  for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'XDG_CURRENT_DESKTOP']) vi.stubEnv(name, '');
  // Without a display, links would be opened in a browser for terminals.
  vi.stubEnv('DISPLAY', ':0');
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true });
});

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
    await writeFile(
      path,
      `import { renameSync, writeFileSync } from 'node:fs';
     writeFileSync('${home}/part', JSON.stringify(process.argv.slice(1)));
     renameSync('${home}/part', '${home}/received');`,
    );
    await registerScheme([process.execPath, path]);
    await promisify(execFile)(opener, [...parameters, LINK]);
    const received = await vi.waitFor(() => readFile(join(home, 'received'), 'utf8'), 10_000);
    expect(JSON.parse(received)).toEqual([path, LINK]);
  },
);
