// What the judge of passes is told: each check and each action, what was done, and the pages that speak for it.
import { textWithInput, typedCredentialRole } from '@zorvanta/shared-types';
import { isSeeded } from '../../../accounts/browserProfile.ts';
import { signsInAs } from '../../../accounts/projectCredentials.ts';
import { bare, linesOfPage } from '../../../evidence/claims/evidenceLines.ts';
import type { PassedCheck, PassReview } from '../../../grading/judges/passReview.ts';
import { resolveTokens } from '../../../ground/textTokens.ts';
import { pinOf } from '../../../plans/pinnedValues.ts';
import { clipped } from '../../../reading/words.ts';
import { surfaceOf } from '../../../runtime/startState.ts';
import { canSee } from '../../evidence/observations.ts';
import { isReadable, pageOf } from '../../evidence/outlines.ts';
import { pageBeforeReload } from '../../evidence/reloads.ts';
import type { Look, PlanRun, StepFacts } from '../../planRun.ts';
import { type Claim, isCheck } from '../claims.ts';
import { keepsData } from '../keptData.ts';
import { type TypedText, typedTextsIn } from '../typedTexts.ts';
import { tellActions } from './toldActions.ts';
import { type SeenPage, tellPages, withoutMoves } from './toldPages.ts';

/** Its pages, oldest first, also those that are outdated by now: a message may have stood there only then. */
function looksFor(run: PlanRun, { isVerify, index, looks }: StepFacts): readonly Look[] {
  if (isVerify) return looks;
  // "Open the shop" is done before anybody begins: only the first page speaks for it.
  if (firstPage(run) && run.looks.every(({ step = 0 }) => step > index)) return [];
  // Of an action step, the page that it has left, for as long as nobody did anything else. Who has never begun it has seen
  // only others.
  const left = run.looks.findLast(({ step }) => step === index) ?? run.looks.at(-1);
  return left ? run.looks.filter(({ epoch }) => epoch === left.epoch) : [];
}

export async function buildReview(
  run: PlanRun,
  claims: readonly (Claim & { reply?: string })[],
): Promise<PassReview> {
  const asked = claims.map(claim => {
    const question = askedOf(run, claim);
    const looks = looksFor(run, claim.step.facts);
    const left = pageBeforeReload(run, claim.step.facts, looks);
    const about = [question.check, question.expected, question.step].join(' ');
    const before = pageBefore(run, left ? [left] : looks);
    const { start, entered } = isCheck(claim) ? earlierScreen(run, looks, about) : {};
    const actionsSince = before && ((left ?? looks.at(-1))?.epoch ?? 0) - (before.epoch ?? 0);
    const own = looks.length > 0 ? pagesOf(run, looks, claim) : [firstPage(run) ?? []].flat();
    const pages = left ? withLeft(own, left) : own;
    return { question: { ...question, actionsSince, entered }, about, start, before, own: pages };
  });
  const { pages, pictures, views } = await tellPages(asked);
  const checks = asked.map(({ question }, index) => ({
    ...question,
    pages: views[index]!.own,
    toldOn: views[index]!.toldOn,
    before: views[index]!.before,
    start: views[index]!.start,
    isRevisited: wasRevisited(run, claims[index]!.step.facts),
  }));
  const actions = tellActions(run, asked.map(({ about }) => about).join('\n'));
  const isPhone = surfaceOf(run.session).isMobile;
  const kept = { keepsData: keepsData(run), keepsSignIn: keepsData(run) || isSeeded(run.session.config) };
  return { pages, pictures, actions, checks, isPhone, ...kept, hasRunBefore: run.hasRunBefore };
}

/** A message may have stood on another page of that time. */
function withLeft(pages: readonly SeenPage[], left: Look): SeenPage[] {
  const isLater = ({ epoch = 0 }: SeenPage) => epoch > left.epoch;
  return [
    ...pages.filter(page => !isLater(page) && page.outline !== left.outline),
    { ...left, picture: undefined, isLeft: true },
    ...pages.filter(isLater),
  ];
}

/** The judge has to see where it is cut, as he does in what was typed. */
const LONGEST_ACTION = 380;

function askedOf(
  { tokenValues, steps }: PlanRun,
  { step: { facts }, grade, isFailed, doubts, reply }: Claim & { reply?: string },
): Omit<PassedCheck, 'pages' | 'toldOn'> {
  const step = resolveTokens(facts.step.text, tokenValues);
  const action = clipped(resolveTokens(textWithInput(facts.step), tokenValues), LONGEST_ACTION);
  // For one run it may be another one than the text says.
  const role = typedCredentialRole(facts.step);
  const account = role ? ` (as the account "${role}")` : '';
  return {
    check: grade
      ? resolveTokens(grade.criterion!.check, tokenValues)
      : `Step ${facts.index}: ${action}${account}`,
    isAction: !grade,
    // Later ones are part of the test, whatever they are called.
    isPreparation: steps.slice(0, facts.index).every(({ step: { type } }) => type === 'setup'),
    isFailed,
    expected: pinOf(grade?.criterion, tokenValues),
    step: `${facts.index}. ${step}`,
    doubts,
    reply,
  };
}

function wasRevisited({ looks }: PlanRun, { isVerify, index, looks: own }: StepFacts): boolean {
  const [first, last] = [own[0], own.at(-1)];
  if (!isVerify || !first || !last) return false;
  const between = looks.slice(looks.indexOf(first), looks.indexOf(last));
  return between.some(({ step = 0, epoch }) => step > index && epoch > first.epoch);
}

/** Of a check the latest picture belongs to it: white letters on white are in every outline. */
function pagesOf(run: PlanRun, looks: readonly Look[], claim: Claim): SeenPage[] {
  const pictured = canSee(run) ? looks.findLast(({ picture }) => picture) : undefined;
  const isWhole = pageOf({ looks }) !== undefined;
  if (pictured && !isWhole && !isToldInParts(looks)) return [pictured];
  const pages: SeenPage[] = looks
    .filter((look, place) => look.outline && !isToldAgain(look, looks.slice(place + 1)))
    .map(({ picture: _, ...page }) => page);
  const last = pages.at(-1);
  const isWanted = isCheck(claim) || !isWhole;
  if (!isWanted || !last || !pictured || pictured.epoch !== looks.at(-1)!.epoch) return pages;
  const { picture, epoch } = pictured;
  return [...pages.slice(0, -1), { ...last, picture, epoch }];
}

/** Nobody has read all of the page, but what came and changed on it is known. */
const isToldInParts = (looks: readonly Look[]): boolean =>
  looks.some(({ outline, outlineKind }) => outline && outlineKind === 'incremental') &&
  !looks.some(({ unread, canvasDominant }) => unread || canvasDominant);

/** What changed on a page says nothing more when the whole of it, seen later, says the same. */
function isToldAgain({ outline, outlineKind }: Look, later: readonly Look[]): boolean {
  const page = outlineKind === 'incremental' && later.find(isReadable);
  if (!page) return false;
  const told = new Set(linesOfPage(page.outline).map(bare));
  return linesOfPage(withoutMoves(outline))
    .map(line => bare(line).replace(ENDED_STATES, ''))
    .every(line => told.has(line) || line.startsWith('[') || line.endsWith('now gone)'));
}
/** A whole page says so by leaving the state out. */
const ENDED_STATES = / \[(?:not \w+|enabled|shown)\]/g;

/**
 * What an earlier run has left may read like what was to come, and the same screen from before tells which it is: as it was
 * before the entry that the check names was made, or else when the test began. Where earlier runs have made entries, one
 * that is only meant counts as well.
 */
function earlierScreen(
  run: PlanRun,
  looks: readonly Look[],
  about: string,
): { start?: SeenPage; entered?: string } {
  const last = looks.at(-1);
  if (!last?.epoch) return {};
  const isSince = ({ before }: TypedText) => !before.includes(last);
  const named = typedTextsIn(run, about).find(isSince);
  const first = firstPage(run) ?? [];
  const start = named ? undefined : mostAlike(last, [first].flat());
  if (start) return { start };
  // Who is signed in stands on most pages.
  const isAccount = ({ text }: TypedText) => run.accounts.some(account => signsInAs(account, text));
  const meant = typedTextsIn(run, last.outline).findLast(typed => isSince(typed) && !isAccount(typed));
  const entry = named ?? (run.hasRunBefore && meant);
  if (!entry) return {};
  return { start: mostAlike(last, [first, entry.before.filter(isReadable)].flat()), entered: entry.text };
}

/** What an entry that has come or gone since may take up. */
const ENTRY_LINES = 3;

/**
 * The latest look at the same screen. Other screens have the same menus, but less in common with it, and the next page of a
 * long list has another address.
 */
function mostAlike({ outline, url }: Look, pages: readonly SeenPage[]): SeenPage | undefined {
  const now = new Set(linesOfPage(outline).map(bare));
  const alike = pages.flatMap(page => {
    const lines = linesOfPage(page.outline).map(bare);
    const common = lines.filter(line => now.has(line)).length;
    return common > lines.length / 2 ? { page, common } : [];
  });
  const there = alike.filter(({ page }) => page.url === url);
  const candidates = there.length > 0 ? there : alike;
  const most = Math.max(...candidates.map(({ common }) => common));
  const nearest = candidates.findLast(({ common }) => common >= most - ENTRY_LINES)?.page;
  return nearest && { ...nearest, picture: undefined };
}

/** What has changed can only be told by both. */
function pageBefore(run: PlanRun, looks: readonly Look[]): SeenPage | undefined {
  const { epoch = 0 } = looks.at(-1) ?? {};
  if (epoch === 0) return undefined;
  const earlier = run.looks.filter(look => look.epoch < epoch);
  // A page that draws itself was another one only in its picture.
  const last = pageOf({ looks })
    ? earlier.findLast(isReadable)
    : canSee(run) && earlier.findLast(({ picture }) => picture);
  if (last) return pageOf({ looks }) ? { ...last, picture: undefined } : last;
  return firstPage(run);
}

function firstPage({ startPage }: PlanRun): SeenPage | undefined {
  const { url, pageSnapshot: outline, goesOn } = startPage ?? {};
  return outline ? { url, outline, goesOn } : undefined;
}
