import type { AuthCheck } from '@zorvanta/shared-types';
import type { Page } from 'playwright-core';
import { ACCOUNT_WORDS, SIGN_OUT } from '../../accounts/accountWords.ts';
import type { StorageState } from '../../contracts/browserService.ts';
import { snapshotShowsLoadFailure } from '../../reading/loadFailure.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from './session.ts';

const LOOK_LIMIT_MS = 5_000;
/** Applications show their sign-in form only after the server has told them that nobody is signed in. */
const LATE_TEXT_MS = 2_000;
const STATE_LIMIT_MS = 15_000;

/** Many applications show their form in place of any page, whose address then tells nothing. */
const PASSWORD_FIELD = 'input[type=password]:visible';

const asksForPassword = async (page: Page): Promise<boolean> =>
  (await withLimit('sign-in form', LOOK_LIMIT_MS, page.locator(PASSWORD_FIELD).count())) > 0;

/** "Log in", "Se connecter" and "Sign in / Register", but neither "Get in touch" nor "Login & security". */
const SIGN_IN = new RegExp(
  [
    String.raw`^(?:\p{L}{2} |s['’])?(?!google|facebook|apple|github|microsoft|authentication|sso|saml)`,
    `(?:${ACCOUNT_WORDS.signIn})`,
    String.raw`(?: (?:or|oder|ou|o) |[^\p{L}&]*(?:[/|]|$))`,
  ].join(''),
  'iu',
);

/** Also in a closed menu. */
const offers = async (page: Page, name: RegExp): Promise<boolean> => {
  const found = (['link', 'button', 'menuitem'] as const)
    .map(role => page.getByRole(role, { name, includeHidden: true }))
    .reduce((one, other) => one.or(other));
  return (await withLimit('sign-in link', LOOK_LIMIT_MS, found.count())) > 0;
};

/**
 * Shops show the page behind their sign-in to everybody, and its address is the same for guests. But many keep the form for
 * them in every page, and newsletters have an "Anmelden" as well.
 */
const isForGuest = async (page: Page): Promise<boolean> =>
  (await offers(page, SIGN_IN)) && !(await offers(page, SIGN_OUT));

/** What another browser context needs to be signed in as well. */
export function readStorageState({ context }: BrowserSession): Promise<StorageState> {
  return withLimit('storage state', STATE_LIMIT_MS, context.storageState());
}

/** A run skips its sign-in on a yes, so whatever could not be seen for certain is a no. */
export async function isSignedIn({ page }: BrowserSession, check: AuthCheck): Promise<boolean> {
  const { kind, pattern, text } = check;
  try {
    // Beside a text that only signed-in users see, such a field is for a new password.
    if (kind !== 'textVisible' && (await asksForPassword(page))) return false;
    if (kind === 'urlMatches')
      return Boolean(pattern) && new RegExp(pattern!).test(page.url()) && !(await isForGuest(page));
    if (!text?.trim()) return false;
    const isShown = await withLimit('text', LOOK_LIMIT_MS, askPage(page, 'waitForText', text, LATE_TEXT_MS));
    if (kind === 'textVisible' || isShown) return isShown && kind === 'textVisible';
    if (await askPage(page, 'textInOtherCase', text)) return false;
    const content = await page.innerText('body', { timeout: LOOK_LIMIT_MS });
    return content.trim() !== '' && !snapshotShowsLoadFailure(content);
  } catch {
    return false;
  }
}
