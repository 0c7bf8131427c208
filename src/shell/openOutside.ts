import { startDetached } from './startDetached.ts';

const OPENERS: Record<string, [program: string, ...parameters: string[]]> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Hands a web address to the user's default browser; the caller makes sure that it is one. */
export async function openOutside(url: string, platform: string = process.platform): Promise<void> {
  const [program, ...parameters] = OPENERS[platform] ?? ['xdg-open'];
  // A quote would end the parameter in which Windows hands the address to the browser.
  const { href } = new URL(url);
  try {
    await startDetached(program, [...parameters, href]);
  } catch {
    throw new Error(`No program on this machine opens web addresses (${program}).`);
  }
}
