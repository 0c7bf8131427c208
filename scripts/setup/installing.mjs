// What all installing has in common: how programs are run, what is noted, and what may be wrong with the network.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const projectFolder = fileURLToPath(new URL('../..', import.meta.url));
export const packagesFolder = join(projectFolder, 'node_modules');

const lockFile = readFileSync(join(projectFolder, 'package-lock.json'), 'utf8');

/** All that may be installed on any system, by folder; '' is the project itself. */
export const lockedPackages = JSON.parse(lockFile).packages;

/** Says for which lock file and system something was installed. */
const wanted = createHash('sha256')
  .update(lockFile)
  .update(process.platform + process.arch)
  .digest('hex');
const noteOf = name => join(packagesFolder, `.${name}-for`);

export const isNoted = name => existsSync(noteOf(name)) && readFileSync(noteOf(name), 'utf8') === wanted;
export const note = name => writeFileSync(noteOf(name), wanted);

/** Whether the program could be started and ended well. */
export function run(program, options, { env, ...settings } = {}) {
  return new Promise(resolve => {
    const child = spawn(program, options, {
      cwd: projectFolder,
      stdio: 'inherit',
      // Where a company's network reads along, only the system knows its certificate.
      env: { NODE_USE_SYSTEM_CA: '1', ...process.env, ...env },
      ...settings,
    });
    child.on('error', () => resolve(false));
    child.on('exit', code => resolve(code === 0));
  });
}

/** What npm and the browser driver read, the first one first. */
const PROXY_SETTINGS = [
  'npm_config_https_proxy',
  'npm_config_proxy',
  'HTTPS_PROXY',
  'https_proxy',
  'HTTP_PROXY',
  'http_proxy',
];

/** What to check after a download has failed. */
export function networkAdvice(environment = process.env) {
  const setting = PROXY_SETTINGS.find(name => environment[name]);
  const certificates =
    'If the messages above speak of a certificate, install the newest Node.js: it trusts those that your system trusts.';
  if (!setting) {
    return `Check that you are online. Behind a company's proxy, set HTTPS_PROXY to its address first: the system's own setting is not read.\n${certificates}`;
  }
  const proxy = environment[setting].replace(/\/\/.*@/, '//');
  const source = setting.startsWith('npm_') ? "npm's own settings name" : `${setting} names`;
  return `This went through the proxy that ${source}: ${proxy}\nCheck that it is reached there, and whether it wants a name and a password (http://NAME:PASSWORD@HOST:PORT).\n${certificates}`;
}
