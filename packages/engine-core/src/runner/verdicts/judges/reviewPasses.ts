// Before a run passes, somebody who has not heard its agent compares all checks with the pages: in one question, because
// most plans name no values, and a rule cannot tell whether "the other task stays open".
import {
  type Contradiction,
  findContradictedPasses,
  type PassedCheck,
  type PassReview,
  REVIEW_TIMEOUT_MS,
} from '../../../grading/judges/passReview.ts';
import { pinOf } from '../../../plans/pinnedValues.ts';
import { resolveTokens } from '../../../textTokens.ts';
import { isReadable, pageOf } from '../../evidence/outlines.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../../planRun.ts';
import { askToLookAgain, type Objection } from '../askToLook.ts';
import { type Grade, refuse, type Stage, type StepReport } from '../report.ts';
import { runStatusOf } from '../rulings.ts';
import { askOnce } from './askOnce.ts';
import { type SeenPage, tellPages } from './toldPages.ts';

interface Pass {
  step: StepReport;
  grade: Grade;
}

/** The checks that a report was sent back for, by the step's number and their own. */
const notes = ownNotes((): { doubted?: ReadonlySet<string> } => ({}));

const keyOf = ({ step, grade }: Pass): string => `${step.facts.index}.${grade.result.criterionIndex}`;

export const reviewPasses: Stage = async report => {
  const { run } = report;
  // Whoever runs agents without judges wants none here either.
  if (!run.runtime.baseDeps.supervisorService || runStatusOf(report) === 'failed') return undefined;
  const { doubted } = notes(run);
  const passes = report.steps
    .flatMap(step => step.grades.map(grade => ({ step, grade })))
    .filter(pass => canBeJudged(run, pass) && (doubted?.has(keyOf(pass)) ?? true));
  const objections = await objectionsTo(run, passes, doubted !== undefined);
  if (objections.length === 0) return undefined;
  if (report.maySendBack('pages_say_otherwise')) {
    notes(run).doubted = new Set(objections.map(keyOf));
    return askToLookAgain('pages_say_otherwise', objections);
  }
  for (const { grade, problem } of objections) {
    refuse(grade, 'reviewPasses', `Reported passed, but ${problem}.`);
  }
  return undefined;
};

const canBeJudged = (run: PlanRun, { step: { facts }, grade: { criterion, result } }: Pass): boolean =>
  !!criterion && result.passed && !result.unauthored && facts.isVerify && pagesOf(run, facts).length > 0;

async function objectionsTo(
  run: PlanRun,
  passes: readonly Pass[],
  isInsisting: boolean,
): Promise<Objection[]> {
  if (passes.length === 0) return [];
  const { model, secrets } = run.runtime;
  const { pictures, ...texts } = buildReview(run, passes, isInsisting);
  const question = { ...secrets.hideIn(texts), pictures };
  const found = await askOnce(
    run,
    JSON.stringify(question),
    meter => findContradictedPasses({ model, abortSignal: run.signal, meter }, question),
    REVIEW_TIMEOUT_MS,
  );
  return (found ?? []).map(each => ({ ...passes[each.index]!, problem: problemOf(each) }));
}

const problemOf = ({ fact, reason }: Contradiction): string =>
  [fact.trim() ? `the page says ${fact.trim().replace(/^- /, '')}` : 'no page bears it out', reason]
    .map(text => text.trim().replace(/[.:]$/, ''))
    .filter(Boolean)
    .join(': ');

// ---- The question

function buildReview(run: PlanRun, passes: readonly Pass[], isInsisting: boolean): PassReview {
  const asked = passes.map(pass => {
    const { facts } = pass.step;
    const question = askedOf(run, pass, isInsisting);
    const about = [question.check, question.expected, question.step].join(' ');
    return { question, about, before: pageBefore(run, facts), own: pagesOf(run, facts) };
  });
  const shown = asked.flatMap(({ before, own }) => (before ? [before, ...own] : own));
  const pictures = [...new Set(shown.flatMap(({ picture }) => picture ?? []))];
  const { pages, views } = tellPages(asked, pictures);
  const checks = asked.map(({ question, own }, index) => ({
    ...question,
    pages: views[index]!.own,
    before: views[index]!.before,
    isPictured: own.some(({ picture }) => picture),
    isRevisited: wasRevisited(run, passes[index]!.step.facts),
  }));
  return { pages, pictures, checks };
}

const askedOf = (
  { tokenTimestamp }: PlanRun,
  { step: { facts, note }, grade: { criterion, said } }: Pass,
  isInsisting: boolean,
): Pick<PassedCheck, 'check' | 'expected' | 'step' | 'reply'> => ({
  check: resolveTokens(criterion!.check, tokenTimestamp),
  expected: pinOf(criterion, tokenTimestamp),
  step: resolveTokens(facts.step.text, tokenTimestamp),
  ...(isInsisting && { reply: [said.note, said.observed, note].filter(Boolean).join(' ') }),
});

function wasRevisited({ looks }: PlanRun, { index, looks: own }: StepFacts): boolean {
  const latest = looks.indexOf(own.at(-1)!);
  return looks.slice(0, latest).some(({ step = 0 }) => step > index);
}

/** Oldest first, also those that are outdated by now: a message may have stood there only then. */
function pagesOf({ session }: PlanRun, step: StepFacts): SeenPage[] {
  if (pageOf(step)) {
    return step.looks.flatMap(({ url, outline }) => (outline ? { url, outline } : []));
  }
  // Then the model reads no pictures.
  const look = session.config.snapshotOnly ? undefined : step.looks.findLast(({ picture }) => picture);
  return look ? [look] : [];
}

/** What has changed can only be told by both. */
function pageBefore({ looks, startPage }: PlanRun, step: StepFacts): SeenPage | undefined {
  const { epoch = 0 } = pageOf(step) ?? {};
  if (epoch === 0) return undefined;
  const { url, outline = startPage?.pageSnapshot } = looks.findLast(
    look => look.epoch < epoch && isReadable(look),
  ) ?? { url: startPage?.url };
  return outline ? { url, outline } : undefined;
}
