// What the run itself saw sets a floor under every verdict.
import { isStrict } from '@zorvanta/shared-types';
import {
  buildTerminalErrorReadQuestion,
  describePlanSteps,
  interpretTerminalReadOutcome,
  mayTellTrouble,
} from '../../grading/judges/terminalError.ts';
import {
  applyNoteContradictionFloor,
  reasonOfContradiction,
  reportedIssueCapsPassedRun,
} from '../../grading/notes/noteContradiction.ts';
import {
  checkTextHasDisjunction,
  citedValueForType,
  displayValueForType,
  explainTypedAtomVeto,
  findOtherValue,
  recognizeTypedAtom,
} from '../../grading/values/typedAtoms.ts';
import { killSwitchDisabled, killSwitchEnabled } from '../../ground/featureFlags.ts';
import { resolveTokens } from '../../ground/textTokens.ts';
import { boundGateText } from '../../plans/observedValues.ts';
import { pinOf } from '../../plans/pinnedValues.ts';
import { addressesOn, evaluateUrlHostFloor, promoteCheckTextUrlPin } from '../../plans/planAddresses.ts';
import { extractUrlLiterals } from '../../reading/urls.ts';
import { wordsOnly } from '../../reading/words.ts';
import { isReadable, pageOf } from '../evidence/outlines.ts';
import type { Look, PlanRun } from '../planRun.ts';
import { askOnce } from './judges/askOnce.ts';
import { type Grade, type Report, refuse, type Stage, type StepReport } from './report.ts';
import { runStatusOf, statusOf, stepResultsOf } from './rulings.ts';

// ---- Single checks

const passesOf = ({ steps }: Report): { step: StepReport; grade: Grade }[] =>
  steps.flatMap(step => step.grades.flatMap(grade => (grade.result.passed ? { step, grade } : [])));

/** Notes may name any address, so only those count that the run has seen. */
export const checkAddress: Stage = report => {
  if (killSwitchDisabled('CHECK_TEXT_ATOM_PIN')) return;
  const { runtime, tokenTimestamp } = report.run;
  const mailed = runtime.emailState._fetchedEmailTexts.flatMap(extractUrlLiterals);
  for (const { step, grade } of passesOf(report)) {
    const wanted = promoteCheckTextUrlPin(grade.criterion);
    // On a part of a page, a missing address may stand further down.
    const page = wanted ? pageOf(step.facts) : undefined;
    if (!wanted || !page) continue;
    const finding = evaluateUrlHostFloor(resolveTokens(wanted, tokenTimestamp), [
      ...addressesOn(page),
      ...mailed,
    ]);
    if (finding.kind !== 'host-mismatch') continue;
    const { pinnedHost, observedHost } = finding;
    refuse(
      grade,
      'address',
      `URL host mismatch: expected host "${pinnedHost}" but observed "${observedHost}".`,
    );
  }
};

/** A check that names its value without pinning it, passed by a grade that gives another one as observed. */
export const checkTypedValues: Stage = report => {
  if (!killSwitchEnabled('TYPED_ATOM_FLOOR')) return;
  const { runtime, tokenTimestamp } = report.run;
  for (const { step, grade } of passesOf(report)) {
    const { criterion, result, said } = grade;
    const isPinned = pinOf(criterion, tokenTimestamp) || promoteCheckTextUrlPin(criterion);
    if (!criterion || !isStrict(criterion) || isPinned || checkTextHasDisjunction(result.check)) continue;
    const check = resolveTokens(criterion.check, tokenTimestamp);
    const atom = recognizeTypedAtom(check);
    const vetoKind = atom ? null : explainTypedAtomVeto(check);
    if (vetoKind) {
      const details = { stepIndex: step.facts.index, vetoKind, checkText: boundGateText(check) };
      runtime.log('info', 'RunnerRuntime', 'typed_atom_floor:candidate_vetoed', details);
    }
    const observed = atom && findOtherValue(said.observed ?? '', atom);
    if (!observed) continue;
    const shown = citedValueForType(pageOf(step.facts)?.outline, atom.matchType);
    if (shown && shown !== observed) continue;
    const value = displayValueForType(observed, atom.matchType);
    refuse(grade, 'typedValue', `Expected ${atom.matchType} "${atom.value}", page shows "${value}".`);
  }
};

// ---- Whole steps

export const capContradictedNotes: Stage = report => {
  if (!killSwitchEnabled('NOTE_CONTRADICTION_FLOOR')) return;
  for (const finding of applyNoteContradictionFloor(stepResultsOf(report), { enforce: false })) {
    const because = reasonOfContradiction(finding);
    report.rule(finding.stepIndex, { by: 'capContradictedNotes', atMost: 'warning', because });
  }
};

/** A run that is about to pass over an error on its last screen. */
export const capScreenErrors: Stage = async report => {
  const { run } = report;
  if (!killSwitchEnabled('TERMINAL_ERROR_FLOOR') || runStatusOf(report) === 'failed') return;
  const error = await errorOnLastScreen(run);
  if (!error) return;
  if (!report.summary.includes(error)) report.headlines.push(`Terminal error surfaced: "${error}".`);
  const step = report.steps.findLast(each => ['passed', 'warning'].includes(statusOf(each)));
  const because = `Terminal screen showed an error state the plan did not assert: "${error}". Verdict capped to warning.`;
  step?.rulings.push({ by: 'capScreenErrors', atMost: 'warning', because });
};

async function errorOnLastScreen(run: PlanRun): Promise<string | undefined> {
  const { runtime, looks, epoch, plan } = run;
  const { blindReader } = runtime.baseDeps;
  const lastLooks = looks.filter(look => look.epoch === epoch);
  const last = lastLooks.findLast(({ picture }) => picture);
  const text = textSince(lastLooks);
  // Where the page's own text tells of no trouble, there is nothing to ask.
  if (!blindReader || !last || (text && !mayTellTrouble(text))) return undefined;
  const question = buildTerminalErrorReadQuestion(describePlanSteps(plan.steps));
  const asked = { question, images: [last.picture!], canvasDelta: false };
  const answer = await askOnce(run, `${looks.indexOf(last)} ${question}`, meter => blindReader(asked, meter));
  const found = answer && interpretTerminalReadOutcome(answer);
  if (found?.kind !== 'error') return undefined;
  // Some models describe the screen, or talk of themselves, where they should quote.
  const isQuoted = !text || mayTellTrouble(found.text) || isMostlyOn(text, found.text);
  return isQuoted ? found.text : undefined;
}

/** All that a readable page has told: a message may have come after it. Nothing where a later look told nothing. */
function textSince(looks: readonly Look[]): string | undefined {
  const told = looks.slice(looks.findLastIndex(isReadable));
  const isWhole = looks.some(isReadable) && told.every(look => !look.unread && !look.canvasDominant);
  return isWhole ? told.map(({ outline }) => outline).join('\n') : undefined;
}

/** A message may be spread over several elements, and cut. */
function isMostlyOn(outline: string, quoted: string): boolean {
  const shown = new Set(wordsOnly(outline).split(' '));
  const words = wordsOnly(quoted).split(' ');
  return words.filter(word => shown.has(word)).length * 2 >= words.length;
}

export const capReportedIssues: Stage = report => {
  // Where a check has failed already, the issue is mostly about that, and is often filed a step too early.
  if (!killSwitchEnabled('NOTE_CONTRADICTION_FLOOR') || runStatusOf(report) === 'failed') return;
  for (const { severity, category = '', title, stepIndex = 0 } of report.run.reportedIssues) {
    if (!reportedIssueCapsPassedRun(severity, category)) continue;
    const own = report.step(stepIndex);
    // Steps that were left out show nothing.
    const isShown = own && statusOf(own) !== 'skipped';
    const step = isShown ? own : report.steps.findLast(each => statusOf(each) === 'passed');
    if (!step || statusOf(step) !== 'passed') continue;
    const because = `A ${severity}-severity issue was reported during this run ("${title}"); verdict capped to warning.`;
    step.rulings.push({ by: 'capReportedIssues', atMost: 'warning', because });
  }
};
