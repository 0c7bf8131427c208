// A fault that stands in the summary alone has no steps and no picture, and nobody mends it. No list of words finds it in
// every language, so a model reads the summary once.
import { z } from 'zod';
import { messageOf } from '../errors/errorText.ts';
import { FAULTS_IN_WORDS } from '../evidence/claims/faultsInWords.ts';
import { askForAnswer, quoteForModel } from '../llm/askForAnswer.ts';
import { wordsOnly } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import type { ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';

const answer_schema = z.object({
  faults: z.array(z.string()).describe('Sentences, copied letter by letter'),
});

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

const MOST_CHARS = 2000;

async function findUnfiledFaults(runtime: Explorer, summary: string): Promise<string[] | undefined> {
  const { turn, model } = runtime;
  const filed = turn.reportedIssues.map(({ title }) => quoteForModel(title, MOST_CHARS)).join('\n');
  try {
    const read = await askForAnswer({
      model,
      prompt: [
        `An agent has tested an app. Below are its summary and the issues that it filed. List ${FAULTS_IN_WORDS} Mostly there are none.`,
        `Summary: ${quoteForModel(summary, MOST_CHARS)}`,
        `Filed issues:\n${filed || '(none)'}`,
      ].join('\n\n'),
      schema: answer_schema,
      maxOutputTokens: 400,
      timeoutMs: 8000,
      abortSignal: runtime.runAbortSignal,
      meter: runtime.sessionAuxMeter(),
    });
    const { data } = answer_schema.safeParse(read);
    const said = wordsOnly(summary);
    return data?.faults.filter(fault => wordsOnly(fault) && said.includes(wordsOnly(fault)));
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'The summary was not searched for faults', details);
    return undefined;
  }
}
