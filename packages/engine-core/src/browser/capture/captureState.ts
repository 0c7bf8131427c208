import type { EnvState } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { captureMoment } from './captureMoment.ts';
import { maskTypedSecrets } from './maskPasswords.ts';

interface CaptureOptions {
  /** The whole outline instead of what changed. */
  full: boolean;
  /** Already taken, so only the rest is missing. */
  picture?: Pick<EnvState, 'screenshot' | 'captureMode'>;
}

/** A page that keeps loading others must not keep the agent waiting. */
const SECOND_CHANCE_MS = 2000;

/** Picture, outline, canvas flag and DOM report of one moment. Throws when the page has crashed or is closed. */
export async function captureState(
  session: BrowserSession,
  { full, picture }: CaptureOptions,
): Promise<EnvState> {
  const { page, view } = session;
  view.news.listen(page);
  const start = performance.now();
  let moment = await captureMoment(page, view, picture?.screenshot);
  if (moment.isTorn && performance.now() - start < SECOND_CHANCE_MS)
    moment = await captureMoment(page, view, picture?.screenshot);

  const { screenshot, url, documentId, outline, canvasDominant } = moment;
  const { guards } = session;
  if (outline && guards.typedCredentials.size > 0)
    maskTypedSecrets(outline, text => guards.holdsSecret(text));
  if (!outline) {
    session.note('The page is busy and gave no outline in time. Look at it again before you go on.');
  }
  if (screenshot) view.notePicture();
  else if (outline) view.noteFramelessPicture(url);
  const domChanges = view.news.describe();
  return {
    screenshot,
    url,
    ...(outline && view.outlines.describe(outline, { page, documentId }, full)),
    ...(domChanges && { domChanges }),
    ...(canvasDominant && { canvasDominant }),
    ...picture,
  };
}
