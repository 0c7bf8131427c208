import type { EnvState } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { captureMoment } from './captureMoment.ts';
import { maskTypedSecrets } from './maskPasswords.ts';
import { takePicture } from './picture.ts';

interface CaptureOptions {
  /** The whole outline instead of what changed. */
  full: boolean;
  /** Already taken, so only the rest is missing. */
  picture?: Pick<EnvState, 'screenshot' | 'captureMode'>;
}

/** A page that keeps loading others must not keep the agent waiting. */
const SECOND_CHANCE_MS = 2000;

/** On a small machine with many agents a frame may take long. Only a browser that draws none at all is broken. */
const LAST_PATIENCE_MS = 45_000;

/** Picture, outline, canvas flag and DOM report of one moment. Throws when the page has crashed or is closed. */
export async function captureState(
  session: BrowserSession,
  { full, picture }: CaptureOptions,
): Promise<EnvState> {
  const { page, view } = session;
  view.news.listen(page);
  const start = performance.now();
  let moment = await captureMoment(page, view, picture?.screenshot);
  session.activity.forgetScripts(moment.sharedScripts);
  if (moment.isTorn && performance.now() - start < SECOND_CHANCE_MS)
    moment = await captureMoment(page, view, picture?.screenshot);
  if (!moment.screenshot && moment.outline && view.isLastChance) {
    const late = await takePicture(page, {}, LAST_PATIENCE_MS).catch(() => undefined);
    if (late) moment = await captureMoment(page, view, late);
  }

  const { screenshot, url, documentId, outline, canvasDominant } = moment;
  const { guards } = session;
  if (outline && guards.secrets.all.length > 0) maskTypedSecrets(outline, text => guards.secrets.isIn(text));
  if (!outline) {
    session.note('The page is busy and gave no outline in time. Look at it again before you go on.');
  }
  if (screenshot) view.notePicture();
  else if (outline) view.noteFramelessPicture(url);
  const domChanges = view.news.describe();
  const changes = view.changes.since(moment, domChanges);
  return {
    screenshot,
    url,
    ...(outline && view.outlines.describe(outline, { page, documentId }, full)),
    ...(domChanges && { domChanges }),
    ...(changes?.length && { changes }),
    ...(canvasDominant && { canvasDominant }),
    ...picture,
  };
}
