import { classifyTargetHost, type TargetHostClass } from './targetHost.ts';

/** An address that an agent can go to, or why there is none in the text, in words for the user. */
export type TargetUrl = ({ url: string } & TargetHostClass) | { refusal: string };

/** Reads an address as people type it. */
export function parseTargetUrl(text: string): TargetUrl {
  const typed = text.trim();
  if (!typed) return { refusal: 'Type the address of the app you want to test.' };
  if (/\s/.test(typed)) return { refusal: 'An address has no spaces in it.' };

  const hasScheme = /^https?:\/\//i.test(typed);
  const url = URL.parse(hasScheme ? typed : `https://${typed}`);
  if (!url) return { refusal: 'That is not a web address. It should look like example.com.' };
  const host = classifyTargetHost(url);
  if (host.kind === 'invalid') {
    return { refusal: 'That hostname doesn’t look right — check the spelling and TLD.' };
  }
  if (hasScheme) return { ...host, url: typed };
  // Servers on one's own machine and network rarely have a certificate.
  return { ...host, url: `${host.kind === 'localOrPrivate' ? 'http' : 'https'}://${typed}` };
}
