import type { Look } from '../planRun.ts';

const LEAST_CHARS = 40;

/** Whether a text that the page lacks is really not there: a part of a page, or one that draws itself, proves nothing. */
export const isReadable = (look: Look): boolean => isWhole(look) && isSubstantial(look.outline);

export const isWhole = ({ outlineKind, canvasDominant }: Look): boolean =>
  outlineKind === 'full' && !canvasDominant;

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

/** Whether nothing but its picture tells how the app was at last. Pages that say nothing new are those from before. */
export function isPictureAlone({ looks }: { looks: readonly Look[] }): boolean {
  const last = looks.findLast(({ outline, unread }) => outline || unread);
  return last !== undefined && (!last.outline || last.canvasDominant) && pageOf({ looks }) === undefined;
}

/** The latest readable page that speaks for the step; none when nobody knows what has become of it. */
export function pageOf({ looks }: { looks: readonly Look[] }): Look | undefined {
  const page = looks.findLast(isReadable);
  const isLost = ({ unread, epoch }: Look) =>
    // Where nobody has done anything, a page that answers late is still the same.
    unread === 'blank' || (unread === 'late' && epoch !== page?.epoch);
  return page && looks.slice(looks.indexOf(page)).some(isLost) ? undefined : page;
}
