import { startDetached } from './startDetached.ts';

const OPENERS: Record<string, [program: string, ...parameters: string[]]> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Hands a web address to the user's default browser; the caller makes sure that it is one. */
export async function openOutside(url: string): Promise<void> {
  const [program, ...parameters] = OPENERS[process.platform] ?? ['xdg-open'];
  try {
    await startDetached(program, [...parameters, url]);
  } catch {
    throw new Error(`No program on this machine opens web addresses (${program}).`);
  }
}
