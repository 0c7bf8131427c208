// A fault that stands in the report alone has no steps and no picture, and nobody mends it.
import type { AreaCoverage } from '@zorvanta/shared-types';
import { messageOf } from '../errors/errorText.ts';
import { closedAppIn } from '../errors/lostPage.ts';
import { readReports } from '../evidence/claims/faultsInWords.ts';
import { isCalledRight } from '../issues/oneDefect.ts';
import { inSentences } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import type { ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';

/** All that a report says of the app, its plan aside. */
export const wordsOfReport = ({
  summary,
  coverage = [],
}: {
  summary: string;
  coverage?: readonly AreaCoverage[];
}): string =>
  inSentences([
    summary,
    ...coverage.flatMap(({ tested, notTested = [] }) => [
      tested.length > 0 && `Tested: ${tested.join('; ')}`,
      notTested.length > 0 && `Not tested: ${notTested.join('; ')}`,
    ]),
  ]);

/** Sends the report back once: whoever insists on the words keeps them, and the lead agent weighs them. */
export const askAboutUnfiledFaults: ReportGate = async (runtime, report) => {
  const { projectId } = report.context.session;
  const { turn, baseDeps } = runtime;
  const words = wordsOfReport(report);
  const told = inSentences([words, ...crashesIn(runtime)]);
  // Whoever runs agents without judges wants none here either, and of refused issues the agent hears anyway.
  const isRead = turn.hasReadSummary || !baseDeps.supervisorService || turn.refusedIssues.length > 0;
  if (isRead || !words) return undefined;
  turn.hasReadSummary = true;
  const faults = await findUnfiledFaults(runtime, told, projectId);
  if (faults?.length === 0) turn.clearSummary = words;
  if (!faults?.length) return undefined;
  return answer({
    status: 'unfiled_faults',
    instruction: `Your report tells of faults that you have not reported: ${faults.map(fault => `"${fault}"`).join(' ')} If it is a defect, file it now with report_issue, then send this report. If it is none, take it back: send the report without it.`,
  });
};

/** Android opens an app that has crashed anew, and who is in a hurry goes on. */
export const crashesIn = ({ loopEvidence }: Explorer): string[] => [
  ...new Set(loopEvidence.actionsOfRun.flatMap(({ note }) => closedAppIn(note) ?? [])),
];

async function findUnfiledFaults(
  runtime: Explorer,
  words: string,
  projectId: string,
): Promise<string[] | undefined> {
  const { turn, model, baseDeps } = runtime;
  try {
    // Agents are told not to file again what the user has dismissed.
    const dismissed = await baseDeps.issuesRepo.list(projectId, { status: 'dismissed' });
    const told = { reports: [words], issues: [...turn.reportedIssues, ...dismissed.filter(isCalledRight)] };
    const read = await readReports(told, {
      model,
      maxOutputTokens: 1000,
      abortSignal: runtime.runAbortSignal,
      meter: runtime.sessionAuxMeter(),
    });
    return read?.faults.flatMap(({ says, issues }) => (issues.length === 0 ? says : []));
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'The report was not searched for faults', details);
    return undefined;
  }
}
