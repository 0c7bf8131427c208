/*
 * Compares what a report of completed work gives as values with what the run has really seen, and
 * returns a conflict if the two do not fit. The code here gathers the evidence from recent
 * actions, revealed facts and shown pages, while `decideCompletionEvidenceFloor` makes the
 * decision. Only `demote` with the switch on leads to a conflict.
 */
import type { VerificationConflict } from '../contracts/explorer.ts';
import {
  type CompletionEvidence,
  completionEvidenceEntriesFromActions,
  completionEvidenceFloorEnabled,
  decideCompletionEvidenceFloor,
  extractedValuesFromReportArgs,
  recognizeEvidenceBearingObjective,
} from '../evidence/completionEvidenceFloor.ts';
import { readShownPages } from '../issues/shownPages.ts';
import { claimsCompletion, type ExplorerReport } from './reportArguments.ts';
import { redactPII } from './text.ts';
import type { Explorer } from './types.ts';

/** A value that the agent says it read off a page, and that no page showed. Only logged unless switched on. */
export async function findUngroundedValue(
  runtime: Explorer,
  report: ExplorerReport,
): Promise<VerificationConflict | undefined> {
  const objectiveText = runtime._currentTaskDescription ?? '';
  if (!claimsCompletion(report) || !recognizeEvidenceBearingObjective(objectiveText)) return undefined;
  // `undefined` differs from an empty list here: it is passed on as a gap in the evidence, just as
  // a page drawn mostly on a canvas is.
  const pages = await readShownPages(runtime, runtime.sessionId);
  const { decision, reason, targetDescriptor } = decideCompletionEvidenceFloor({
    objectiveText,
    reportStatus: 'completed',
    evidence: [
      ...completionEvidenceEntriesFromActions(
        runtime.loopEvidence.recentActionsSnapshot(),
        runtime.turnFacts.getRuntimeRevealedFacts(),
      ),
      ...(pages ?? []).map((text): CompletionEvidence => ({ provenance: 'runtime_observed', text })),
    ],
    extractedValues: extractedValuesFromReportArgs(report.extractedValues),
    evidenceAvailabilityGap: runtime.actionPaths.lastCanvasDominant || pages === undefined,
  });
  if (decision !== 'demote' && decision !== 'shadow_only') return undefined;
  // Redacted once for both uses, the log entry and the returned conflict.
  const error = redactPII(reason);
  runtime.log('warn', 'ExplorerRuntime', 'completion_grounding:would_demote', {
    decision,
    objective: objectiveText.slice(0, 200),
    target: targetDescriptor,
    reason: error,
  });
  // Comes after the log entry, so that `shadow_only` and a `demote` with the switch off leave a
  // trace as well.
  if (decision !== 'demote' || !completionEvidenceFloorEnabled()) return undefined;
  return {
    check: targetDescriptor || 'the requested value',
    toolName: 'assistant_v2_report',
    error,
    at: Date.now(),
    source: 'completion_ungrounded',
  };
}
