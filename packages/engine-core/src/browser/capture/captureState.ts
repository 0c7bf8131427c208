import type { EnvState } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { captureMoment, type Moment } from './captureMoment.ts';
import { type FullPicture, fullPageScreenshot } from './fullPage.ts';
import { maskTypedSecrets } from './maskPasswords.ts';
import { showsPdf, waitUntilDrawn } from './pdf.ts';
import { takePicture } from './picture.ts';

interface CaptureOptions {
  /** The whole outline instead of what changed. */
  full: boolean;
  /** Of the whole page, already taken, so only the rest is missing. */
  picture?: FullPicture;
}

/** A page that keeps loading others must not keep the agent waiting. */
const SECOND_CHANCE_MS = 2000;

/** On a small machine with many agents a frame may take long. Only a browser that draws none at all is broken. */
const LAST_PATIENCE_MS = 45_000;

/** How much of the viewport canvases have to cover before the outline tells little. */
export const DOMINANT_SHARE = 0.4;

const PDF =
  'This is a PDF. Nothing tells what stands in it but the picture, which shows the part in view: read it there, and scroll with scroll_at to see the rest.';
const LATE = 'The page is busy and gave no outline in time. Look at it again before you go on.';
const BLANK =
  'There is no text and no control on the page that could be read. It may still be loading: wait a few seconds, and look once more before you call it empty.';
const LACKS_CODE =
  'Scripts of this page are still loading, so parts of it may be missing and its controls may not work yet. Wait and look again before you call anything missing or broken.';

/** Beyond that, models get the beginning of an outline. */
const LONGEST_READ = 60_000;
const tellLength = (lines: number): string =>
  `The outline of this page has ${lines.toLocaleString('en')} lines, and you may get only the first of them. What is not in it can still be there: scroll and look at the picture, search for a text with wait_for_element, or name a control by its label.`;

async function look(session: BrowserSession, taken?: string): Promise<Moment> {
  const moment = await captureMoment(session, taken);
  session.activity.forgetScripts(moment.silentScripts);
  return moment;
}

/** Hides what agents may not read, and gives things the names by which they know them. */
function prepare({ page, view, guards: { secrets } }: BrowserSession, { outline, documentId }: Moment): void {
  if (!outline) return;
  if (secrets.all.length > 0) maskTypedSecrets(outline, (text, field) => secrets.isIn(text, field));
  view.outlines.keepReferences(outline, { page, documentId });
}

/** For the service itself: the agent is told with the next picture. */
export async function lookAgain(session: BrowserSession): Promise<void> {
  const moment = await look(session, '');
  prepare(session, moment);
  const { outlines } = session.view;
  if (moment.outline && moment.documentId === outlines.documentId) outlines.see(moment.outline);
}

/** Picture, outline, canvas flag and DOM report of one moment. Throws when the page has crashed or is closed. */
export async function captureState(
  session: BrowserSession,
  { full, picture }: CaptureOptions,
): Promise<EnvState> {
  const { page, view } = session;
  view.news.listen(page);
  const start = performance.now();
  const spent = () => performance.now() - start;
  let whole = picture;
  const lookOnce = async () => {
    const moment = await look(session, whole?.screenshot);
    if (!whole || moment.screenshot) return moment;
    whole = await fullPageScreenshot(session);
    return { ...moment, screenshot: whole.screenshot };
  };
  let moment = await lookOnce();
  if (moment.isTorn && spent() < SECOND_CHANCE_MS) moment = await lookOnce();
  // What nobody could read may pass for what is not there, and to ask again costs an agent more than to wait.
  while (!moment.outline && spent() < session.host.patience.busyPage && !session.signal.aborted)
    moment = await lookOnce();
  if (!moment.screenshot && moment.outline && view.isLastChance) {
    const late = await takePicture(page, {}, LAST_PATIENCE_MS).catch(() => undefined);
    if (late) moment = await look(session, late);
  }

  const isPdf = moment.outline?.length === 0 && (await showsPdf(page));
  if (isPdf && !picture) {
    await waitUntilDrawn(session);
    moment = await lookOnce();
  }

  const { screenshot, url, documentId, outline, canvasShare } = moment;
  prepare(session, moment);
  const unread = outline ? outline.length === 0 && !isPdf && 'blank' : 'late';
  if (isPdf) session.note(PDF);
  else if (unread === 'late') session.note(LATE);
  else if (unread && canvasShare === 0 && url !== 'about:blank') session.note(BLANK);
  if (session.activity.lacksCode) session.note(LACKS_CODE);
  if (screenshot) view.notePicture();
  else if (outline) view.noteFramelessPicture(url);
  const domChanges = view.news.describe();
  const changes = view.changes.since(moment, domChanges);
  const described = outline && view.outlines.describe(outline, { page, documentId }, full);
  const { aiSnapshot = '' } = described ?? {};
  if (aiSnapshot.length > LONGEST_READ) session.note(tellLength(aiSnapshot.split('\n').length));
  return {
    screenshot,
    url,
    ...described,
    ...(unread && { unread }),
    ...(documentId && { documentId }),
    ...(domChanges && { domChanges }),
    ...(changes?.length && { changes }),
    // Like a canvas, a PDF is drawn: that a text stands in no outline proves nothing.
    ...((isPdf || canvasShare >= DOMINANT_SHARE) && { canvasDominant: true }),
    ...whole,
  };
}
