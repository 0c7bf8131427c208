// Bot protections put a waiting page before a site. What they add to ordinary pages, such as a script that takes
// fingerprints or a widget in a form, must not be taken for one.
import { textOf } from '../elements/names.ts';

/** Elements that only stand in the waiting pages themselves. */
const MARKS = {
  Cloudflare: 'script[src*="/cdn-cgi/challenge-platform/"][src*="/orchestrate/"]:not([src*="/chl_api/"])',
  DataDome: 'iframe[src*="captcha-delivery.com/"]',
  HUMAN: '#px-captcha',
  Imperva: 'iframe[src*="/_Incapsula_Resource"]',
  Anubis: 'script#anubis_challenge',
};
const TITLES: Record<string, string> = {
  'just a moment...': 'Cloudflare',
  'attention required! | cloudflare': 'Cloudflare',
  'ddos-guard': 'DDoS-Guard',
  'vercel security checkpoint': 'Vercel',
};
/** Applications use such titles as well, while they load. */
const CHECKS_VISITOR =
  /\bhuman\b|\brobot\b|checking your browser|verifying your browser|security check|security of your connection/i;

/** The waiting pages say little; an article about them says much. */
const LONGEST_TEXT = 1000;

export interface Challenge {
  protection: string;
  /** What gave it away. */
  sign: string;
}

export function findChallenge(): Challenge | undefined {
  const mark = Object.entries(MARKS).find(([, selector]) => document.querySelector(selector));
  const title = document.title.trim();
  const protection = mark?.[0] ?? TITLES[title.toLowerCase().replace('…', '...')];
  if (!protection || !document.body) return undefined;
  const text = textOf(document.body, { length: LONGEST_TEXT + 1 });
  if (text.length > LONGEST_TEXT) return undefined;
  if (mark) return { protection, sign: mark[1] };
  return CHECKS_VISITOR.test(text) ? { protection, sign: title } : undefined;
}
