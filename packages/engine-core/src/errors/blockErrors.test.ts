/*
 * Checks that errors which end an agent's turn survive the way between processes, where only their
 * text is left. `crossed` imitates that way by putting the error's name and message behind a
 * prefix, and the recover functions have to rebuild the error from it. Ordinary failures must stay
 * unrecognised.
 */
import { expect, test } from 'vitest';
import {
  BrowserUnobservableError,
  CaptchaBlockError,
  CloudflareBlockError,
  CredentialRejectedError,
  isScreenshotTimeoutError,
  recoverPageGuardError,
  SlowSiteError,
  ThirdPartyIdpLoginError,
} from './blockErrors.ts';

/** An error as it arrives from the other process. */
const crossed = (error: Error) => new Error(`Error invoking remote method 'browser:invoke': ${error}`);

// Each row pairs an error with the fields its message can give back. The custom message "Sign-in
// state is protected." names no host and quotes nothing, so the fallbacks "the site" and an empty
// evidence are expected. The limit of 3 is not in the text either; it is taken from the 3
// consecutive screenshots.
test.each([
  [new CloudflareBlockError({ host: 'shop.test:8080', signals: ['title'] }), { host: 'shop.test:8080' }],
  [
    new CaptchaBlockError({ host: 'shop.test', provider: 'hCaptcha', evidence: 'frame' }),
    { host: 'shop.test', provider: 'hCaptcha' },
  ],
  [
    new CredentialRejectedError({ host: 'shop.test', evidence: 'Wrong "name"\n(or password)' }),
    { host: 'shop.test', evidence: 'Wrong "name"\n(or password)' },
  ],
  [
    new CredentialRejectedError({
      host: 'shop.test',
      evidence: 'role',
      message: 'Sign-in state is protected.',
    }),
    { host: 'the site', evidence: '' },
  ],
  [new ThirdPartyIdpLoginError({ idpHost: 'id.test', idpOrigin: 'https://id.test' }), { idpHost: 'id.test' }],
  [
    new BrowserUnobservableError({ url: 'https://shop.test/a b', consecutiveCaptures: 3, limit: 3 }),
    { url: 'https://shop.test/a b', consecutiveCaptures: 3, limit: 3 },
  ],
])('%s is known again in the other process', (error, fields) => {
  // Within one process the very same object comes back, with nothing lost.
  expect(recoverPageGuardError(error)).toBe(error);
  const recovered = recoverPageGuardError(crossed(error));
  expect(recovered).toBeInstanceOf(error.constructor);
  // Fields missing from the row, such as `signals` or `idpOrigin`, are not compared.
  expect(recovered).toMatchObject({ ...fields, name: error.name, message: error.message });
});

test('other failures end no turn', () => {
  for (const error of [
    new Error('locator.click: Timeout 5000ms exceeded'),
    'CaptchaBlockError',
    undefined,
    {},
  ]) {
    expect(recoverPageGuardError(error)).toBeUndefined();
  }
});

test('a slow site is told from other time-outs, also in the other process', () => {
  const slow = new SlowSiteError({ url: 'https://shop.test', totalTimeoutMs: 40_000, attemptCount: 2 });
  // The message holds both "Timeout 40000ms exceeded" and "screenshot"; the navigation time-out
  // below has only the first.
  expect(isScreenshotTimeoutError(crossed(slow))).toBe(true);
  expect(isScreenshotTimeoutError(new Error('page.goto: Timeout 30000ms exceeded.'))).toBe(false);
});
