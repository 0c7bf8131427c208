// Whether facts speak against a claim of a defect. What a rule does not understand passes: a defect that is refused is
// never mended. Every refusal tells the fact, so that an honest agent can say why the claim holds all the same.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { type OutlineNode, readOutline } from '../../reading/outline.ts';
import { mentions, textOf, unifyQuotes } from '../../reading/words.ts';
import type { ClaimArgs } from './claimText.ts';
import { confirmsFailure, findPrerequisite, findUndone, findUnseenFailure, scriptErrorsIn } from './deeds.ts';
import { denialOf } from './denials.ts';
import { findDeniedEffect } from './effects.ts';
import { findFilledPlace } from './emptyPlaces.ts';
import { findLostThing, findOwnDoing } from './lostThings.ts';
import { findPresentThing } from './missingThings.ts';
import { findStaleValue } from './oldStates.ts';
import { findShownDetail } from './shownDetails.ts';
import { findMadeUp, findRightSum, findRightValue } from './shownValues.ts';

export interface Refutation {
  reason: string;
  instruction: string;
  /** Whether another report of the same shows that its author has taken notice. Absent when there is no need to. */
  isKnownTo?: (claim: string) => boolean;
}

export interface Facts {
  /** All of this run, oldest first. */
  actions: readonly EvidenceAction[];
  /** Outline of the page as it is now; absent when there is none to go by. */
  page?: string;
  /** Outlines of all pages that the agent has seen; absent when they cannot be read. */
  seenPages?: readonly string[];
}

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

export function refuteClaim(
  args: ClaimArgs,
  { actions, page = '', seenPages }: Facts,
): Refutation | undefined {
  const claim = claimOf(args);
  const nodes = readOutline(page).map(withoutRest);
  return (
    findPrerequisite(claim, actions) ??
    findUndone(claim, actions, nodes) ??
    findUnseenFailure(claim, actions, [page, ...(seenPages ?? [])].join('\n')) ??
    findRightSum(claim) ??
    findRightValue(claim, nodes, seenPages?.map(readOutline)) ??
    findStaleValue(claim, actions, nodes) ??
    (confirmsFailure(claim, actions) ? undefined : findDeniedEffect(claim, actions, nodes)) ??
    findPresentContent(claim, nodes) ??
    findLostThing(claim, actions, nodes) ??
    findOwnDoing(claim, actions) ??
    (seenPages && findMadeUpNumber(claim, [nodes, ...seenPages.map(readOutline)]))
  );
}

/** Dialogs of the browser, messages that went by and errors of scripts stand in no outline. */
const passingTexts = (actions: readonly EvidenceAction[]): string =>
  [
    ...actions.flatMap(({ changes = [] }) => changes.map(({ name }) => name)),
    ...scriptErrorsIn(actions),
  ].join('\n');

/** A page with less text is still loading, or is drawn rather than written. */
const SHORTEST_PAGE = 40;
/** They read what no outline shows. */
const READERS: ReadonlySet<string> = new Set(['run_js', 'http_request']);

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
    instruction: `The issue says that the page shows ${quotes.map(quote => `"${quote}"`).join(' and ')}, but no page of this session has shown that. Read the page, and report only what it shows, word for word.`,
  };
}

/** Content that a claim calls missing or empty and that the page shows. */
export const findPresentContent = (claim: string, page: readonly OutlineNode[]): Refutation | undefined =>
  findPresentThing(claim, page) ?? findFilledPlace(claim, page) ?? findShownDetail(claim, page);

function findMadeUpNumber(claim: string, pages: readonly (readonly OutlineNode[])[]): Refutation | undefined {
  const { numbers } = findMadeUp(claim, pages);
  if (numbers.length === 0) return undefined;
  return {
    reason: 'amount_never_shown',
    instruction: `The issue says that the page shows ${numbers.join(' and ')}, but no page of this session has shown that. Read the page, and report only what it shows, exactly as it stands there.`,
    isKnownTo: text => !numbers.some(number => mentions(text, number)),
  };
}
