// The site itself lets no test in: a captcha, a refused login, a wall against robots.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { forgetShownResults } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';

/** True when the site let no agent in: the user is told what stands in the way, in place of findings. */
export async function showBarrier(runtime: LeadAgent, session: ChatSession): Promise<boolean> {
  const { childStates, childReportedIssues } = runtime.turn;
  const [first, ...others] = [...childStates.values()].map(({ result }) => result);
  const areAllOut = [first, ...others].every(isTerminalAccessBlock);
  if (!first || !areAllOut || childReportedIssues.length > 0) return false;
  await emitAgentBlocked(runtime, session, first);
  await forgetShownResults(runtime);
  return true;
}

/** The card that stands in place of findings then. */
async function emitAgentBlocked(
  runtime: LeadAgent,
  session: ChatSession,
  result: ExplorerResult,
): Promise<void> {
  const args = agentBlockedArgsFromResult(result);
  const { reason, obstacle, question } = args;
  runtime.baseDeps.sink.emit({
    kind: 'tool_call',
    ts: Date.now(),
    sessionId: runtime.sessionId,
    tool: 'exploration_blocked',
    args: { reason, obstacle },
  });
  await emitCoordinatorMessage(runtime, session, question, {
    actionName: 'exploration_blocked',
    actionArgs: { ...args },
  });
  runtime.turn.findingsPresented = true;
}

/** The site itself let no test in. */
const isTerminalAccessBlock = (result: Pick<ExplorerResult, 'status' | 'blockKind'> | undefined): boolean =>
  result?.status === 'blocked' && isTerminalAccessBlockKind(result.blockKind);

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
