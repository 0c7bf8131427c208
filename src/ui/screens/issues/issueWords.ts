import type { IssueRecord } from '@zorvanta/shared-types';

/** Severities and categories are stored in small letters. */
export const asWords = (text: string): string =>
  text === 'ux' ? 'UX' : text.replace(/(?<!\S)\S/g, first => first.toUpperCase());

/** For a bug tracker, or a colleague. */
export function issueAsText({ title, description, reproSteps, url }: IssueRecord): string {
  const steps = reproSteps.map((step, index) => `${index + 1}. ${step}`).join('\n');
  return `Issue: ${title}\n\nDescription: ${description}\n\nReproduction Steps:\n${steps}\n\nURL: ${url ?? ''}`;
}
