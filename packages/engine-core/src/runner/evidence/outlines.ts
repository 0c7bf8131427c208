// The pages of a step, and what they can prove.
import { canUsePreviousActionEvidence } from '../../plans/verifySteps.ts';
import {
  getTransientDomAnnotationLines,
  TRANSIENT_DOM_ANNOTATION_LABEL,
} from '../../trace/transientAnnotations.ts';
import type { Look, StepFacts } from '../planRun.ts';

const LEAST_CHARS = 40;

/** Whether a text that the page lacks is really not there: a part of a page, or one that draws itself, proves nothing. */
export const isReadable = ({ outline, outlineKind, canvasDominant }: Look): boolean =>
  outlineKind === 'full' && !canvasDominant && isSubstantial(outline);

/** An empty frame says nothing yet. */
function isSubstantial(outline: string): boolean {
  let chars = 0;
  for (const word of outline.matchAll(/\S+/g)) {
    chars += word[0].length;
    if (chars >= LEAST_CHARS) return true;
    chars += 1;
  }
  return false;
}

/** The latest readable page that speaks for the step; none when nobody knows what has become of it. */
export function pageOf({ looks }: { looks: readonly Look[] }): Look | undefined {
  const page = looks.findLast(isReadable);
  const isLost = ({ unread, epoch }: Look) =>
    // Where nobody has done anything, a page that answers late is still the same.
    unread === 'blank' || (unread === 'late' && epoch !== page?.epoch);
  return page && looks.slice(looks.indexOf(page)).some(isLost) ? undefined : page;
}

/**
 * The pages on which something may have stood for the step, newest first. While nobody does anything, the latest page is
 * the true one; of those before it only the messages count that flashed up. Steps about a message go by all of them.
 */
export function pagesFor({ step, looks }: StepFacts): readonly Look[] {
  const isAboutMessage = canUsePreviousActionEvidence(step);
  const pages = looks.flatMap((look, position) => {
    const isOutdated = looks.some(
      (later, place) => place > position && later.epoch === look.epoch && isReadable(later),
    );
    return isOutdated && !isAboutMessage ? flashesOf(look) : [look];
  });
  return pages.filter(({ outline }) => outline).reverse();
}

function flashesOf(look: Look): Look[] {
  const outline = flashesIn(look.outline);
  return outline ? [{ ...look, outline, outlineKind: 'incremental' }] : [];
}

/** Messages that came and went between two looks. */
export const flashesIn = (outline: string): string =>
  outline.includes(TRANSIENT_DOM_ANNOTATION_LABEL) ? getTransientDomAnnotationLines(outline).join('\n') : '';
