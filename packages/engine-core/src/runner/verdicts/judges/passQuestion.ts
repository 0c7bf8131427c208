// What the judge of passes is told: each check, and the pages that speak for it.

import { bare, linesOfPage } from '../../../evidence/claims/evidenceLines.ts';
import type { PassedCheck, PassReview } from '../../../grading/judges/passReview.ts';
import { resolveTokens } from '../../../ground/textTokens.ts';
import { absentPinOf, pinOf } from '../../../plans/pinnedValues.ts';
import { needsEyes } from '../../../reading/appearance.ts';
import { canSee } from '../../evidence/observations.ts';
import { isReadable, pageOf } from '../../evidence/outlines.ts';
import type { Look, PlanRun, StepFacts } from '../../planRun.ts';
import type { Grade, StepReport } from '../report.ts';
import { refusalsBefore } from '../serverErrors.ts';
import { type SeenPage, tellPages, withoutMoves } from './toldPages.ts';

export interface Pass {
  step: StepReport;
  grade: Grade;
  /** Its pages, oldest first, also those that are outdated by now: a message may have stood there only then. */
  looks: readonly Look[];
  /** The agent has heard of an objection and stays with its word. */
  isInsisting: boolean;
}

/** Of an action step, the page that it has left, for as long as nobody did anything else. */
export function looksFor(run: PlanRun, { isVerify, index, looks }: StepFacts): readonly Look[] {
  if (isVerify) return looks;
  const left = run.looks.findLast(({ step }) => step === index);
  return run.looks.filter(({ epoch }) => epoch === left?.epoch);
}

export async function buildReview(run: PlanRun, passes: readonly Pass[]): Promise<PassReview> {
  const asked = passes.map(pass => {
    const question = askedOf(run, pass);
    const about = [question.check, question.expected, question.absent, question.step].join(' ');
    return { question, about, before: pageBefore(run, pass), own: pagesOf(run, pass) };
  });
  const shown = asked.flatMap(({ before, own }) => (before ? [before, ...own] : own));
  const pictures = [...new Set(shown.flatMap(({ picture }) => picture ?? []))];
  const { pages, views } = await tellPages(asked, pictures);
  const checks = asked.map(({ question, own }, index) => ({
    ...question,
    pages: views[index]!.own,
    before: views[index]!.before,
    isPictured: own.some(({ picture }) => picture),
    isRevisited: wasRevisited(run, passes[index]!),
  }));
  return { pages, pictures, checks };
}

const askedOf = (
  run: PlanRun,
  { step: { facts, note }, grade: { criterion, said, objection }, isInsisting }: Pass,
): Pick<
  PassedCheck,
  'check' | 'objection' | 'expected' | 'absent' | 'step' | 'action' | 'refusals' | 'reply'
> => ({
  check: resolveTokens(criterion!.check, run.tokenTimestamp),
  ...pinnedIn(run, criterion),
  step: resolveTokens(facts.step.text, run.tokenTimestamp),
  action: actionBefore(run, facts),
  objection,
  refusals: refusalsBefore(run, facts),
  ...(isInsisting && { reply: [said.note, said.observed, note].filter(Boolean).join(' ') }),
});

function pinnedIn(
  { tokenTimestamp }: PlanRun,
  criterion: Grade['criterion'],
): Pick<PassedCheck, 'expected' | 'absent'> {
  const absent = absentPinOf(criterion, tokenTimestamp);
  return absent ? { absent } : { expected: pinOf(criterion, tokenTimestamp) };
}

function actionBefore(
  { steps, tokenTimestamp }: PlanRun,
  { index, isVerify }: StepFacts,
): string | undefined {
  const last = isVerify ? steps.slice(0, index - 1).findLast(step => !step.isVerify) : undefined;
  return last && resolveTokens(last.step.text, tokenTimestamp);
}

function wasRevisited(run: PlanRun, { step: { facts }, looks }: Pass): boolean {
  const latest = run.looks.indexOf(looks.at(-1)!);
  return facts.isVerify && run.looks.slice(0, latest).some(({ step = 0 }) => step > facts.index);
}

export function pagesOf(run: PlanRun, { grade: { criterion }, looks }: Pass): SeenPage[] {
  const pictured = canSee(run) ? looks.findLast(({ picture }) => picture) : undefined;
  if (pictured && !pageOf({ looks })) return [pictured];
  const texts = looks.flatMap((look, place) => {
    const { url, outline, isChangedByAgent } = look;
    return outline && !isToldAgain(look, looks.slice(place + 1)) ? { url, outline, isChangedByAgent } : [];
  });
  const isCurrent = pictured?.epoch === looks.at(-1)?.epoch;
  // Its text has a page of its own, which other checks share.
  return pictured && isCurrent && needsEyes(criterion!.check)
    ? [...texts, { url: pictured.url, outline: '', picture: pictured.picture }]
    : texts;
}

/** What changed on a page says nothing more when the whole of it, seen later, says the same. */
function isToldAgain({ outline, outlineKind }: Look, later: readonly Look[]): boolean {
  const page = outlineKind === 'incremental' && later.find(isReadable);
  if (!page) return false;
  const told = new Set(linesOfPage(page.outline).map(bare));
  return linesOfPage(withoutMoves(outline))
    .map(bare)
    .every(line => told.has(line) || line.startsWith('['));
}

/** What has changed can only be told by both. */
function pageBefore({ looks, startPage }: PlanRun, pass: Pass): SeenPage | undefined {
  const { epoch = 0 } = pageOf(pass) ?? {};
  if (epoch === 0) return undefined;
  const last = looks.findLast(look => look.epoch < epoch && isReadable(look));
  const { url, outline = startPage?.pageSnapshot, isChangedByAgent } = last ?? { url: startPage?.url };
  return outline ? { url, outline, isChangedByAgent } : undefined;
}
