import { toUnicode } from 'punycode.js';

/** The host as people write it: "müller.de", not "xn--mller-kva.de". Empty for what is no address. */
export function shownHost(url: string): string {
  const { host = '' } = URL.parse(url) ?? {};
  return toUnicode(host);
}

/** An address to recognise an application by. A password that stands in it stays unseen. */
export function shownAddress(url: string): string {
  const { pathname = '', search = '', hash = '' } = URL.parse(url) ?? {};
  const path = `${pathname}${search}${hash}`;
  return shownHost(url) + (path === '/' ? '' : path) || url;
}
