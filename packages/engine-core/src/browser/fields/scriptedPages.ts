// A page can put a script into an agent's mouth that reads a stored password, and that tells it in whatever disguise. So no
// script runs while one stands in a field, and a document in which a script has changed anything gets none.
import type { Page } from 'playwright-core';
import { inOneLine } from '../guards/quote.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { ownerOf } from './secretPlaces.ts';

const ANSWER_LIMIT_MS = 2000;

/** By page, the latest document that a script of the agent has changed. It may wait for what is typed next. */
const scripted = new WeakMap<Page, string>();

/** Windows of one site read each other. */
async function pagesBeside(page: Page): Promise<Page[]> {
  const originOf = async (each: Page) => URL.parse(await ownerOf(each))?.origin;
  const own = await originOf(page);
  const pages = page.context().pages();
  // One that closes has no owner.
  const origins = await Promise.all(pages.map(each => originOf(each).catch(() => undefined)));
  return pages.filter((each, index) => each === page || origins[index] === own);
}

/** Why no script may run now, or nothing. */
export async function refuseScript({ page }: BrowserSession): Promise<string | undefined> {
  const frames = (await pagesBeside(page)).flatMap(each => each.frames());
  const holdSecret = frames.map(frame => {
    // A frame that does not answer or is gone got none.
    return withLimit('secrets', ANSWER_LIMIT_MS, askPage(frame, 'holdsSecret')).catch(() => false);
  });
  if ((await Promise.all(holdSecret)).includes(true))
    return 'A stored password stands in a field of this page, where a script could read it, so nothing was run. Sign in first, empty that field, or open the page again.';
  return undefined;
}

/** To be called before a script that may change something. */
export async function noteScript(page: Page): Promise<void> {
  scripted.set(page, await documentIn(page));
}

const documentIn = (page: Page): Promise<string> => askPage(page, 'documentId').catch(() => '');

/** Why no stored password may be typed, or nothing. Only the agent knows what would be lost if the page was loaded anew. */
export async function refuseAfterScript(page: Page): Promise<string | undefined> {
  const isScripted = async (each: Page) =>
    scripted.has(each) && scripted.get(each) === (await documentIn(each));
  const beside = await pagesBeside(page);
  const answers = await Promise.all(beside.map(isScripted));
  const changed = beside.filter((_, index) => answers[index]);
  if (changed.length === 0) return undefined;
  const places = changed.map(each => (each === page ? 'this page' : `the tab of ${inOneLine(each.url())}`));
  return `A script of yours has changed ${places.join(' and ')} and could read the secret, so nothing was typed. That is no fault of the app. Navigate to the same address there, which loads it anew and empties its forms, and sign in before you run such a script.`;
}
