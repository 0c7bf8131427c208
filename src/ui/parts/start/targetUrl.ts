import { signInOf } from '@zorvanta/engine-core';
import type { SiteSignIn } from '@zorvanta/shared/records';
import { classifyTargetHost, type TargetHostClass } from './targetHost.ts';

/** Where a project's agents begin. */
export interface Target {
  /** Without the sign-in, since it is shown, stored and told to models. */
  url: string;
  signIn?: SiteSignIn;
}

/** An address that an agent can go to, or why there is none in the text, in words for the user. */
export type TargetUrl = (Target & TargetHostClass) | { refusal: string };

/** Reads an address as people type it, and catches a misspelt one before anything is made for it. */
export function parseTargetUrl(text: string): TargetUrl {
  const target = readTargetUrl(text);
  return 'kind' in target && target.kind === 'invalid'
    ? { refusal: 'That address doesn’t look right — check the spelling, above all the end.' }
    : target;
}

/** The same for somebody who sets up a project in detail, and may name a host that only the own network knows. */
export function readTargetUrl(text: string): TargetUrl {
  // People copy addresses out of documents, quotes and all.
  const typed = text.trim().replace(/^["'“”‘’]+|["'“”‘’]+$/g, '');
  if (!typed) return { refusal: 'Type the address of the app you want to test.' };
  if (/\s/.test(typed)) return { refusal: 'An address has no spaces in it.' };

  const hasScheme = /^https?:\/\//i.test(typed);
  const parsed = URL.parse(hasScheme ? typed : `https://${typed}`);
  if (!parsed || (!hasScheme && typed.includes('://')))
    return { refusal: 'That is not a web address. It should look like example.com.' };
  if (!hasScheme && parsed.username && !parsed.password) {
    return { refusal: 'That is an e-mail address. Type the address of the app, such as example.com.' };
  }
  const host = classifyTargetHost(parsed);
  const address = typed.replace(/^(https?:\/\/)?[^/?#\\]*@/i, '$1');
  // Servers on one's own machine and network rarely have a certificate.
  const scheme = host.kind === 'public' ? 'https' : 'http';
  const url = hasScheme ? address : `${scheme}://${address}`;
  return { ...host, url, signIn: signInOf(parsed, url) };
}
