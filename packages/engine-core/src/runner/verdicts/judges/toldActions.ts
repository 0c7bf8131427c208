// What the agent has done in a run, with what came of it, as a judge reads it.
import type { EvidenceAction } from '../../../contracts/loop.ts';
import { actionLines, pickLines } from '../../../evidence/claims/evidenceLines.ts';
import { clipped } from '../../../reading/words.ts';
import { documentsReadIn, newsUnder } from '../../evidence/toldTexts.ts';
import type { PlanRun } from '../../planRun.ts';
import { deedsIn } from '../../steps/deeds.ts';
import { lateAnswersUnder } from '../serverErrors.ts';
import { newTextsIn } from '../typedTexts.ts';

const LONGEST_RUN = 30_000;
const LONGEST_NEWS = 1000;

/** By the steps at which the agent said it was. `about` is all that the checks say: of a long run, that is told first. */
export function tellActions(run: PlanRun, about: string): string[] {
  const groups: { step: number; actions: EvidenceAction[] }[] = [];
  for (const action of run.runtime.loopEvidence.actionsOfRun) {
    const step = stepOf(run, action) ?? groups.at(-1)?.step ?? 0;
    const last = groups.at(-1);
    if (last?.step === step) last.actions.push(action);
    else groups.push({ step, actions: [action] });
  }
  const lines = groups.flatMap(({ step, actions }, index) => {
    const [, ...told] = actionLines(actions, about, true).map(({ line }) => line);
    const isLast = !groups.slice(index + 1).some(group => group.step === step);
    const news = isLast ? newsOf(run, step).map(each => `   - ${clipped(each, LONGEST_NEWS)}`) : [];
    const all = [...told, ...news];
    return all.length > 0 ? [step ? `At step ${step}:` : 'Before the first step:', ...all] : [];
  });
  const { url } = run.startPage ?? {};
  // Nobody had to do what was so from the beginning.
  const start = url
    ? [`Before the tester began, the application was opened, and the browser stood at ${url}`]
    : [];
  const fresh = run.hasRunBefore ? newTextsIn(run).map(text => `No earlier run has entered "${text}"`) : [];
  const mails = run.runtime.emailState._fetchedEmailTexts.map(text => text.replace(/\s+/g, ' ').trim());
  const read = [...new Set(mails)].map(
    mail => `The tester has found in the inbox: "${clipped(mail, LONGEST_NEWS)}"`,
  );
  // The plan only names them, and nobody could tell whether it was the right order that was opened.
  const saved = [...run.memory].map(
    ([key, value]) => `By "${key}" the plan means "${clipped(value, LONGEST_NEWS)}", which was saved`,
  );
  const documents = documentsReadIn(run).map(document => `The tester has read in the file ${document}`);
  return [...start, ...fresh, ...read, ...saved, ...documents, ...pickLines(lines, about, LONGEST_RUN)];
}

/** By the look that the action has brought. Who has begun a step since then has got nothing to see, such as from a dead server. */
function stepOf({ looks, beginnings }: PlanRun, { timestamp, toolName }: EvidenceAction): number | undefined {
  const look = looks.findLast(({ at, actionName }) => at <= timestamp && actionName === toolName);
  const begun = beginnings.findLast(({ at }) => at < timestamp);
  return begun && (look?.at ?? 0) < begun.at ? begun.step : look?.step;
}

/** What the records of the browser's pages do not tell. */
const newsOf = (run: PlanRun, index: number): string[] => [
  ...deedsIn(run)
    .filter(({ step }) => (step?.index ?? 0) === index)
    .flatMap(({ files }) => files.map(file => `"${file}" was uploaded`)),
  ...newsUnder(run, index),
  ...lateAnswersUnder(run, index),
];
