// Before a run passes, somebody who has not heard its agent compares all that it claims with what the browser has recorded.
// Only here his answer becomes a ruling. No silence passes.
import {
  comparePasses,
  type Judgement,
  type PassReview,
  REVIEW_TIMEOUT_MS,
  type ReviewAnswer,
} from '../../../grading/judges/passReview.ts';
import { killSwitchDisabled } from '../../../ground/featureFlags.ts';
import { TAKES_A_HAND, UNLESS_COSTLY } from '../../../prompts/runner/run.ts';
import { surfaceOf } from '../../../runtime/startState.ts';
import { canSee } from '../../evidence/observations.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../../planRun.ts';
import { type Claim, claimsOf, failuresOf, isCheck } from '../claims.ts';
import { askAboutFailures, type Slip } from '../failures.ts';
import { asSentence, type Report, refuse, type SendBack, type Stage, type StepReport } from '../report.ts';
import { numbersOf, runStatusOf, statusOf } from '../rulings.ts';
import { askOnce } from './askOnce.ts';
import { buildReview } from './passQuestion.ts';

/**
 * What becomes of a claim: it holds, or there is a problem, or an earlier run has left nothing to test it with, or nobody can
 * tell. `doubt` is what another look may clear up, and `met` what speaks for a check that the agent has failed. Each in a clause
 * for people.
 */
type Finding =
  | { problem: string; isUndone?: boolean }
  | { usedUp: string }
  | { unknown: string; doubt?: string }
  | { met: string }
  | undefined;

/** By claim and what was seen for it: who looks again may find something else. */
const notes = ownNotes(() => ({
  cleared: new Set<string>(),
  doubted: new Map<string, string>(),
  /** What the agent was sent back for, actions included: silence does not settle it. */
  returned: new Set<string>(),
  /** An error that nobody has expected, and how many actions had been carried out by then. */
  trouble: { told: '', epoch: -1 },
}));

const nameOf = ({ step, grade }: Claim): string => `${step.facts.index}.${grade?.result.criterionIndex ?? 0}`;
const keyOf = (run: PlanRun, claim: Claim): string =>
  `${nameOf(claim)} ${run.looks.indexOf(claim.step.facts.looks.at(-1)!)}`;

export const reviewPasses: Stage = async report => {
  const { run } = report;
  const { cleared, doubted, returned } = notes(run);
  const passes = (await claimsOf(report)).filter(claim => !cleared.has(keyOf(run, claim)));
  const claims = [...passes, ...failuresOf(report)].toSorted(
    (one, other) => one.step.facts.index - other.step.facts.index,
  );
  const answers = await Promise.all(partsOf(claims).map(part => ask(run, part)));
  const findings = answers.flatMap(asked =>
    asked.part.map(claim => ({ claim, finding: findingOf(run, claim, asked) })),
  );
  const refuted = findings.flatMap(({ claim, finding }) =>
    finding && 'problem' in finding ? { claim, ...finding } : [],
  );
  const unseen = findings.flatMap(({ claim, finding }) =>
    finding && 'doubt' in finding && finding.doubt ? { claim, problem: finding.doubt } : [],
  );
  const usedUp = findings.flatMap(({ claim, finding }) =>
    finding && 'usedUp' in finding ? { claim, problem: finding.usedUp } : [],
  );
  if (usedUp.length > 0 && report.maySendBack('used_up')) return askForFreshOnes(usedUp);
  const met = findings.flatMap(({ claim: { step, grade }, finding }) =>
    finding && 'met' in finding ? { step, grade: grade!, reason: finding.met } : [],
  );
  if (met.length > 0 && report.maySendBack('failure_in_doubt')) return askAboutFailures(run, met);
  const doubtful = [...refuted, ...unseen];
  const told = answers.at(-1)?.answer?.trouble;
  if (told) notes(run).trouble = { told, epoch: run.epoch };
  // A run may have failed only because its agent did something else than the plan says.
  const slips = refuted.filter(({ claim }) => !isCheck(claim));
  const questioned = report.status === 'passed' ? doubtful : slips;
  if (questioned.length > 0 && report.maySendBack('pages_say_otherwise')) {
    for (const { claim, finding } of findings)
      if (!finding && !claim.isFailed) cleared.add(keyOf(run, claim));
    for (const { claim, problem } of refuted) doubted.set(nameOf(claim), problem);
    for (const { claim } of questioned) returned.add(nameOf(claim));
    return askToLookAgain(questioned, run);
  }
  for (const each of refuted) rule(each);
  report.headlines.push(...met.filter(({ step }) => !hasIssue(run, step)).map(tellDispute));
  const excused = new Set(usedUp.map(({ claim }) => claim.step));
  const isBroken =
    findings.some(({ claim, finding }) => claim.isFailed && !(finding && 'usedUp' in finding)) ||
    refuted.length > 0 ||
    report.steps.some(step => statusOf(step) === 'failed' && !excused.has(step));
  if (usedUp[0] && !isBroken) {
    report.untested = tellUsedUp(run, usedUp[0], excused);
    return undefined;
  }
  const open = findings.flatMap(({ claim, finding }) =>
    finding && 'unknown' in finding ? { claim, reason: finding.unknown } : [],
  );
  for (const [reason, group] of Map.groupBy(open, ({ reason }) => reason)) {
    leaveOpen(
      group.map(({ claim }) => claim),
      reason,
      doubted,
    );
  }
  tellTrouble(report);
  return undefined;
};

// ---- The question

/** A large model writes a line a second, and has to end in time. Some models take no more pictures at once, either. */
const MOST_CLAIMS = 10;

/** What speaks of one step stays together. */
function partsOf(claims: readonly Claim[]): Claim[][] {
  const parts: Claim[][] = [];
  for (const own of Map.groupBy(claims, ({ step }) => step).values()) {
    const last = parts.at(-1);
    if (last && last.length + own.length <= MOST_CLAIMS) last.push(...own);
    else parts.push([...own]);
  }
  return parts;
}

interface Asked {
  part: readonly Claim[];
  /** What the judge has said of each claim. Of those that nobody has compared there is nothing. */
  said: ReadonlyMap<Claim, Judgement>;
  /** None when the judge gave no usable answer, or nobody wants judges. */
  answer: ReviewAnswer | undefined;
}

const UNPROVEN = 'so far, nobody has named a line of its pages that bears it out';

/** Once more for what is open: who was overloaded may be free again by now, and of fewer checks nobody forgets one. */
async function ask(run: PlanRun, part: readonly Claim[]): Promise<Asked> {
  const said = new Map<Claim, Judgement>();
  let answer: ReviewAnswer | undefined;
  let open = run.runtime.baseDeps.supervisorService ? part : [];
  for (let round = 0; round < 2 && open.length > 0; round += 1) {
    const given = await askJudge(run, open, answer && UNPROVEN);
    if (!given) continue;
    for (const judgement of given.judgements) {
      const claim = open[judgement.index]!;
      if (!said.has(claim) && isCompared(claim, judgement)) said.set(claim, judgement);
    }
    answer ??= given;
    open = open.filter(claim => !claim.isFailed && !said.has(claim));
  }
  return { part, said, answer };
}

async function askJudge(
  run: PlanRun,
  claims: readonly Claim[],
  doubt?: string,
): Promise<ReviewAnswer | undefined> {
  const { model, secrets } = run.runtime;
  const { doubted } = notes(run);
  const asked = claims.map(claim => ({
    ...claim,
    doubts: [...claim.doubts, ...(doubt && isCheck(claim) ? [doubt] : [])],
    ...((doubted.has(nameOf(claim)) || isInsistedOn(run, claim)) && { reply: replyOf(claim) }),
  }));
  const { pictures, ...texts } = await buildReview(run, asked);
  const question: PassReview = { ...secrets.hideIn(texts), pictures };
  return askOnce(
    run,
    JSON.stringify(question),
    meter => comparePasses({ model, abortSignal: run.signal, meter }, question),
    REVIEW_TIMEOUT_MS,
  );
}

/** That something was done, the records tell. That it has come to anything, only a line of them. */
const isCompared = (claim: Claim, { verdict, fact }: Judgement): boolean =>
  verdict !== 'holds' || fact !== '' || !isCheck(claim);

/** The agent was asked about its failures, and has looked again. */
const isInsistedOn = ({ sentBack }: PlanRun, { isFailed = false }: Claim): boolean =>
  isFailed && sentBack.has('failure_in_doubt');

const replyOf = ({ step, grade }: Claim): string =>
  [...new Set([grade?.said.note, grade?.said.observed, step.note])].filter(Boolean).join(' ');

// ---- The answer

function findingOf(run: PlanRun, claim: Claim, { said: judgements, answer }: Asked): Finding {
  const { step, grade, doubts, lacking, isFailed } = claim;
  const said = judgements.get(claim);
  if (said?.verdict === 'used-up' && run.hasRunBefore)
    return { usedUp: said.reason.trim().replace(/\.$/, '') };
  if (isFailed)
    return grade && said?.verdict === 'holds' && said.fact ? { met: tellProblem(said) } : undefined;
  if (said?.verdict === 'contradicted') return { problem: tellProblem(said) };
  if (said?.verdict === 'not-tried') return { problem: tellProblem(said), isUndone: true };
  if (said && said.verdict !== 'holds') {
    const unknown = tellUnknown(said);
    return { unknown, doubt: unknown };
  }
  if (grade && !hasPage(run, step.facts)) return { unknown: 'no page could be read' };
  if (said) return undefined;
  const isWanted = run.runtime.baseDeps.supervisorService !== undefined;
  const needsAnswer = isCheck(claim) || notes(run).returned.has(nameOf(claim));
  const isOpen = doubts.length > 0 || (isWanted && needsAnswer);
  return isOpen ? { unknown: whyOpen(answer, isWanted), ...(lacking && { doubt: lacking }) } : undefined;
}

function whyOpen(answer: ReviewAnswer | undefined, isWanted: boolean): string {
  if (answer) return 'the model that does it has not found what the check wants to see';
  return isWanted ? 'the model that does it gave no usable answer' : 'there is nobody to do it';
}

const isOnPhone = ({ session }: PlanRun): boolean => surfaceOf(session).isMobile;

const hasPage = (run: PlanRun, { looks }: StepFacts): boolean =>
  looks.some(({ outline, picture }) => outline || (picture && canSee(run)));

function tellProblem({ verdict, fact, reason }: Judgement): string {
  const missing = verdict === 'not-tried' ? 'nobody has done it' : 'no page bears it out';
  const found = fact.trim() ? `${seenIn(fact)} ${quoteLine(fact)}` : missing;
  return [found, reason]
    .map(text => text.trim().replace(/[.:]$/, ''))
    .filter(Boolean)
    .join(': ');
}

const tellUnknown = ({ reason }: Judgement): string =>
  ['the pages do not tell it', reason.trim().replace(/\.$/, '')].filter(Boolean).join(': ');

/** Actions are numbered. */
const seenIn = (fact: string): string => (/^\d+\. /.test(fact.trim()) ? 'the agent did' : 'the page shows');

/** The kinds of its boxes tell people nothing, while a control is known by its own. */
function quoteLine(line: string): string {
  const text = line
    .trim()
    .replace(/^(?:-|\d+\.) /, '')
    .replace(/(^|\| )(?:(?:group|row|listitem): )?[a-z]+: /g, '$1')
    .replace(/\bgeneric (?=")/g, '');
  return text.includes('"') ? text : `"${text}"`;
}

// ---- What follows

interface Refuted {
  claim: Claim;
  problem: string;
  /** The judge says that the agent has not tried it. */
  isUndone?: boolean;
}

/** Too late to look what was there before. */
const ADD_ANOTHER = ` Where an entry may be one of an earlier run, add one more, ${UNLESS_COSTLY}, and see what that changes.`;

const nameIn = ({ step: { facts }, grade }: Claim): string =>
  `step ${facts.index}, ${grade ? `criterion ${grade.result.criterionIndex ?? `"${grade.result.check}"`}` : `"${facts.step.text}"`}`;

/** A voucher that works once would fail the plan every night, and nobody would notice the night on which the app breaks. */
const askForFreshOnes = (usedUp: readonly Refuted[]): SendBack => ({
  reason: 'used_up',
  response: {
    instruction: `An earlier run, or the time since, has used up what the plan needs — ${usedUp.map(({ claim, problem }) => `${nameIn(claim)}: ${problem}`).join('; ')}. Nothing passes or fails by that. Take a fresh one where the plan leaves it open, or bring it back by what the app offers, carry out the steps that depend on it again, and resubmit run_complete. Where neither can be done, end without a verdict, as the rules say.`,
  },
  returnTo: usedUp[0]!.claim.step.facts,
});

function askToLookAgain(refuted: readonly Refuted[], run: PlanRun): SendBack {
  const isPhone = isOnPhone(run);
  const anew = isPhone ? 'restart the app with `mobile_restart_app`' : 'load the page anew';
  const places = refuted.map(({ claim, problem }) => `${nameIn(claim)}: ${problem}`);
  return {
    reason: 'pages_say_otherwise',
    response: {
      offendingStepIndexes: [...new Set(refuted.map(({ claim }) => claim.step.facts.index))],
      instruction: `Your run_complete passes what the records of the browser do not bear out — ${places.join('; ')}. Call signal_step for the step first. An action that was not carried out as the plan says has to be carried out now, and has failed if the app has nothing that does it. Where the app was already as it is to make it, such as a switch, change that and ${anew} before. For a check, look at the app again where it shows that state. If it says that something is saved or kept, ${anew} first; what else is right only after that has failed. Then resubmit run_complete with what really stands there, letter by letter and in quotes. If the app shows something else than the plan expects, that step or criterion has failed.${run.hasRunBefore ? ADD_ANOTHER : ''}${isPhone ? ` ${TAKES_A_HAND}` : ''}`,
    },
    returnTo: refuted[0]!.claim.step.facts,
  };
}

/** Who takes what is used up for a fault of the app has mostly filed it as well. */
function tellUsedUp(
  run: PlanRun,
  { claim, problem }: Refuted,
  excused: ReadonlySet<StepReport>,
): Report['untested'] {
  const steps = [...excused].map(({ facts }) => facts.index);
  run.reportedIssues.splice(
    0,
    Infinity,
    ...run.reportedIssues.filter(({ stepIndex = 0 }) => !steps.includes(stepIndex)),
  );
  const { facts } = claim.step;
  return {
    step: facts,
    obstacle: `Step ${facts.index} could not be tested, because an earlier run, or the time since, has used up what it needs. ${asSentence(problem)}`,
    question: 'Change the plan so that every run has a fresh one, or bring it back in the app.',
  };
}

/** It has stood up to the page, so that the agent has more than its word. */
const hasIssue = ({ reportedIssues }: PlanRun, { facts }: StepReport): boolean =>
  reportedIssues.some(({ stepIndex }) => stepIndex === facts.index);

/**
 * The agent insists, and the judge still disagrees. It stays a failure: who asks about a release may never hear of a run
 * without a verdict.
 */
const tellDispute = ({ step, grade, reason }: Slip): string =>
  `In doubt: step ${step.facts.index} has failed by "${grade.result.check}", but ${reason}. Look at it yourself.`;

function rule({ claim: { step, grade }, problem, isUndone }: Refuted): void {
  const because = asSentence(problem);
  const { index } = step.facts;
  if (isUndone && step.reported !== 'skipped') {
    const headline = `Step ${index} was not carried out as the plan says: ${problem}.`;
    step.rulings.push({ by: 'reviewPasses', atMost: 'warning', because, headline, isOpen: true });
  } else if (grade) refuse(grade, 'reviewPasses', because);
  // Everybody can see that it was left out, but not that it was needed.
  else
    step.rulings.push({
      by: 'reviewPasses',
      atMost: step.reported === 'skipped' ? 'warning' : 'failed',
      because,
    });
}

const UNCOMPARED = 'not compared with the pages';

/** `reason` is a clause for people. */
function leaveOpen(claims: readonly Claim[], reason: string, doubted: ReadonlyMap<string, string>): void {
  const bySteps = Map.groupBy(claims, ({ step }) => step);
  const headline = `The checks of step(s) ${numbersOf([...bySteps.keys()])} were ${UNCOMPARED}, because ${reason}.`;
  for (const [step, own] of bySteps) {
    const texts = own.map(claim => {
      const check = (claim.grade?.result.check ?? step.facts.step.text).replace(/\.$/, '');
      // A doubt that the judge has uttered outlives his silence.
      const doubts = [doubted.get(nameOf(claim)) ?? [], claim.doubts].flat();
      return doubts.length > 0 ? `${check} (${doubts.join('; ')})` : check;
    });
    const because = `Passed by the agent alone and ${UNCOMPARED}, because ${reason}: ${texts.join('; ')}.`;
    // Then not even the agent's word speaks for the check.
    const isOpen = own.some(({ grade }) => grade?.isForgotten && grade.result.strict) || undefined;
    step.rulings.push({ by: 'reviewPasses', atMost: 'warning', because, headline, isOpen });
    // No later run shall expect what nobody has compared.
    for (const { grade } of own) delete grade?.result.groundingObservation;
  }
}

function tellTrouble(report: Report): void {
  const { told: error, epoch } = notes(report.run).trouble;
  const isGone = epoch !== report.run.epoch || killSwitchDisabled('TERMINAL_ERROR_FLOOR');
  if (isGone || runStatusOf(report) === 'failed') return;
  if (!report.summary.includes(error)) report.headlines.push(`Terminal error surfaced: "${error}".`);
  const step = report.steps.findLast(each => ['passed', 'warning'].includes(statusOf(each)));
  const because = `Terminal screen showed an error state the plan did not assert: "${error}". Verdict capped to warning.`;
  step?.rulings.push({ by: 'reviewPasses', atMost: 'warning', because });
}
