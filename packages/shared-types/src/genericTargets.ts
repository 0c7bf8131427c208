/** Sites that a user names in passing and almost never wants tested. Subdomains count as well. */
export const GENERIC_SITE_DENYLIST: readonly string[] = [
  'google.com',
  'youtube.com',
  'claude.ai',
  'chatgpt.com',
  'openai.com',
  'gemini.google.com',
  'bing.com',
  'duckduckgo.com',
  'wikipedia.org',
  'facebook.com',
  'instagram.com',
  'tiktok.com',
  'x.com',
  'twitter.com',
  'reddit.com',
  'github.com',
  'amazon.com',
  'netflix.com',
  'linkedin.com',
  'apple.com',
  'microsoft.com',
  'yahoo.com',
  'whatsapp.com',
];

/** The host is null when there is no readable address. */
export function isGenericTargetHost(url: string | null | undefined): {
  matched: boolean;
  host: string | null;
} {
  const address = url && !/^http/i.test(url) ? `https://${url}` : url;
  if (!address || !URL.canParse(address)) return { matched: false, host: null };
  const host = new URL(address).hostname.toLowerCase().replace(/^www\./, '');
  const matched = GENERIC_SITE_DENYLIST.some(site => host === site || host.endsWith(`.${site}`));
  return { matched, host };
}
