// What a child's end tells besides its findings: facts about the app, and barriers that no other child would pass.
import type { RevealedFact } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../contracts/explorer.ts';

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

/** The site itself let no test in. */
export const isTerminalAccessBlock = (
  result: Pick<ExplorerResult, 'status' | 'blockKind'> | undefined,
): boolean => result?.status === 'blocked' && isTerminalAccessBlockKind(result.blockKind);

const isTerminalAccessBlockKind = (kind: string | undefined): boolean =>
  kind === 'captcha' || kind === 'cloudflare' || kind === 'credentials';

/** Arguments of an "Agent Blocked" card. */
interface AgentBlockedArgs {
  obstacle: string;
  attempted: string;
  question: string;
  reason: 'captcha_gated' | 'credentials_rejected' | 'cloudflare_challenge';
}

/** The summary is the message of the browser's own error, which names the host. */
export function agentBlockedArgsFromResult(
  result: Pick<ExplorerResult, 'blockKind' | 'summary'>,
): AgentBlockedArgs {
  const question = result.summary?.trim() ?? '';
  const hostIn = (pattern: RegExp) => pattern.exec(question)?.[1];
  if (result.blockKind === 'captcha') {
    const host = hostIn(/^(\S+)\s+is gated by/i);
    const attempted = host ? `Complete the form on ${host}` : 'Complete the gated form';
    return { obstacle: 'CAPTCHA-gated flow', attempted, question, reason: 'captcha_gated' };
  }
  if (result.blockKind === 'credentials') {
    const host = hostIn(/credentials provided for (\S+) were rejected/i);
    const attempted = host ? `Log in to ${host}` : 'Log in with the saved credentials';
    return { obstacle: 'Credentials rejected', attempted, question, reason: 'credentials_rejected' };
  }
  const host = hostIn(/^(\S+)\s+is behind Cloudflare/i);
  const attempted = host ? `Load ${host}` : 'Load the target site';
  return { obstacle: 'Cloudflare anti-bot challenge', attempted, question, reason: 'cloudflare_challenge' };
}
