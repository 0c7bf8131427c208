// Web addresses as people compare them.

/** Nothing for any address but a web address. A fragment counts only where it is the app's way of naming a page. */
function parseHttpUrl(value: string | undefined, baseUrl?: string): URL | undefined {
  const text = value?.trim();
  const url = text ? URL.parse(text, baseUrl) : null;
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  if (!/^#!?\//.test(url.hash)) url.hash = '';
  return url;
}

/** Equal for addresses that differ in nothing but a slash at the end. */
export const comparableUrl = (value: string | undefined, baseUrl?: string): string | undefined =>
  parseHttpUrl(value, baseUrl)?.href.replace(/\/$/, '');

/** A path belongs to the other address. */
export function sameHttpOrigin(left: string | undefined, right: string | undefined): boolean {
  const url = parseHttpUrl(right);
  return url !== undefined && parseHttpUrl(left, url.href)?.origin === url.origin;
}

/** It leads to a certain place in the app. */
export function hasNonRootHttpPath(value: string | undefined): boolean {
  const url = parseHttpUrl(value);
  return url !== undefined && `${url.pathname}${url.search}${url.hash}` !== '/';
}
