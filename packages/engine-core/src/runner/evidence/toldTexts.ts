// What the browser has told besides its pages, such as the name of a downloaded file. No look will ever show it.
import type { RunJsResultPayload } from '../../actions/browserActionResponse.ts';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { citationSubstantiates } from '../../reading/citations.ts';
import { textOf } from '../../reading/words.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';

interface Told {
  kind: 'file' | 'answer' | 'event';
  text: string;
  /** What the agent itself has written into the script or the request that brought it. */
  asked: string;
  /** Under which step; 0 before the first one. */
  step: number;
}

const toldIn = ownNotes<Told[]>(() => []);

export function noteTold(run: PlanRun, { args }: ToolCall, { response }: ToolCallResult): void {
  const { downloadFilename, downloadUrl, httpResponse, runJsResult, tabUrls, events } =
    response as EnvStateMetadata & Partial<RunJsResultPayload>;
  const told: [Told['kind'], string | undefined][] = [
    ['file', downloadFilename],
    ['file', downloadUrl],
    ['answer', httpResponse && `${httpResponse.status}\n${httpResponse.body}`],
    ['answer', runJsResult?.value],
    ['event', tabUrls?.join('\n')],
    ['event', events && JSON.stringify(events)],
  ];
  const about = { asked: [args.code, args.body].map(textOf).join('\n'), step: run.currentStep?.index ?? 0 };
  for (const [kind, text] of told) if (text) toldIn(run).push({ kind, text, ...about });
}

export const wasTold = (run: PlanRun, text: string): boolean =>
  toldIn(run).some(told => citationSubstantiates(told.text, text));

/** Whether it speaks for a value that the step expects. An answer does until something else is done. */
export function wasToldFor(run: PlanRun, { index }: StepFacts, value: string): boolean {
  const isCurrent = ({ step }: Told) =>
    step <= index && run.steps.slice(step, index - 1).every(({ isVerify }) => isVerify);
  return toldIn(run).some(told => {
    const isOwnWord = citationSubstantiates(told.asked, value);
    const speaks = told.kind === 'file' || (told.kind === 'answer' && isCurrent(told) && !isOwnWord);
    return speaks && citationSubstantiates(told.text, value);
  });
}
