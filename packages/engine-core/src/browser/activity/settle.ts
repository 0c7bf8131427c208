import type { Download, Page } from 'playwright-core';
import { CLICK_EFFECT_SETTLE_MS } from '../../errors/clickEffect.ts';
import type { Rest } from '../../inPage/changes/rest.ts';
import { inOneLine } from '../guards/quote.ts';
import { withLimit } from '../limits.ts';
import { stopLoading, whenReadable } from '../navigation/arrival.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { awaitWords, comeToRest } from './atRest.ts';
import type { InputSigns } from './inputSigns.ts';
import { ANSWER_LIMIT_MS } from './requestLog.ts';

export interface Effect {
  /** Something changed after the input: the document, the address, a dialog, a tab, a download. */
  observed: boolean;
  /** The input led to another document. */
  navigated: boolean;
  /** The input started a download, which was cancelled. */
  download?: { filename: string; url: string };
}

export interface EffectWatch {
  /** Waits for a tab that the browser opens by itself. Nothing else tells of it until it is there. */
  newTab(): Promise<void>;
  /**
   * Waits until what the input set off has come to rest, never longer than its limits. With `expectsEffect` it also
   * gives a control that has not reacted yet the time to do so.
   */
  settle(options: { expectsEffect: boolean }): Promise<Effect>;
}

/** What the browser may take to say what becomes of a navigation or a file. */
const DECISION_LIMIT_MS = 1000;
/** A busy machine takes more than a second to open one. */
const NEW_TAB_LIMIT_MS = 5000;
const NEXT_FILE_MS = 200;
/** In which the page sees that something has arrived. */
const ONE_LOOK_MS = 50;
const ARMING_LIMIT_MS = 1000;
/** One piece of work may follow another. */
const WORK_LIMIT_MS = 6000;
/** What a server may take to tell everybody of a change, once it has answered whoever made it. */
const NEWS_LIMIT_MS = 500;
/** What an application may take to tell people of a request that has failed. */
const FAILURE_TOLD_MS = 700;

/** Call it before the input is sent, so that nothing is missed. */
export async function watchForEffect(session: BrowserSession): Promise<EffectWatch> {
  noteLateDownload(session);
  const signs = session.activity.watchInput();
  // A window in which people allow something closes, and the page behind it goes on.
  const opener = (await session.page.opener()) ?? undefined;
  const frames = [...session.page.frames(), ...(opener?.frames() ?? [])];
  const [main] = await Promise.allSettled(
    frames.map(frame => withLimit('expect an input', ARMING_LIMIT_MS, askPage(frame, 'expectInput'))),
  );
  // A busy page may begin to watch after the input. Then nobody can say that nothing has happened.
  if (main?.status === 'rejected') signs.react();
  return {
    newTab: () => waitFor(signs, () => (signs.newTab ?? signs.download) !== undefined, NEW_TAB_LIMIT_MS),
    settle: options => settle(session, signs, options, opener),
  };
}

/** A page may take its time to put a file together, and an agent that waits for it would never learn of it. */
export function noteLateDownload(session: BrowserSession): void {
  const downloads = takeDownloads(session);
  if (downloads.length > 0) session.note(`The page started ${describeDownloads(downloads)}`);
}

const MOST_NAMED = 10;

function describeDownloads(downloads: readonly Download[]): string {
  const names = downloads.slice(0, MOST_NAMED).map(each => `"${inOneLine(each.suggestedFilename())}"`);
  const more = downloads.length > MOST_NAMED ? ` and ${downloads.length - MOST_NAMED} more` : '';
  return downloads.length === 1
    ? `a download of ${names[0]}. It is not saved.`
    : `${downloads.length} downloads: ${names.join(', ')}${more}. They are not saved.`;
}

function takeDownloads({ activity, view }: BrowserSession): Download[] {
  const downloads = activity.takeDownloads();
  for (const download of downloads)
    view.changes.note({ what: 'download', role: 'file', name: download.suggestedFilename() });
  return downloads;
}

async function settle(
  session: BrowserSession,
  signs: InputSigns,
  { expectsEffect }: { expectsEffect: boolean },
  opener: Page | undefined,
): Promise<Effect> {
  const start = performance.now();
  const lastMoment = start + session.host.patience.page;
  let end = performance.now() + CLICK_EFFECT_SETTLE_MS;
  let hasChanged = false;
  let isNew = false;
  /** A sign came before the page had answered, which may be about to say that it still works. */
  let owesAnswer = false;
  let hasOutlastedMotion = false;
  let hasLookedAgain = false;
  let hasAwaitedNews = false;
  const { activity } = session;
  for (;;) {
    if (signs.isTravelling && performance.now() < lastMoment) {
      await arrive(session, signs, lastMoment);
      // The new document gets the same time as an old one.
      end = performance.now() + CLICK_EFFECT_SETTLE_MS;
    }
    if (signs.expectsDownload) {
      await waitFor(signs, () => signs.download !== undefined || signs.isTravelling, DECISION_LIMIT_MS);
      signs.expectsDownload = false;
    }
    const own = signs.newTab ?? session.page;
    const page = own.isClosed() && opener ? opener : own;
    // Half-way a page shows nothing but its patience, and the agent would have to look again.
    const lastAnswer = signs.awaitsAnswer
      ? Math.min(
          signs.awaitsCode ? Number.POSITIVE_INFINITY : signs.askedAt + ANSWER_LIMIT_MS,
          start + WORK_LIMIT_MS,
        )
      : signs.answeredAt + CLICK_EFFECT_SETTLE_MS;
    const time = Math.max(end, lastAnswer) - performance.now();
    const left: number = owesAnswer && performance.now() < start + WORK_LIMIT_MS ? Math.max(time, 1) : time;
    if (signs.download || page.isClosed() || left <= 0) break;

    const patience: number = expectsEffect && !hasChanged && !signs.hasReacted ? left : 0;
    const rest: Rest | undefined = await Promise.race([comeToRest(page, patience, left), signs.next]);
    owesAnswer = !rest;
    if (!rest) continue;
    hasChanged ||= rest.hasChanged;
    isNew ||= rest.isNew;
    // Like an answer of the server: what people wait for comes with it.
    if (rest.isWorking) {
      if (performance.now() < start + WORK_LIMIT_MS) {
        end = performance.now() + CLICK_EFFECT_SETTLE_MS;
        continue;
      }
      session.note('The page is still working on this. Look again before you call anything missing.');
    }
    // Pictures of it would show less than the document tells. What follows may go on for ever.
    if (rest.motionLeft && !hasOutlastedMotion) {
      hasOutlastedMotion = true;
      end = performance.now() + rest.motionLeft + ONE_LOOK_MS;
      continue;
    }
    if (rest.leavesFor === 'download') signs.expectsDownload = true;
    else if (rest.leavesFor) await waitFor(signs, () => signs.hasTravelled, DECISION_LIMIT_MS);
    else if (signs.hasUnanswered) {
      const { awaitsAnswer } = signs;
      const goesOn = () => signs.isTravelling || !signs.hasUnanswered || signs.awaitsAnswer !== awaitsAnswer;
      await waitFor(signs, goesOn, left);
      // Of a long answer, the page may have begun to show the first words.
      owesAnswer = !hasLookedAgain;
      hasLookedAgain = true;
    } else if (isYetToTell(signs, start)) {
      const ago = performance.now() - signs.failedAt;
      const isTold = await Promise.race([awaitWords(page, ago, FAILURE_TOLD_MS - ago), signs.next]);
      if (isTold) signs.failedAt = Number.NEGATIVE_INFINITY;
      end = performance.now() + CLICK_EFFECT_SETTLE_MS;
    } else if (expectsEffect && !hasChanged && signs.hasReacted && !hasAwaitedNews && activity.hearsNews) {
      hasAwaitedNews = true;
      const news = await comeToRest(page, NEWS_LIMIT_MS, NEWS_LIMIT_MS);
      if (news && !news.hasChanged) break;
      hasChanged = true;
      end = performance.now() + CLICK_EFFECT_SETTLE_MS;
    } else break;
  }
  const { newTab, hasReacted } = signs;
  if (signs.download) await waitForMoreFiles(signs);
  const downloads = takeDownloads(session);
  const [download] = downloads;
  if (downloads.length > 1) session.note(`This started ${describeDownloads(downloads)}`);
  return {
    observed: hasChanged || hasReacted,
    navigated: isNew || newTab !== undefined,
    ...(download && { download: { filename: download.suggestedFilename(), url: download.url() } }),
  };
}

/** One failure may follow another without end. */
const isYetToTell = ({ failedAt }: InputSigns, start: number): boolean =>
  performance.now() < failedAt + FAILURE_TOLD_MS && failedAt < start + ANSWER_LIMIT_MS;

/** Pages that save several files start one after the other. */
async function waitForMoreFiles(signs: InputSigns): Promise<void> {
  for (const end = performance.now() + DECISION_LIMIT_MS; performance.now() < end; ) {
    const latest = signs.download;
    await waitFor(signs, () => signs.download !== latest, NEXT_FILE_MS);
    if (signs.download === latest) return;
  }
}

/** Until the document is ready to be read, or the browser has given the journey up. */
async function arrive(session: BrowserSession, signs: InputSigns, lastMoment: number): Promise<void> {
  const start = performance.now();
  await waitFor(signs, () => !signs.isTravelling, lastMoment - start);
  const { page: usual, server } = session.host.patience;
  const isSlow = signs.awaitsServer;
  if (isSlow) await waitFor(signs, () => !signs.isTravelling, start + server - performance.now());
  // A server that never answers would keep the page from answering as well.
  if (signs.isTravelling) {
    if (signs.awaitsServer)
      session.note(
        `The server had not answered after ${Math.round(server / 1000)} seconds, so the browser has stopped waiting for the next page. What was sent may have taken effect all the same: look before you do it again.`,
      );
    await stopLoading(session.page);
  }
  const page = signs.newTab ?? session.page;
  const timeout = isSlow ? usual : Math.max(1, lastMoment - performance.now());
  await whenReadable(page, timeout).catch(() => {}); // It is shown as far as it came.
}

async function waitFor(signs: InputSigns, condition: () => boolean, milliseconds: number): Promise<void> {
  const holds = async () => {
    while (!condition()) await signs.next;
  };
  await withLimit('a sign of an effect', Math.max(0, milliseconds), holds()).catch(() => {}); // It need not come.
}
