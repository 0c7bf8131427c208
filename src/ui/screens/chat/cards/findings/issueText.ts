import type { ReportedIssue } from '@zorvanta/engine-core';

/** For a bug tracker. */
export function issueAsText({ title, description, repro_steps }: ReportedIssue): string {
  const story = repro_steps.length > 0 ? numbered(repro_steps) : description;
  const url = firstAddress(repro_steps.length > 0 ? repro_steps.join(' ') : description);
  return [`Bug: ${title}`, story, url && `URL: ${url}`].filter(Boolean).join('\n');
}

export const numbered = (steps: readonly string[]): string =>
  steps.map((step, index) => `${index + 1}. ${step}`).join('\n');

/** The text that makes the lead agent test an issue again. */
export function retestRequest({ id, title, repro_steps: [first = ''] }: ReportedIssue): string {
  const url = firstAddress(first);
  const name = title.includes('"') ? title : `"${title}"`;
  return `[retest:${id}] Re-test issue ${name}${url && ` at ${url}`}`;
}

const firstAddress = (text: string): string => text.match(/https?:\/\/\S+/)?.[0] ?? '';
