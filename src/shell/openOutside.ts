import { spawn } from 'node:child_process';

const OPENERS: Record<string, [program: string, ...parameters: string[]]> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Hands a web address to the user's default browser; the caller makes sure that it is one. */
export function openOutside(url: string): Promise<void> {
  const [program, ...parameters] = OPENERS[process.platform] ?? ['xdg-open'];
  return new Promise((resolve, reject) => {
    const opener = spawn(program, [...parameters, url], { detached: true, stdio: 'ignore' });
    opener.on('error', () =>
      reject(new Error(`No program on this machine opens web addresses (${program}).`)),
    );
    opener.on('spawn', () => {
      opener.unref();
      resolve();
    });
  });
}
