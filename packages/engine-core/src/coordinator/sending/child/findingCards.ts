// What an agent files stands in the chat at once, for the user to judge, and no end of the turn takes it away. When a
// findings card tells of it, it goes to the agent's steps.
import { type ChatMessage, newId } from '@zorvanta/shared-types';
import type { ChildState } from '../../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../../contracts/explorer.ts';
import type { AgentSessionEvents } from '../../../contracts/runtime.ts';
import { messageOf } from '../../../errors/errorText.ts';
import type { TypedEmitter } from '../../../ground/emitter.ts';
import { severityOf } from '../../../issues/issueFromCard.ts';
import { withDoubtNoted } from '../../../issues/unweighed.ts';
import { textOf } from '../../../reading/words.ts';
import type { LeadAgent } from '../../lead.ts';
import type { EnteredChild } from '../order.ts';
import { addLine } from './childEvents.ts';

const REPORT = 'report_issue';

/** Until the returned function is called. */
export const showFindings = (
  runtime: LeadAgent,
  { child, sender }: EnteredChild,
  agent: Pick<TypedEmitter<AgentSessionEvents>, 'on'>,
): (() => void) =>
  agent.on('message:added', ({ message: { actionName, actionArgs } }) => {
    const issueId = textOf(actionArgs?.issueId);
    if (actionName !== REPORT || !issueId) return;
    if (actionArgs?.isWithdrawn) return void putFindingsAway(runtime, child, id => id === issueId);
    const issue = withDoubtNoted({ ...actionArgs, description: textOf(actionArgs?.description) });
    const own = child.shownIssues?.[issueId];
    // Its agent has corrected it, or a judge has looked at it by now.
    if (own) {
      const change = (stored: ChatMessage) => ({ ...stored, actionArgs: { ...stored.actionArgs, ...issue } });
      return void changeFinding(runtime, own, change);
    }
    // Several agents may meet a defect that the user knows.
    if ([...runtime.turn.childStates.values()].some(({ shownIssues }) => shownIssues?.[issueId])) return;
    const id = newId('msg');
    child.shownIssues = { ...child.shownIssues, [issueId]: id };
    void addLine(runtime, '', REPORT, { ...issue, ...sender }, id);
  });

/** By themselves, and not among an agent's steps. */
export const isFinding = ({ actionName, childAgent }: ChatMessage): boolean =>
  actionName === REPORT && !childAgent;

export function findingOf({ actionArgs = {} }: ChatMessage): ReportedIssue {
  const { issueId, reproSteps, ...told } = actionArgs as Partial<ReportedIssue> & Record<string, unknown>;
  return {
    id: textOf(issueId),
    title: textOf(told.title),
    description: textOf(told.description),
    severity: severityOf(told),
    repro_steps: Array.isArray(reproSteps) ? reproSteps.map(textOf) : [],
    hasScreenshot: true,
    screenshotUrl: told.screenshotUrl,
    evidence: told.evidence,
  };
}

/** The user reads of them elsewhere, or the agent has taken them back. */
export async function putFindingsAway(
  runtime: LeadAgent,
  child: ChildState,
  isMeant: (issueId: string) => boolean = () => true,
): Promise<void> {
  const { id, label, type, shownIssues = {} } = child;
  const meant = Object.entries(shownIssues).filter(([issueId]) => isMeant(issueId));
  child.shownIssues = Object.fromEntries(
    Object.entries(shownIssues).filter(([issueId]) => !isMeant(issueId)),
  );
  const childAgent = { id, label, type };
  for (const [, messageId] of meant) {
    await changeFinding(runtime, messageId, stored => ({ ...stored, childAgent }));
  }
}

async function changeFinding(
  runtime: LeadAgent,
  messageId: string,
  change: (stored: ChatMessage) => ChatMessage,
): Promise<void> {
  const { sessionId, baseDeps } = runtime;
  try {
    const message = await baseDeps.chatRepo.changeMessage(sessionId, messageId, change);
    if (message) runtime.emit('message:added', { sessionId, message });
  } catch (error) {
    // The user reads the older words, or sees them twice.
    runtime.log('warn', 'CoordinatorRuntime', 'A finding was not changed', { error: messageOf(error) });
  }
}
