// A fault that stands in the summary alone has no steps and no picture, and nobody mends it.
import { messageOf } from '../errors/errorText.ts';
import { readSummaries } from '../evidence/claims/faultsInWords.ts';
import { answer } from '../runtime/toolAnswer.ts';
import type { ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';

/** Sends the report back once: whoever insists on the words keeps them, and the lead agent weighs them. */
export const askAboutUnfiledFaults: ReportGate = async (runtime, { summary }) => {
  const { turn, baseDeps } = runtime;
  // Whoever runs agents without judges wants none here either, and of refused issues the agent hears anyway.
  const isRead = turn.hasReadSummary || !baseDeps.supervisorService || turn.refusedIssues.length > 0;
  if (isRead || !summary) return undefined;
  turn.hasReadSummary = true;
  const faults = await findUnfiledFaults(runtime, summary);
  if (faults?.length === 0) turn.clearSummary = summary;
  if (!faults?.length) return undefined;
  return answer({
    status: 'unfiled_faults',
    instruction: `Your summary tells of faults that you have not reported: ${faults.map(fault => `"${fault}"`).join(' ')} If it is a defect, file it now with report_issue, then send this report. If it is none, take it back: send the report without it.`,
  });
};

async function findUnfiledFaults(runtime: Explorer, summary: string): Promise<string[] | undefined> {
  const { turn, model } = runtime;
  const told = { summaries: [summary], issues: turn.reportedIssues };
  try {
    const words = await readSummaries(told, {
      model,
      maxOutputTokens: 400,
      abortSignal: runtime.runAbortSignal,
      meter: runtime.sessionAuxMeter(),
    });
    return words?.faults;
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'The summary was not searched for faults', details);
    return undefined;
  }
}
