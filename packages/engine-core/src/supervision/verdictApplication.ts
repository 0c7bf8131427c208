import type { SupervisorVerdict } from '../contracts/guards.ts';
import type { ToolCallAnswer } from '../contracts/loop.ts';
import { sameGoalAbortEnabled } from '../ground/featureFlags.ts';
import type { MessageHost } from '../ground/postMessage.ts';
import { ensureSentenceEnd } from '../reading/words.ts';
import type { JudgeHost } from './judgeConsult.ts';
import { verdictMessage } from './periodicSupervisor.ts';
import { SAME_GOAL_ABORT_THRESHOLD } from './sameGoalAbort.ts';
import { postStopMessage } from './stopMessage.ts';
import { applySupervisorVerdict as effectOf } from './supervisorState.ts';

export type VerdictHost = MessageHost & Pick<JudgeHost, 'baseDeps' | 'loopGuards' | 'log'>;

/** Carries out a verdict at the end of an iteration, whose `answers` the model reads next. */
export async function applySupervisorVerdict(
  host: VerdictHost,
  received: SupervisorVerdict,
  iteration: number,
  answers: ToolCallAnswer[],
): Promise<{ done: boolean; blockedReason?: string }> {
  const verdict = escalateRepeatedRedirects(host, received);
  const { steeringVeto } = host.loopGuards;
  const actionLogSize = host.loopGuards.supervisorActionLog.length;
  const message = verdictMessage(verdict);
  host.log('info', 'Supervisor', 'Applying verdict', { action: verdict.action, message });
  host.baseDeps.sink.emit({
    kind: 'supervisor_verdict',
    ts: Date.now(),
    sessionId: host.sessionId,
    iteration,
    verdict: verdict.action,
    message,
    actionLogSize,
  });

  const { done, injectedFunctionResponseError: correction, blockedReason } = effectOf(verdict);
  if (correction) addRemark(answers, correction);
  if (verdict.action === 'redirect') steeringVeto.recordRedirect(verdict.message || 'Change approach.');
  if (verdict.action === 'abort' && correction) steeringVeto.recordRedirect(correction);
  if (blockedReason) {
    const text = `We stopped this run because the agent got stuck: ${ensureSentenceEnd(blockedReason)}`;
    await postStopMessage(host, text, {
      attempted: `Supervisor intervention after ${actionLogSize} actions`,
      obstacle: blockedReason,
      question: 'The supervisor stopped this session. Please review and retry.',
    });
    // The next turn goes on from this conversation, and its model has to know why it was stopped.
    addRemark(answers, `[Supervisor] This run was stopped: ${blockedReason}`);
  }
  return { done, blockedReason };
}

/** An agent that was corrected again and again without any effect gets a last way out, and then none. */
function escalateRepeatedRedirects(host: VerdictHost, verdict: SupervisorVerdict): SupervisorVerdict {
  if (!sameGoalAbortEnabled()) return verdict;
  const { sameGoalAbort } = host.loopGuards;
  const escalation = sameGoalAbort.observeVerdict(verdict.action);
  if (!escalation) return verdict;
  host.log('warn', 'Supervisor', 'Same-goal abort escalation', {
    strike: sameGoalAbort.fires,
    replacedMessage: verdictMessage(verdict),
  });
  const { rawText } = verdict;
  return escalation === 'abort'
    ? {
        action: 'abort',
        reason: `${SAME_GOAL_ABORT_THRESHOLD} consecutive supervisor corrections produced no progress milestone`,
        rawText,
      }
    : {
        action: 'block',
        reason: `${2 * SAME_GOAL_ABORT_THRESHOLD} consecutive supervisor corrections produced no progress milestone; the agent ignored the abort steer, ending the run`,
        rawText,
      };
}

/** Beside the outcome of the latest call, which stays what it was: an order that seems to have failed is placed twice. */
function addRemark(answers: ToolCallAnswer[], supervisorRemark: string): void {
  const last = answers.pop();
  if (last) answers.push({ ...last, response: { supervisorRemark, ...last.response } });
}
