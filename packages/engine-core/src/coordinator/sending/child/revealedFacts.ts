// What a child's end tells besides its findings: facts about the app, and barriers that no other child would pass.
import type { RevealedFact } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../../contracts/explorer.ts';

const MAX_MESSAGE_CHARS = 500;

/** With the barrier that stopped the child; nothing when nothing was learned. */
export function revealedFactsFromExplorerResult(
  result: Pick<ExplorerResult, 'revealedFacts' | 'blockKind' | 'summary'> | undefined,
): RevealedFact[] | undefined {
  const { revealedFacts = [], blockKind, summary } = result ?? {};
  const isKnown = revealedFacts.some(({ kind, data }) => kind === 'block' && data?.blockKind === blockKind);
  const facts: RevealedFact[] = [...revealedFacts];
  if (blockKind && !isKnown) {
    facts.push({
      kind: 'block',
      provenance: 'runtime_observed',
      confidence: 'high',
      source: 'ExplorerResult.blockKind',
      ...(summary && { message: summary.slice(0, MAX_MESSAGE_CHARS) }),
      data: { blockKind },
    });
  }
  return facts.length > 0 ? facts : undefined;
}
