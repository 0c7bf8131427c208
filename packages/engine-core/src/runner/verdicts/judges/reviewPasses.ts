// Before a run passes, somebody who has not heard its agent compares all checks with the pages: in one question, because
// most plans name no values, and a rule cannot tell whether "the other task stays open". No silence passes.
import {
  type Contradiction,
  findContradictedPasses,
  REVIEW_TIMEOUT_MS,
} from '../../../grading/judges/passReview.ts';
import { pinOf } from '../../../plans/pinnedValues.ts';
import { expectationOf } from '../../../plans/planCriteria.ts';
import { looksIn } from '../../../reading/appearance.ts';
import { wordsOnly } from '../../../reading/words.ts';
import { wasToldFor } from '../../evidence/toldTexts.ts';
import { ownNotes, type PlanRun } from '../../planRun.ts';
import { askToLookAgain, type Objection } from '../askToLook.ts';
import { breathe } from '../breathe.ts';
import { isProvenOnPage } from '../provenOnPage.ts';
import {
  asSentence,
  type Grade,
  type Report,
  refuse,
  type SendBack,
  type Stage,
  type StepReport,
} from '../report.ts';
import { numbersOf, statusOf } from '../rulings.ts';
import { showsValue } from '../seenTexts.ts';
import { refusalsBefore } from '../serverErrors.ts';
import { askOnce } from './askOnce.ts';
import { buildReview, looksFor, type Pass, pagesOf } from './passQuestion.ts';

interface Notes {
  /** Once a report has come back: the checks that the pages bear out, and those that it came back for. */
  cleared: ReadonlySet<string>;
  doubted: ReadonlyMap<string, string>;
  isUnanswered: boolean;
  /** What nobody could judge, with the reason in a clause for people. */
  obstacles: ReadonlyMap<string, string>;
}

/** By the step's number and the check's own. */
const notes = ownNotes(
  (): Notes => ({ cleared: new Set(), doubted: new Map(), isUnanswered: false, obstacles: new Map() }),
);

const keyOf = ({ facts }: StepReport, { result }: Grade): string => `${facts.index}.${result.criterionIndex}`;

export const reviewPasses: Stage = async report => {
  // Whoever runs agents without judges wants none here either.
  if (!report.run.runtime.baseDeps.supervisorService) return leaveObjections(report);
  const objections = await objectionsTo(report, 'first');
  const obstacles = await findObstacles(report);
  Object.assign(notes(report.run), { isUnanswered: !objections, obstacles });
  for (const reason of new Set(obstacles.values())) {
    const open = passesOf(report).filter(({ step, grade }) => obstacles.get(keyOf(step, grade)) === reason);
    await leaveUncompared(report, open, reason);
  }
  return objections && raise(report, objections);
};

/** Who was overloaded may be free again by now. */
export const reviewUnanswered: Stage = async report => {
  const { run } = report;
  if (!notes(run).isUnanswered) return undefined;
  const objections = await objectionsTo(report, 'second');
  if (objections) return raise(report, objections);
  const { obstacles } = notes(run);
  const open = passesOf(report).filter(({ step, grade }) => !obstacles.has(keyOf(step, grade)));
  await leaveUncompared(report, open, 'the model that does it gave no usable answer');
  return undefined;
};

/** Nothing when the judge gives no usable answer. */
async function objectionsTo(report: Report, attempt: string): Promise<Objection[] | undefined> {
  const { run } = report;
  const passes = passesOf(report).filter(pass => pagesOf(run, pass).length > 0);
  if (passes.length === 0) return [];
  const { model, secrets } = run.runtime;
  const { pictures, ...texts } = await buildReview(run, passes);
  const question = { ...secrets.hideIn(texts), pictures };
  const found = await askOnce(
    run,
    JSON.stringify([attempt, question]),
    meter => findContradictedPasses({ model, abortSignal: run.signal, meter }, question),
    REVIEW_TIMEOUT_MS,
  );
  return found?.flatMap(({ index, ...contradiction }) => {
    const pass = passes[index]!;
    // Without a line that speaks against it, what a rule has found there counts more.
    const isOutweighed = !contradiction.fact && isProven(run, pass);
    const refusals = refusalsBefore(run, pass.step.facts);
    return isOutweighed ? [] : { ...pass, ...objectionOf(contradiction, refusals) };
  });
}

async function findObstacles(report: Report): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  for (const pass of passesOf(report)) {
    await breathe();
    const reason = obstacleTo(report.run, pass);
    if (reason) found.set(keyOf(pass.step, pass.grade), reason);
  }
  return found;
}

function obstacleTo(run: PlanRun, pass: Pass): string | undefined {
  const pages = pagesOf(run, pass);
  if (pages.length === 0) return 'no page could be read';
  const criterion = pass.grade.criterion!;
  const looks = looksIn(criterion.check);
  if (looks.length === 0 || pages.some(({ picture }) => picture)) return undefined;
  if (showsValue(run, pass.step.facts, criterion)) return undefined;
  // "The black mug is listed" needs no picture where the page names a black mug.
  const told = ` ${pages.map(({ outline }) => wordsOnly(outline)).join(' ')} `;
  const isTold = looks.every(look => told.includes(` ${wordsOnly(look)} `));
  return isTold ? undefined : 'it takes a picture to tell';
}

function passesOf({ run, steps }: Report): Pass[] {
  const { cleared, doubted } = notes(run);
  return steps.flatMap(step => {
    const looks = looksFor(run, step.facts);
    const grades = step.facts.isVerify ? step.grades : expectationIn(step);
    return grades.flatMap(grade => {
      const { criterion, result } = grade;
      const key = keyOf(step, grade);
      return criterion && result.passed && !result.unauthored && !cleared.has(key)
        ? { step, grade, looks, isInsisting: doubted.has(key) }
        : [];
    });
  });
}

/** What an action step wants to see has no grade of its own. */
function expectationIn(step: StepReport): Grade[] {
  const check = statusOf(step) === 'passed' && expectationOf(step.facts.step);
  if (!check) return [];
  const said = { passed: true, note: undefined, observed: undefined };
  return [{ criterion: { check }, reference: '', said, result: { ...said, check, strict: true } }];
}

const isProven = (run: PlanRun, { step, grade, looks }: Pass): boolean =>
  !grade.objection &&
  refusalsBefore(run, step.facts).length === 0 &&
  isProvenOnPage(run, looks, grade.criterion!);

function objectionOf(
  { fact, reason }: Pick<Contradiction, 'fact' | 'reason'>,
  refusals: readonly string[],
): Pick<Objection, 'problem' | 'advice'> {
  const found = fact.trim() ? `the page shows ${quoteLine(fact)}` : 'no page bears it out';
  const problem = [found, reason, ...refusals]
    .map(text => text.trim().replace(/[.:]$/, ''))
    .filter(Boolean)
    .join(': ');
  return { problem, ...(refusals.length > 0 && { advice: 'load the page anew with `navigate` first' }) };
}

/** The kinds of its boxes tell people nothing, while a control is known by its own. */
function quoteLine(line: string): string {
  const text = line
    .trim()
    .replace(/^- /, '')
    .replace(/(^|\| )(?:(?:group|row|listitem): )?[a-z]+: /g, '$1');
  return text.includes('"') ? text : `"${text}"`;
}

function raise(report: Report, objections: readonly Objection[]): SendBack | undefined {
  if (objections.length === 0) return undefined;
  if (report.maySendBack('pages_say_otherwise')) {
    const doubted = new Map(objections.map(({ step, grade, problem }) => [keyOf(step, grade), problem]));
    const asked = passesOf(report).map(({ step, grade }) => keyOf(step, grade));
    const { obstacles } = notes(report.run);
    const cleared = new Set(asked.filter(key => !doubted.has(key) && !obstacles.has(key)));
    Object.assign(notes(report.run), { doubted, cleared });
    return askToLookAgain('pages_say_otherwise', objections);
  }
  for (const { step, grade, problem } of objections) {
    const because = asSentence(problem);
    if (step.facts.isVerify) refuse(grade, 'reviewPasses', because);
    else step.rulings.push({ by: 'reviewPasses', atMost: 'failed', because });
  }
  return undefined;
}

// ---- Without an answer

const UNCOMPARED = 'not compared with the pages';

/** `reason` is a clause for people. */
async function leaveUncompared({ run }: Report, passes: readonly Pass[], reason: string): Promise<void> {
  const { doubted } = notes(run);
  const open: Pass[] = [];
  for (const pass of passes) {
    await breathe();
    if (!isProven(run, pass) && !wasTold(run, pass)) open.push(pass);
  }
  const bySteps = Map.groupBy(open, ({ step }) => step);
  const headline = `The checks of step(s) ${numbersOf([...bySteps.keys()])} were ${UNCOMPARED}, because ${reason}.`;
  for (const [step, own] of bySteps) {
    const texts = own.map(({ grade }) => {
      const problem = doubted.get(keyOf(step, grade)) ?? grade.objection;
      const check = grade.result.check.replace(/\.$/, '');
      return problem ? `${check} (${problem})` : check;
    });
    const because = `Passed by the agent alone and ${UNCOMPARED}, because ${reason}: ${texts.join('; ')}.`;
    step.rulings.push({ by: 'reviewPasses', atMost: 'warning', because, headline });
    // No later run shall expect what nobody has compared.
    for (const { grade } of own) delete grade.result.groundingObservation;
  }
}

/** By a file, a mail or an answer of the server, which no page shows. */
function wasTold(run: PlanRun, { step, grade }: Pass): boolean {
  const value = pinOf(grade.criterion, run.tokenTimestamp);
  return value !== undefined && wasToldFor(run, step.facts, value);
}

/** What only a judge could settle. */
function leaveObjections({ steps }: Report): undefined {
  for (const step of steps) {
    for (const { objection, result } of step.grades) {
      if (!objection || !result.passed) continue;
      const because = `Nobody has settled whether "${result.check}" holds: ${objection}.`;
      step.rulings.push({ by: 'reviewPasses', atMost: 'warning', because });
    }
  }
}
