/*
 * Flattens the refused requests, console errors and page errors of the recorded actions into chips
 * and drops repeats; missing evidence gives an empty list.
 */
import type { IssueEvidence } from '@zorvanta/shared-types';
import { isRefused } from '../../../../parts/transcript/issueEvidence.ts';

interface EvidenceChip {
  kind: 'network' | 'console' | 'page';
  label: string;
  detail: string;
}

/** What the browser noticed around an issue, each thing once. */
export function buildEvidenceChips(evidence: IssueEvidence | undefined): EvidenceChip[] {
  const chips = (evidence?.actions ?? []).flatMap(({ events }): EvidenceChip[] => [
    ...(events?.recentWrites ?? []).filter(isRefused).map(({ method, url, status, durationMs }) => ({
      kind: 'network' as const,
      label: `${method} ${url}`,
      detail: `${status} · ${durationMs}ms`,
    })),
    ...(events?.consoleErrors ?? []).map(({ text }) => ({
      kind: 'console' as const,
      label: 'console.error',
      detail: text,
    })),
    ...(events?.pageErrors ?? []).map(({ name, message }) => ({
      kind: 'page' as const,
      label: name,
      detail: message,
    })),
  ]);
  // A Map keeps a key where it first came in, so the chips stay in order of first appearance. The
  // duration is part of the key: one request at 5ms and again at 6ms gives two chips.
  return [...new Map(chips.map(chip => [JSON.stringify(chip), chip])).values()];
}
