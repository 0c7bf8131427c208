// Whether recorded facts speak against a claim of a defect. What no rule understands passes: a defect that is refused is
// never mended. Every refusal tells the fact, so that an honest agent can say why the claim holds all the same.
//
// The words of this folder:
// - claim: what an agent says is wrong with the app, in its own words;
// - interaction: an action of the agent on the app itself, such as a click, but no look, wait or navigation;
// - change: one thing on the page that came, went or became another after an interaction;
// - effect: a change that the app made in answer, and no clock, advertisement or text that the agent typed;
// - denial: what a claim says did not come of an interaction: anything at all, a message, or something else;
// - to acknowledge a change: to tell of it, so that its author must have seen it.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { type OutlineNode, readOutline } from '../../reading/outline.ts';
import { textOf, unifyQuotes } from '../../reading/words.ts';
import type { ClaimArgs } from './claimText.ts';
import { denialOf } from './denials.ts';
import { interactionsIn, READERS } from './interactions.ts';
import type { Page, Refutation, Rule } from './rule.ts';
import { findDeniedEffect } from './rules/deniedEffects.ts';
import { findFilledPlace } from './rules/emptyPlaces.ts';
import { findUnseenFailure, scriptErrorsIn } from './rules/failedRequests.ts';
import { findPresentThing } from './rules/missingThings.ts';
import { findUnreadyControl, findUnusedControl } from './rules/unusedControls.ts';
import { findMadeUp, findMadeUpNumber, findRightSum } from './rules/wrongValues.ts';

/** The first one that objects is heard: it tells the agent most. */
const RULES: readonly Rule[] = [
  findUnreadyControl,
  findUnusedControl,
  findUnseenFailure,
  findRightSum,
  findDeniedEffect,
  (claim, { page }) => findPresentContent(claim, page),
  findMadeUpNumber,
];

/** What the browser recorded. */
export interface Facts {
  /** All of this run, oldest first. */
  actions: readonly EvidenceAction[];
  /** Outline of the page as it is now; absent when there is none to go by. */
  page?: string;
  /** Outlines of all pages that the agent has seen; absent when they cannot be read. */
  seenPages?: readonly string[];
}

export function refuteClaim(
  args: ClaimArgs,
  { actions, page = '', seenPages }: Facts,
): Refutation | undefined {
  const claim = claimOf(args);
  const evidence = {
    actions,
    interactions: interactionsIn(actions),
    page: readOutline(page).map(withoutRest),
    seenPages: seenPages?.map(readOutline),
    outlines: [page, ...(seenPages ?? [])].join('\n'),
  };
  for (const rule of RULES) {
    const refutation = rule(claim, evidence);
    if (refutation) return refutation;
  }
  return undefined;
}

/** Content that a claim calls missing or empty and that the page shows. */
export const findPresentContent = (claim: string, page: Page): Refutation | undefined =>
  findPresentThing(claim, page) ?? findFilledPlace(claim, page);

/** Whether a claim is about something that may only not be there yet. */
export const deniesSomething = (args: ClaimArgs): boolean => denialOf(claimOf(args)) !== undefined;

/** Longer ones say nothing new. */
const LONGEST_CLAIM = 6000;

/** What the agent says is wrong, in the form in which the rules read it. Its steps name what is in order. */
export const claimOf = ({ title, description, obstacle }: ClaimArgs): string =>
  unifyQuotes([title, description, obstacle].map(textOf).filter(Boolean).join('.\n')).slice(0, LONGEST_CLAIM);

/** Nobody denies what stands at the end of a text of many pages. */
const LONGEST_TEXT = 20_000;
const withoutRest = (node: OutlineNode): OutlineNode =>
  node.text.length > LONGEST_TEXT ? { ...node, text: node.text.slice(0, LONGEST_TEXT) } : node;

// ---- Made-up quotes

/** A page with less text is still loading, or is drawn rather than written. */
const SHORTEST_PAGE = 40;

/** Texts that no page of the session has shown, though the claim quotes them as shown. */
export function findMadeUpQuotes(
  args: ClaimArgs,
  { actions, page = '', seenPages }: Facts,
): Refutation | undefined {
  const isReadable =
    seenPages && page.length >= SHORTEST_PAGE && !actions.some(({ toolName }) => READERS.has(toolName));
  if (!isReadable) return undefined;
  const { quotes } = findMadeUp(claimOf(args), [page, passingTexts(actions), ...seenPages].map(readOutline));
  if (quotes.length === 0) return undefined;
  return {
    reason: 'visible_quote_unconfirmed',
    isAbsence: true,
    instruction: `The issue says that the page shows ${quotes.map(quote => `"${quote}"`).join(' and ')}, but no page of this session has shown that. Read the page, and report only what it shows, word for word.`,
  };
}

/** Dialogs of the browser, messages that went by and errors of scripts stand in no outline. */
const passingTexts = (actions: readonly EvidenceAction[]): string =>
  [
    ...actions.flatMap(({ changes = [] }) => changes.map(({ name }) => name)),
    ...scriptErrorsIn(actions),
  ].join('\n');
