// What a run has learned besides the app's pages, such as the name of a downloaded file. No look will ever show it.
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { citationSubstantiates } from '../../reading/citations.ts';
import { clipped, textOf } from '../../reading/words.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';

interface Told {
  kind: 'file' | 'answer' | 'tab';
  text: string;
  /** What the agent itself has written into the script or the request that brought it. */
  asked: string;
  /** Under which step; 0 before the first one. */
  step: number;
}

const toldIn = ownNotes<Told[]>(() => []);

export function noteTold(run: PlanRun, { args }: ToolCall, { observation }: ToolCallResult): void {
  const { downloadFilename, downloadUrl, httpResponse, jsResult, tabUrls } = observation?.metadata ?? {};
  const told: [Told['kind'], string | undefined][] = [
    ['file', downloadFilename],
    ['file', downloadUrl],
    ['answer', httpResponse && `${httpResponse.status}\n${httpResponse.body}`],
    ['answer', jsResult?.value],
    ['tab', tabUrls?.[1]],
  ];
  const asked = [args.url, args.code, args.body].map(textOf).filter(Boolean).join('\n');
  const step = run.currentStep?.index ?? 0;
  for (const [kind, text] of told) if (text) toldIn(run).push({ kind, text, asked, step });
}

/**
 * What scripts and requests of the agent's own were answered under a step, and which second tab there was, in clauses. By
 * its pages alone, a link that opens a tab looks like one that leaves the page.
 */
export const newsUnder = (run: PlanRun, index: number): string[] => {
  const news = toldIn(run).flatMap(({ kind, step, asked, text }) => {
    if (kind === 'file' || step !== index) return [];
    return kind === 'tab'
      ? `a second tab was open, at ${text}`
      : `the tester's own "${asked}" was answered with "${text}"`;
  });
  return [...new Set(news)];
};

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

/** Files of the user, as the agent has read them. Without them nobody can tell what the app has made of an upload. */
export const documentsReadIn = ownNotes<string[]>(() => []);

/** An invoice of some pages. */
const LONGEST_DOCUMENT = 8000;

export function noteDocument(run: PlanRun, { response }: ToolCallResult): void {
  const { documentName, extracted, rawText } = response;
  const text = extracted ? JSON.stringify(extracted) : textOf(rawText);
  if (text) documentsReadIn(run).push(`"${textOf(documentName)}": ${clipped(text, LONGEST_DOCUMENT)}`);
}
