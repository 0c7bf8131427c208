// Errors by which the browser service says that an agent cannot go on with a page. The user reads their messages as
// they stand. Between the processes an error travels as text ("<name>: <message>" behind a prefix), so what a reader
// needs to know stands in the message, and `recover...` turns the text back into the error.
import type { PageGuardErrorName } from '../contracts/browserService.ts';
import { errorText, messageBehindName } from './errorText.ts';
import { UntestableError } from './untestable.ts';

export class CloudflareBlockError extends Error {
  override readonly name = 'CloudflareBlockError' satisfies PageGuardErrorName;
  readonly host: string;
  /** What gave the challenge away; lost between the processes. */
  readonly signals: string[];

  constructor(block: { host: string; signals: string[]; message?: string }) {
    super(
      block.message ??
        `${block.host} is behind Cloudflare bot protection, which the test browser cannot pass. Allow it for the test environment.`,
    );
    this.host = block.host;
    this.signals = block.signals;
  }
}

export type CaptchaProvider = 'reCAPTCHA' | 'hCaptcha' | 'Turnstile' | 'CAPTCHA';

export class CaptchaBlockError extends Error {
  override readonly name = 'CaptchaBlockError' satisfies PageGuardErrorName;
  readonly host: string;
  readonly provider: CaptchaProvider;
  /** Lost between the processes. */
  readonly evidence: string;

  constructor(block: { host: string; provider: CaptchaProvider; evidence: string; message?: string }) {
    super(
      block.message ??
        `${block.host} is gated by a ${block.provider} that a test cannot pass. Switch it off for the test environment.`,
    );
    this.host = block.host;
    this.provider = block.provider;
    this.evidence = block.evidence;
  }
}

export class CredentialRejectedError extends Error {
  override readonly name = 'CredentialRejectedError' satisfies PageGuardErrorName;
  readonly host: string;
  /** The page's own words. */
  readonly evidence: string;

  constructor(rejection: { host: string; evidence: string; message?: string }) {
    super(
      rejection.message ??
        `The credentials provided for ${rejection.host} were rejected ("${rejection.evidence}"). Update them in the project settings and re-run.`,
    );
    this.host = rejection.host;
    this.evidence = rejection.evidence;
  }
}

export class ThirdPartyIdpLoginError extends Error {
  override readonly name = 'ThirdPartyIdpLoginError' satisfies PageGuardErrorName;
  readonly idpHost: string;
  /** Empty after the way between the processes. */
  readonly idpOrigin: string;

  constructor(login: { idpHost: string; idpOrigin: string; message?: string }) {
    super(
      login.message ??
        `Reached an external login at ${login.idpHost} but no project login credentials are configured to sign in. Add a login credential for this project and re-run.`,
    );
    this.idpHost = login.idpHost;
    this.idpOrigin = login.idpOrigin;
  }
}

/** The page's scripts still answer, but the browser draws no new frame: an agent would go on blind. */
export class BrowserUnobservableError extends Error {
  override readonly name = 'BrowserUnobservableError' satisfies PageGuardErrorName;
  readonly url: string;
  readonly consecutiveCaptures: number;
  /** How many captures without a frame are too many. */
  readonly limit: number;

  constructor(failure: { url: string; consecutiveCaptures: number; limit: number; message?: string }) {
    super(
      failure.message ??
        `The browser showed no new frame for ${failure.consecutiveCaptures} consecutive screenshots while testing \`${failure.url}\`.`,
    );
    this.url = failure.url;
    this.consecutiveCaptures = failure.consecutiveCaptures;
    this.limit = failure.limit;
  }
}

/** The start page did not even give a first screenshot in time. */
export class SlowSiteError extends Error {
  override readonly name = 'SlowSiteError';
  readonly url: string;
  readonly totalTimeoutMs: number;
  readonly attemptCount: number;

  constructor(site: { url: string; totalTimeoutMs: number; attemptCount: number }) {
    // `isScreenshotTimeoutError` knows the error by this wording in the other process.
    super(
      `The site responds too slowly to capture an initial screenshot (Timeout ${site.totalTimeoutMs}ms exceeded).`,
    );
    this.url = site.url;
    this.totalTimeoutMs = site.totalTimeoutMs;
    this.attemptCount = site.attemptCount;
  }
}

/** The address and the number of attempts are lost between the processes. */
export function recoverSlowSiteError(error: unknown): SlowSiteError | undefined {
  if (error instanceof SlowSiteError) return error;
  const message = messageBehindName(error, 'SlowSiteError');
  if (!message) return undefined;
  const totalTimeoutMs = Number(/Timeout (\d+)ms/.exec(message)?.[1] ?? 0);
  return new SlowSiteError({ url: 'unknown', totalTimeoutMs, attemptCount: 0 });
}

export function isScreenshotTimeoutError(error: unknown): boolean {
  const text = errorText(error);
  return /Timeout \d+ms exceeded/i.test(text) && /screenshot/i.test(text);
}

export function recoverCloudflareBlockError(error: unknown): CloudflareBlockError | undefined {
  if (error instanceof CloudflareBlockError) return error;
  const message = messageBehindName(error, 'CloudflareBlockError');
  if (!message) return undefined;
  return new CloudflareBlockError({ host: message.split(/\s/, 1)[0]!, signals: [], message });
}

export function recoverCaptchaBlockError(error: unknown): CaptchaBlockError | undefined {
  if (error instanceof CaptchaBlockError) return error;
  const message = messageBehindName(error, 'CaptchaBlockError');
  if (!message) return undefined;
  const provider = /gated by a (reCAPTCHA|hCaptcha|Turnstile)\b/.exec(message)?.[1] as
    | CaptchaProvider
    | undefined;
  return new CaptchaBlockError({
    host: /^(\S+) is gated by/.exec(message)?.[1] ?? 'the site',
    provider: provider ?? 'CAPTCHA',
    evidence: '',
    message,
  });
}

export function recoverCredentialRejectedError(error: unknown): CredentialRejectedError | undefined {
  if (error instanceof CredentialRejectedError) return error;
  const message = messageBehindName(error, 'CredentialRejectedError');
  if (!message) return undefined;
  return new CredentialRejectedError({
    host: /provided for (\S+) were rejected/.exec(message)?.[1] ?? 'the site',
    // Up to the last closing pair: the page's words may hold quotation marks of their own.
    evidence: /were rejected \("(.*)"\)/s.exec(message)?.[1] ?? '',
    message,
  });
}

export function recoverThirdPartyIdpLoginError(error: unknown): ThirdPartyIdpLoginError | undefined {
  if (error instanceof ThirdPartyIdpLoginError) return error;
  const message = messageBehindName(error, 'ThirdPartyIdpLoginError');
  if (!message) return undefined;
  const idpHost = /login at (\S+) but/.exec(message)?.[1] ?? 'the identity provider';
  return new ThirdPartyIdpLoginError({ idpHost, idpOrigin: '', message });
}

export function recoverBrowserUnobservableError(error: unknown): BrowserUnobservableError | undefined {
  if (error instanceof BrowserUnobservableError) return error;
  const message = messageBehindName(error, 'BrowserUnobservableError');
  if (!message) return undefined;
  const consecutiveCaptures = Number(/(\d+) consecutive screenshots/.exec(message)?.[1] ?? 0);
  return new BrowserUnobservableError({
    url: /testing `([^`]+)`/.exec(message)?.[1] ?? 'unknown',
    consecutiveCaptures,
    // It is thrown as soon as the limit is reached.
    limit: consecutiveCaptures,
    message,
  });
}

export type PageGuardError =
  | CloudflareBlockError
  | CredentialRejectedError
  | CaptchaBlockError
  | ThirdPartyIdpLoginError
  | BrowserUnobservableError;

/** The error that must end an agent's turn, or nothing when the failure concerns one action only. */
export function recoverPageGuardError(error: unknown): PageGuardError | UntestableError | undefined {
  if (error instanceof UntestableError) return error;
  return (
    recoverCloudflareBlockError(error) ??
    recoverCredentialRejectedError(error) ??
    recoverCaptchaBlockError(error) ??
    recoverThirdPartyIdpLoginError(error) ??
    recoverBrowserUnobservableError(error)
  );
}
