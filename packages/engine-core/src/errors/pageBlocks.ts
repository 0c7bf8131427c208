// Pages that let no test in, as the user, the lead agent and the diagnostics each learn of them.
import type { ExplorerBlockKind } from '../contracts/explorer.ts';
import type { AccessBlockedSinkEvent } from '../contracts/sink.ts';
import {
  CaptchaBlockError,
  CloudflareBlockError,
  CredentialRejectedError,
  ThirdPartyIdpLoginError,
} from './blockErrors.ts';

/**
 * The kind is coarser than the reason in the details: rejected credentials and an outside sign-in
 * are both 'credentials', and only details.reason tells them apart.
 */
export interface PageBlock {
  blockKind: ExplorerBlockKind;
  /** For the user. */
  attempted: string;
  obstacle: string;
  /**
   * One log line with its own bracketed tag per case; evidence is written as JSON so that its
   * structure survives inside the text.
   */
  diagnostics: string;
  details: AccessBlockedSinkEvent['args'];
}

/** Nothing for an error of another kind. */
export function describePageBlock(error: unknown): PageBlock | undefined {
  // Each case goes by class, not by name or text, so an error that lost its class on the way
  // between processes yields undefined here.
  if (error instanceof CloudflareBlockError) {
    const { host, signals } = error;
    return {
      blockKind: 'cloudflare',
      attempted: `Load ${host}`,
      obstacle: 'Cloudflare anti-bot challenge',
      diagnostics: `[cloudflare-block] host=${host} signals=${signals.join(',')}`,
      details: { reason: 'cloudflare_challenge', host, signals },
    };
  }
  if (error instanceof CredentialRejectedError) {
    const { host, evidence } = error;
    return {
      blockKind: 'credentials',
      attempted: `Log in to ${host}`,
      obstacle: 'Credentials rejected',
      diagnostics: `[credentials-rejected] host=${host} evidence=${JSON.stringify(evidence)}`,
      details: { reason: 'credentials_rejected', host, evidence },
    };
  }
  // Evidence reaches the diagnostics line only; the details carry the provider in its place,
  // unlike those of rejected credentials.
  if (error instanceof CaptchaBlockError) {
    const { host, provider, evidence } = error;
    return {
      blockKind: 'captcha',
      attempted: `Complete the form on ${host}`,
      obstacle: 'CAPTCHA-gated flow',
      diagnostics: `[captcha-gated] host=${host} provider=${provider} evidence=${JSON.stringify(evidence)}`,
      details: { reason: 'captcha_gated', host, provider },
    };
  }
  // The host in these details is the error's idpHost, not the host of a page under test.
  if (error instanceof ThirdPartyIdpLoginError) {
    const { idpHost } = error;
    return {
      blockKind: 'credentials',
      attempted: `Sign in through ${idpHost}`,
      obstacle: 'Outside sign-in without stored credentials',
      diagnostics: `[external-login] host=${idpHost}`,
      details: { reason: 'external_login', host: idpHost },
    };
  }
  return undefined;
}
