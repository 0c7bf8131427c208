import { actionsOf } from '../contracts/actionKinds.ts';
import type { JudgeContext, SupervisorVerdict } from '../contracts/guards.ts';
import type { SupervisorActionEntry } from '../contracts/loop.ts';
import type { ISupervisorService } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import type { JudgeHost } from './judgeConsult.ts';

export const SUPERVISOR_CHECK_INTERVAL = 3;
export const SUPERVISOR_MIN_ITERATION = 5;
export const SUPERVISOR_MIN_SUBSTANTIVE_ACTIONS = 3;
/** They look or wait, and say nothing about where the agent is heading. */
export const SUPERVISOR_FILLER_ACTIONS: ReadonlySet<string> = new Set([
  // Who asks for a whole outline has lost its references, which does say something.
  ...[...actionsOf('look', 'open', 'wait', 'launch')].filter(name => name !== 'snapshot'),
  'wait_5_seconds',
]);

export interface PeriodicSupervisorHost extends JudgeHost {
  readonly supervisorEnabled: boolean;
}

/**
 * Has the agent's recent actions judged when it is time to. The loop goes on meanwhile: the verdict waits in
 * `resolvedSupervisorVerdict` for the end of a later iteration.
 */
export function maybeStartSupervisorEvaluation(host: PeriodicSupervisorHost, context: JudgeContext): void {
  const { loopGuards } = host;
  const { supervisorActionLog } = loopGuards;
  const { supervisorService } = host.baseDeps;
  const { iteration } = context;
  const due = iteration >= SUPERVISOR_MIN_ITERATION && iteration % SUPERVISOR_CHECK_INTERVAL === 0;
  if (!host.supervisorEnabled || !supervisorService || !due || loopGuards.pendingSupervisorVerdict) return;
  const substantiveCount = supervisorActionLog.filter(isSubstantive).length;
  if (substantiveCount < SUPERVISOR_MIN_SUBSTANTIVE_ACTIONS) return;

  const logSize = supervisorActionLog.length;
  host.log('info', 'Supervisor', 'Firing async evaluation', { iteration, logSize, substantiveCount });
  const evaluation = evaluate(host, supervisorService, context).finally(() => {
    // A late one may find the evaluation of the next loop here.
    if (loopGuards.pendingSupervisorVerdict === evaluation) loopGuards.pendingSupervisorVerdict = null;
  });
  loopGuards.pendingSupervisorVerdict = evaluation;
}

const isSubstantive = ({ action, skipped }: SupervisorActionEntry): boolean =>
  !skipped && !SUPERVISOR_FILLER_ACTIONS.has(action);

async function evaluate(
  host: PeriodicSupervisorHost,
  service: ISupervisorService,
  { iteration, taskDescription = '', lastScreenshot, supervisorHints }: JudgeContext,
): Promise<void> {
  const { supervisorVerdictFreshness: freshness } = host.loopGuards;
  try {
    const actionLog = [...host.loopGuards.supervisorActionLog];
    const evidence = freshness.capture(actionLog.length);
    const verdict = await service.evaluate(
      actionLog,
      host.getSupervisorTaskDescription(taskDescription),
      lastScreenshot,
      supervisorHints,
      host.sessionAuxMeter(),
    );
    host.log('info', 'Supervisor', 'Verdict received', {
      action: verdict.action,
      message: verdictMessage(verdict),
      rawText: verdict.rawText,
    });
    const actionCount = host.loopGuards.supervisorActionLog.length;
    if (freshness.isCurrent(evidence, verdict.action, actionCount)) {
      host.loopGuards.resolvedSupervisorVerdict = verdict;
    } else {
      reportStaleVerdict(host, iteration, verdict, `actions ${actionLog.length}→${actionCount}`);
    }
  } catch (error) {
    host.log('warn', 'Supervisor', 'Evaluation failed, defaulting to continue', { error: messageOf(error) });
  }
}

function reportStaleVerdict(
  host: PeriodicSupervisorHost,
  iteration: number,
  { action }: SupervisorVerdict,
  growth: string,
): void {
  host.log('info', 'Supervisor', 'Discarding stale verdict after newer browser evidence', { action });
  host.baseDeps.sink.emit({
    kind: 'agent_lifecycle',
    ts: Date.now(),
    sessionId: host.sessionId,
    event: 'supervisor_verdict_stale',
    iteration,
    details: `Discarded ${action} verdict computed before newer browser evidence (${growth})`,
  });
}

/** What a verdict tells the agent, or why it ends the run. */
export function verdictMessage(verdict: SupervisorVerdict): string | undefined {
  if ('reason' in verdict) return verdict.reason;
  return 'message' in verdict ? verdict.message : undefined;
}
