// Agents that keep lists of what they have not tried yet lose many calls to it. The engine knows it anyway.
import { interactionsIn, namesOf } from '../evidence/claims/interactions.ts';
import { readShownPages } from '../issues/shownPages.ts';
import { readOutline } from '../reading/outline.ts';
import { withoutNumbers, wordsOnly } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { claimsCompletion } from './reportArguments.ts';
import type { ReportGate } from './reportGates.ts';

const CONTROLS: ReadonlySet<string> = new Set(
  'button tab menuitem menuitemcheckbox menuitemradio switch checkbox radio combobox slider'.split(' '),
);
/** Who was sent for less has done what it was sent for. */
const FEWEST_DEEDS = 8;
const MOST_TOLD = 40;
const LONGEST_NAME = 60;

/** Tells once, when the agent wants to report, which controls it has seen and never used. */
export const tellUnusedControls: ReportGate = async (runtime, report) => {
  const { turn, baseDeps, loopEvidence, loopGuards } = runtime;
  const { isMobile, session } = report.context;
  const interactions = interactionsIn(loopEvidence.actionsOfRun);
  const mayGoOn = claimsCompletion(report) && loopGuards.wrapUpUntil === null && !baseDeps.isDiscoveryRun;
  // What another agent has used before it, nobody can tell here.
  const isNew = !turn.hasHeardOfControls && !baseDeps.takesOverPage;
  if (!mayGoOn || isMobile || !isNew || interactions.length < FEWEST_DEEDS) return undefined;
  turn.hasHeardOfControls = true;
  const pages = (await readShownPages(runtime, session.id)) ?? [];
  const used = new Set(interactions.flatMap(namesOf).map(withoutNumbers));
  const unused = controlsIn(pages).filter(name => !used.has(withoutNumbers(wordsOnly(name))));
  if (unused.length === 0) return undefined;
  const names = unused.slice(0, MOST_TOLD).map(name => `"${name}"`);
  return answer({
    status: 'controls_unused',
    instruction: `You have seen these controls and never used them: ${names.join(', ')}. Try now what belongs to your task and was left out, then send this report again. If none does, send it as it is.`,
  });
};

/** The latest page first. "Delete row 3" and "Delete row 4" are one. */
function controlsIn(pages: readonly string[]): string[] {
  const names = new Map<string, string>();
  for (const page of pages.toReversed()) {
    for (const { role, name, states } of readOutline(page)) {
      const key = withoutNumbers(wordsOnly(name));
      const isUsable = CONTROLS.has(role) && name.length <= LONGEST_NAME && !states.includes('disabled');
      if (isUsable && /\p{L}{2}|\p{Lo}/u.test(key) && !names.has(key)) names.set(key, name);
    }
  }
  return [...names.values()];
}
