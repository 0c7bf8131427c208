import { spawn } from 'node:child_process';
import { delimiter } from 'node:path';

const LIMIT_MS = 3000;

/**
 * Takes over the search path of the user's login shell. An application that the desktop has started does not have
 * it, and would miss tools such as adb. A shell that fails changes nothing.
 */
export async function fixShellPath(environment = process.env, limit = LIMIT_MS): Promise<void> {
  if (process.platform === 'win32') return;
  const output = await runLoginShell(environment, limit).catch(() => '');
  // Whatever the user's profile prints comes first.
  const shellPath = output.trim().split('\n').at(-1);
  if (!shellPath) return;
  // What only this process had stays: `npm start` puts the project's own tools there.
  const folders = [...shellPath.split(delimiter), ...(environment.PATH ?? '').split(delimiter)];
  environment.PATH = [...new Set(folders.filter(Boolean))].join(delimiter);
}

function runLoginShell(environment: NodeJS.ProcessEnv, limit: number): Promise<string> {
  return new Promise((resolve, reject) => {
    // Not every shell writes its own $PATH with colons, but all of them hand it on in that form.
    const shell = spawn(environment.SHELL || '/bin/zsh', ['-ilc', 'printenv PATH'], {
      env: environment,
      stdio: ['ignore', 'pipe', 'ignore'],
      // An interactive shell takes over the terminal of its session, and Ctrl+C would no longer reach the host.
      detached: true,
    });
    let output = '';
    shell.stdout.setEncoding('utf8').on('data', piece => (output += piece));
    // With everything that the profile has started.
    const end = () => {
      if (shell.pid) process.kill(-shell.pid, 'SIGKILL');
    };
    const tooLate = setTimeout(() => {
      end();
      reject(new Error('The login shell takes too long'));
    }, limit);
    process.on('exit', end);
    shell.on('error', reject);
    shell.on('exit', () => {
      clearTimeout(tooLate);
      process.off('exit', end);
    });
    shell.on('close', () => resolve(output));
  });
}
