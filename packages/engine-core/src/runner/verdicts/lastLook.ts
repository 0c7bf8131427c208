// How the app is when the report comes. A model takes its time to write, and by then a page may have loaded, or say that it
// could not save after all.
import { within } from '../../ground/abort.ts';
import { readOutline } from '../../reading/outline.ts';
import { withoutNumbers } from '../../reading/words.ts';
import { forgetShownTexts } from '../evidence/missingTexts.ts';
import { seeApp } from '../evidence/observations.ts';
import { isReadable, isWhole } from '../evidence/outlines.ts';
import { type Look, ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import type { Stage } from './report.ts';

/** All has been seen by now, and a virtual phone that was lost takes minutes to come back. */
const PHONE_PATIENCE_MS = 15_000;

const notes = ownNotes(() => ({ late: undefined as Look | undefined }));

export const lookOnceMore: Stage = async ({ run, context }) => {
  // An app that still loads may say next to nothing.
  const open = run.steps.filter(
    step => step.isVerify && !step.isSkipped && step.looks.findLast(isWhole)?.epoch === run.epoch,
  );
  const before = run.looks.findLast(isWhole);
  const look = open.length > 0 ? seeApp(run, context) : undefined;
  const now = await (look && context.isMobile ? within(PHONE_PATIENCE_MS, look) : look);
  if (!before || !now || !isReadable(now) || !saysOther(before, now)) return;
  notes(run).late = now;
  run.looks.push(now);
  for (const step of open) {
    step.looks.push(now);
    forgetShownTexts(step, now);
  }
};

/** An app that has led on by itself shows a page that nobody has asked for. */
const saysOther = (one: Look, other: Look): boolean =>
  one.url === other.url && textsOn(one) !== textsOn(other);

const textsOn = ({ outline }: Look): string =>
  readOutline(outline)
    .map(({ text }) => withoutNumbers(text))
    .join('\n');

/** Nobody has done anything since the agent's look at this step, and yet the page says something else. */
export function latePageOf(run: PlanRun, { looks }: StepFacts): Look | undefined {
  const { late } = notes(run);
  return late && looks.at(-1) === late ? late : undefined;
}
