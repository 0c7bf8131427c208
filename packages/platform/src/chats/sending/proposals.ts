// What to test next. The lead agent writes it into the journal at the end of a test, for whoever comes back later.
import type { SmartAction } from '@zorvanta/shared-types';
import { listJournal } from '../../projects/appKnowledge.ts';
import { getPlatform } from '../../services/platformServices.ts';

/** Turns without findings leave entries, too. */
const LATEST_ENTRIES = 20;

/** Those of the latest test that has any: what was proposed before it may be done by now. Nobody looks at settled issues again. */
export async function readProposals(projectId: string): Promise<readonly SmartAction[]> {
  const entries = await listJournal(projectId, { limit: LATEST_ENTRIES });
  const { smartActions = [] } = entries.find(entry => entry.smartActions?.length) ?? {};
  if (!smartActions.some(({ issue }) => issue)) return smartActions;
  const { issues } = getPlatform().data;
  const settled = await Promise.all(
    (['resolved', 'dismissed'] as const).map(status => issues.list({ projectId, status })),
  );
  const titles = new Set(settled.flat().map(({ title }) => title));
  return smartActions.filter(({ issue }) => !issue || !titles.has(issue));
}

const takenUp = new Map<string, SmartAction>();

/** It stands in the chat's message box now, and the user may still change it. */
export const takeUpProposal = (sessionId: string, proposal: SmartAction): void =>
  void takenUp.set(sessionId, proposal);

/** The journal entry that a message rests on. Its agent reads there what was found. */
export function entryBehind(sessionId: string, text: string): string | undefined {
  const proposal = takenUp.get(sessionId);
  takenUp.delete(sessionId);
  if (!proposal) return undefined;
  const [proposed, sent] = [proposal.prompt, text].map(inOneLine) as [string, string];
  return proposed.includes(sent) || sent.includes(proposed) ? proposal.entryId : undefined;
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase();
