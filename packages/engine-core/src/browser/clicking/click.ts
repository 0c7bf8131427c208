import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { type EffectWatch, watchForEffect } from '../activity/settle.ts';
import { markClick } from '../capture/clickMark.ts';
import { withLimit } from '../limits.ts';
import { refuseOutsideScope } from '../navigation/scope.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { movePointer, type PageAim } from '../targets/aimAt.ts';
import type { ResolvedTarget } from '../targets/target.ts';
import { type FileRequest, nextFileRequest } from './fileChoosers.ts';
import { judgeClick } from './judgeClick.ts';
import { operateList } from './nativeLists.ts';
import { keepPace, noteClick } from './pace.ts';
import { type PlannedClick, planClick } from './planClick.ts';
import { opensTab, type Press, press } from './press.ts';

/** A page that changes under the pointer gets this many chances to hold still. */
const MOST_ATTEMPTS = 3;
const FILE_REQUEST_MS = 1000;

/**
 * Clicks as a person would: only what shows, and nothing but what was meant. The target is found anew for every attempt,
 * because pages replace their controls.
 */
export async function click(
  session: BrowserSession,
  findTarget: () => Promise<ResolvedTarget>,
  how: Press,
): Promise<EnvStateMetadata> {
  const { page } = session;
  const fileRequest = nextFileRequest(page);
  for (let attempt = 1; ; attempt += 1) {
    const target = await findTarget();
    if (target.unresolved) return target.unresolved;
    const planned = await planClick(page, target, how.clickCount);
    const { aim } = planned;
    if (aim.isGone && attempt < MOST_ATTEMPTS) continue;
    const instead = how.button === 'right' ? undefined : await answerWithoutClick(session, target, planned);
    if (instead) return instead;
    if (!aim.point) return { error: explainObstacle(aim) };

    await keepPace(page, aim.point, session.signal);
    // People rest on a thing before they press it, and icons become others under the pointer. Real controls stay.
    if (!planned.isControl) await movePointer(page, aim.point).catch(() => {}); // A busy page is pressed all the same.
    const [watch, endsInput] = await Promise.all([watchForEffect(session), askPage(aim.frame, 'guardPress')]);
    const isHeld = endsInput || !planned.isControl;
    const { missed, controlChanged, isPrevented, slippedAway } = await press(page, aim, { ...how, isHeld });
    if (!missed) {
      noteClick(page, aim.point);
      markClick(session, aim.point);
      if (slippedAway)
        session.note(
          `${aim.name} moved away as the mouse button went down, so it got no click. Look whether it has worked all the same: if not, a user's click would be lost as well.`,
        );
      const { clickTarget, clickedElement } = planned;
      if (opensTab(aim, how) && !isPrevented) await watch.newTab();
      const effect = await awaitEffect(session, planned, watch, controlChanged, fileRequest);
      // The press alone may close what was not filled in yet, such as the calendar of a field.
      const isSent =
        clickTarget.form?.isHeldBack && (await askPage(aim.frame, 'hasSentForm').catch(() => true));
      return {
        clickTarget: isSent ? { ...clickTarget, form: undefined } : clickTarget,
        clickedElement,
        ...effect,
      };
    }
    if (attempt === MOST_ATTEMPTS) {
      const error = `${aim.name} keeps moving or changing, so nothing was clicked. Wait until it holds still.`;
      return { error };
    }
  }
}

/** Native lists are no part of the page, and links may lead out of the session's scope. */
async function answerWithoutClick(
  session: BrowserSession,
  target: ResolvedTarget,
  { aim, clickTarget, clickedElement }: PlannedClick,
): Promise<EnvStateMetadata | undefined> {
  if (aim.list && (aim.point || aim.list.option !== undefined)) {
    const answer = await operateList(session, aim, aim.list);
    return { clickTarget, ...(!target.point && { clickedElement }), ...answer };
  }
  return aim.opens === undefined ? undefined : refuseOutsideScope(session, aim.opens, 'link on the page');
}

async function awaitEffect(
  session: BrowserSession,
  planned: PlannedClick,
  watch: EffectWatch,
  controlChanged: boolean,
  fileRequest: Promise<FileRequest>,
): Promise<EnvStateMetadata> {
  const request = planned.aim.asksForFiles
    ? await withLimit('request for files', FILE_REQUEST_MS, fileRequest).catch(() => undefined)
    : undefined;
  const expectsEffect = planned.mayReact && !controlChanged;
  const effect = request ?? (await Promise.race([watch.settle({ expectsEffect }), fileRequest]));
  if ('input' in effect) {
    const { accept, multiple } = await effect.input;
    return { elementType: 'file', accept, multiple, suggestedFiles: session.host.suggestFiles(accept) };
  }
  const { download, observed } = effect;
  return {
    ...judgeClick(session, planned, observed || controlChanged),
    ...(download && {
      elementType: 'download',
      downloadFilename: download.filename,
      downloadUrl: download.url,
    }),
  };
}

export function explainObstacle({ name, coveredBy, isGone }: PageAim): string {
  if (isGone) return `${name} has just left the page, so nothing was done. Look at the page again.`;
  return coveredBy
    ? `${name} lies under ${coveredBy}, so nothing was done. Close or move what covers it first.`
    : `${name} has no visible part of its own, so nothing was done. It may have to be opened or brought up first.`;
}
