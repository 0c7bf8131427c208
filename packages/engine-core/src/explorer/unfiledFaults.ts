// A fault that stands in the report alone has no steps and no picture, and nobody mends it.
import type { AreaCoverage, ChatSession } from '@zorvanta/shared-types';
import type { ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { closedAppIn } from '../errors/lostPage.ts';
import { readReports } from '../evidence/claims/faultsInWords.ts';
import { asCalledRight, isCalledRightAt, isOfDefect } from '../issues/oneDefect.ts';
import { inSentences } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import type { ExplorerReport } from './reportArguments.ts';
import { listVisitedUrls } from './result.ts';
import type { Explorer } from './types.ts';

interface ToldOfApp {
  summary: string;
  coverage?: readonly AreaCoverage[];
}

/** All that a report says of the app, its plan aside. */
export const wordsOfReport = ({ summary, coverage = [] }: ToldOfApp): string =>
  inSentences([
    summary,
    ...coverage.flatMap(({ tested, notTested = [] }) => [
      tested.length > 0 && `Tested: ${tested.join('; ')}`,
      notTested.length > 0 && `Not tested: ${notTested.join('; ')}`,
    ]),
  ]);

/** Sends it back once: whoever insists on the words keeps them, and the lead agent weighs those of a report. */
export async function askAboutUnfiledFaults(
  runtime: Explorer,
  report: ToldOfApp & Pick<ExplorerReport, 'context'>,
): Promise<ToolCallResult | undefined> {
  const { turn, baseDeps } = runtime;
  const words = wordsOfReport(report);
  const told = inSentences([words, ...crashesIn(runtime)]);
  // Whoever runs agents without judges wants none here either, and of refused issues the agent hears anyway.
  const isRead = turn.hasReadSummary || !baseDeps.supervisorService || turn.refusedIssues.length > 0;
  if (isRead || !words) return undefined;
  turn.hasReadSummary = true;
  const { faults = [], isClear } = (await findUnfiledFaults(runtime, told, report.context.session)) ?? {};
  if (isClear) turn.clearSummary = words;
  if (faults.length === 0) return undefined;
  return answer({
    status: 'unfiled_faults',
    instruction: `You tell of faults that you have not reported: ${faults.map(fault => `"${fault}"`).join(' ')} If it is a defect, or you cannot tell, file it now with report_issue, then make this call again. If it is none, take it back: make the call without it.`,
  });
}

/** Android opens an app that has crashed anew, and who is in a hurry goes on. */
export const crashesIn = ({ loopEvidence }: Explorer): string[] => [
  ...new Set(loopEvidence.actionsOfRun.flatMap(({ note }) => closedAppIn(note) ?? [])),
];

async function findUnfiledFaults(
  runtime: Explorer,
  words: string,
  { projectId, config: { initialUrl } }: ChatSession,
): Promise<{ faults: string[]; isClear: boolean } | undefined> {
  const { turn, model, baseDeps } = runtime;
  try {
    // Agents are told not to file again what the user has dismissed.
    const stored = await baseDeps.issuesRepo.list(projectId, { status: 'dismissed' });
    const dismissed = stored.filter(issue =>
      isCalledRightAt(issue, [initialUrl, ...listVisitedUrls(runtime)]),
    );
    const filed = turn.reportedIssues.filter(issue => !dismissed.some(each => isOfDefect(issue, each)));
    const issues = [...filed, ...dismissed.map(asCalledRight)];
    const request = baseDeps.planRequest?.texts.join('\n');
    const read = await readReports(
      { reports: [words], issues, request },
      {
        model,
        maxOutputTokens: 1000,
        abortSignal: runtime.runAbortSignal,
        meter: runtime.sessionAuxMeter(),
      },
    );
    return (
      read && {
        faults: read.faults.flatMap(({ says, issues }) => (issues.length === 0 ? says : [])),
        // Whether the user wants to hear of a dismissed one by now, the lead agent finds out.
        isClear: read.faults.every(
          ({ issues }) => issues.length > 0 && issues.every(place => place < filed.length),
        ),
      }
    );
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'The report was not searched for faults', details);
    return undefined;
  }
}
