import { spawn } from 'node:child_process';

/** Starts a program that lives on when the host ends; resolves as soon as it runs. */
export function startDetached(program: string, parameters: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, parameters, { detached: true, stdio: 'ignore' });
    child.on('error', reject);
    child.on('spawn', () => {
      child.unref();
      resolve();
    });
  });
}
