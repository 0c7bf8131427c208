// `node bench/knownDefects/start.ts NAME [PORT]`: installs an app with known defects outside of the project, serves it
// with fresh data, and prints the task for the agents. Runs until it is stopped.
import { execSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { CONTENT_TYPES, findPageFile } from '../../src/shell/pages.ts';
import { APPS } from './apps.ts';
import { writeSampleFiles } from './sampleFiles.ts';

const [name = '', port = '4100'] = process.argv.slice(2);
if (!Object.hasOwn(APPS, name)) {
  console.error(`Which app? There are: ${Object.keys(APPS).join(', ')}.`);
  process.exit(1);
}
const { packages, task } = APPS[name];
const folder = join(tmpdir(), 'zorvanta-known-defects', name);
const address = `http://127.0.0.1:${port}/`;

install();
await (name === 'files' ? startFileManager() : servePage());
console.log(`${address}\n${task} ${address}`);

function install(): void {
  mkdirSync(folder, { recursive: true });
  // Without one, npm would look for a project in the folders above.
  writeFileSync(join(folder, 'package.json'), '{ "private": true }');
  const options = '--save-exact --ignore-scripts --no-audit --no-fund --loglevel=error';
  execSync(`npm install ${options} ${packages.join(' ')}`, { cwd: folder, stdio: 'inherit' });
}

/** Our own page at "/", and below it what the packages bring. */
async function servePage(): Promise<void> {
  const page = join(import.meta.dirname, 'pages', `${name}.html`);
  const server = createServer(async ({ url = '/' }, response) => {
    const { pathname } = new URL(url, address);
    const file = pathname === '/' ? page : await findPageFile(join(folder, 'node_modules'), pathname);
    if (!file) {
      // Browsers ask for an icon by themselves, and a failed request might be taken for a defect.
      response.writeHead(pathname === '/favicon.ico' ? 204 : 404).end();
      return;
    }
    const type = CONTENT_TYPES[extname(file)] ?? 'application/octet-stream';
    const body = await readFile(file);
    response.writeHead(200, { 'content-type': type, 'cache-control': 'no-store' });
    response.end(extname(file) === '.html' ? withoutForeignScripts(body.toString()) : body);
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(Number(port), '127.0.0.1', resolve);
  });
}

/** The drawing editor asks another site for a library that it also has itself, and would wait for it without a network. */
function withoutForeignScripts(html: string): string {
  return html.replaceAll(/<script src="https:[^>]*><\/script>/g, '');
}

/** It runs in this process, so that it ends with it. */
async function startFileManager(): Promise<void> {
  const data = join(folder, 'data');
  const home = join(folder, 'home');
  for (const old of [data, home]) rmSync(old, { recursive: true, force: true });
  writeSampleFiles(data);
  // It keeps its settings there.
  mkdirSync(home);
  process.env.HOME = home;
  const program = join(folder, 'node_modules/cloudcmd/bin/cloudcmd.js');
  const options = '--no-auth --no-online --no-open --no-console --no-minify'.split(' ');
  process.argv.splice(1, Infinity, program, '--port', port, '--root', data, ...options);
  await import(pathToFileURL(program).href);
  while (!(await fetch(address).catch(() => undefined))) await new Promise(done => setTimeout(done, 100));
}
