// Whether a value that a claim tells of is the one that the pages showed. What a claim means is for the judge to weigh:
// rules over its words have refused true defects, and those are never mended.
import type { EvidenceAction } from '../../contracts/loop.ts';
import { type OutlineNode, readOutline } from '../../reading/outline.ts';
import { textOf, unifyQuotes } from '../../reading/words.ts';
import type { ClaimArgs } from './claimText.ts';
import { READERS } from './interactions.ts';
import type { Refutation } from './rule.ts';
import { findMadeUp, findMadeUpNumbers } from './wrongValues.ts';

/** What the browser recorded. */
export interface Facts {
  /** All of this run, oldest first. */
  actions: readonly EvidenceAction[];
  /** Outline of the page as it is now; absent when there is none to go by. */
  page?: string;
  /** Outlines of all pages that the agent has seen; absent when they cannot be read. */
  seenPages?: readonly string[];
}

export function refuteClaim(args: ClaimArgs, facts: Facts): Refutation | undefined {
  const claim = claimOf(args);
  return findUnseenNumber(claim, facts) ?? findMadeUpQuotes(claim, facts);
}

/** Longer ones say nothing new. */
const LONGEST_CLAIM = 6000;

/** What the agent says is wrong, in the form in which the rules read it. Its steps name what is in order. */
export const claimOf = ({ title, description, obstacle }: ClaimArgs): string =>
  unifyQuotes([title, description, obstacle].map(textOf).filter(Boolean).join('.\n')).slice(0, LONGEST_CLAIM);

/** Nobody quotes what stands at the end of a text of many pages. */
const LONGEST_TEXT = 20_000;
const withoutRest = (node: OutlineNode): OutlineNode =>
  node.text.length > LONGEST_TEXT ? { ...node, text: node.text.slice(0, LONGEST_TEXT) } : node;

function findUnseenNumber(claim: string, { actions, page = '', seenPages }: Facts): Refutation | undefined {
  if (!seenPages) return undefined;
  const pages = [readOutline(page).map(withoutRest), ...seenPages.map(readOutline)];
  return findMadeUpNumbers(claim, pages, recordedTexts(actions));
}

/** A page with less text is still loading, or is drawn rather than written. */
const SHORTEST_PAGE = 40;

/** Texts that no page of the session has shown, though the claim quotes them as shown. */
function findMadeUpQuotes(claim: string, { actions, page = '', seenPages }: Facts): Refutation | undefined {
  const isReadable =
    seenPages && page.length >= SHORTEST_PAGE && !actions.some(({ toolName }) => READERS.has(toolName));
  if (!isReadable) return undefined;
  const { quotes } = findMadeUp(claim, [page, recordedTexts(actions), ...seenPages].map(readOutline));
  if (quotes.length === 0) return undefined;
  return {
    reason: 'visible_quote_unconfirmed',
    isAbsence: true,
    instruction: `The issue says that the page shows ${quotes.map(quote => `"${quote}"`).join(' and ')}, but no page of this session has shown that. Read the page, and report only what it shows, word for word.`,
  };
}

/** Dialogs of the browser, messages that went by, answers of servers and errors of scripts stand in no outline. */
const recordedTexts = (actions: readonly EvidenceAction[]): string =>
  actions
    .flatMap(({ changes = [], error = '', events: { recentWrites, consoleErrors, pageErrors } = {} }) => [
      ...changes.map(({ name }) => name),
      error,
      ...(recentWrites ?? []).map(({ status }) => `${status}`),
      ...(consoleErrors ?? []).map(({ text }) => text),
      ...(pageErrors ?? []).map(({ message }) => message),
    ])
    .join('\n');
