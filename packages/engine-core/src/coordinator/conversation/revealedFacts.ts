// What agents found out about the app beside their findings, such as a wall that no other agent would pass.
import type { ChatSession } from '@zorvanta/shared-types';
import type { LedgerFact } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';

const MOST_FACTS = 20;
const MOST_MESSAGE_CHARS = 160;

/** Results tell them word for word, so they are missing only from a conversation that was summarised. */
export function recallRevealedFacts(
  { chat }: Pick<LeadAgent, 'chat'>,
  { summarizedUpToMessageId }: Pick<ChatSession, 'summarizedUpToMessageId'>,
): string | undefined {
  const facts = [...new Set(chat.revealedFacts.map(describe))].slice(-MOST_FACTS);
  if (!summarizedUpToMessageId || facts.length === 0) return undefined;
  return `## RUNTIME-REVEALED FACTS
Agents of this chat have met these; the app may have changed since. What is runtime_observed weighs more than the wording of any task; what is child_claimed is advice until somebody has seen it.
${facts.join('\n')}`;
}

function describe({ provenance, kind, childLabel, scope, message, data = {} }: LedgerFact): string {
  const details = ['capability', 'blockKind'].flatMap(name =>
    typeof data[name] === 'string' ? `${name}=${data[name]}` : [],
  );
  const fact = [`- [${provenance}] ${kind} from ${childLabel}`, ...details, `scope=${scope.join(',')}`];
  return `${fact.join(' ')}${message ? ` — ${message.slice(0, MOST_MESSAGE_CHARS)}` : ''}`;
}
