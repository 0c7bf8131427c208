/*
 * Writes a reported issue as plain text of up to three parts: title, steps or description, and an
 * address found in them.
 */
import type { ReportedIssue } from '@zorvanta/engine-core';
import { firstAddress } from '@zorvanta/platform';

/** For a bug tracker. */
export function issueAsText({ title, description, repro_steps }: ReportedIssue): string {
  const story = repro_steps.length > 0 ? numbered(repro_steps) : description;
  // The description is not searched for an address once there are steps.
  const url = firstAddress(repro_steps.length > 0 ? repro_steps.join(' ') : description);
  return [`Bug: ${title}`, story, url && `URL: ${url}`].filter(Boolean).join('\n');
}

export const numbered = (steps: readonly string[]): string =>
  steps.map((step, index) => `${index + 1}. ${step}`).join('\n');
