/*
 * Plays a scripted run that reports the same defect twice, against a store that may already hold
 * an issue, and then counts what the store holds. The step must end as a warning whatever was
 * known before.
 */
import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { callTool, HONEST_RUN, newRunner } from '../runner.fixture.ts';

const seen = {
  title: 'Search ignores lamps with capital letters in their names',
  description: 'A search for "Lamp" finds no lamp, while a search for "lamp" finds all of them.',
  ...{ severity: 'high', category: 'logical', confidence: 0.9, reproSteps: ['Search for "Lamp"'] },
};
/**
 * Title and description are worded a little differently from `seen`, so a comparison of equal
 * strings would not find the two to be one.
 */
const known = {
  ...seen,
  ...{ id: 'known', projectId: 'p1', status: 'pending', createdAt: 1, updatedAt: 1, detectedAt: 1 },
  ...{ hasScreenshot: false, detectedInSessionId: 'exploration', url: 'https://shop.test/lamp' },
  title: 'Search ignores lamps with capital letters in the name',
  description: 'A search for "Lamp" finds no lamp, but a search for "lamp" finds them all.',
} as IssueRecord;

test.each([
  ['is new', [], 1],
  ['nobody has judged yet', [known], 1],
  ['the user has confirmed', [{ ...known, status: 'confirmed' as const }], 1],
  ['was called mended', [{ ...known, status: 'resolved' as const }], 2],
  ['is another one', [{ ...known, title: 'Checkout loses the address', description: 'It is empty.' }], 2],
] as const)(
  'a defect that %s is one issue, and no run that meets it passes without a warning',
  async (_, before, count) => {
    const { run, script, store } = newRunner();
    for (const issue of before) store.issues.set(issue.id, issue);
    const twice = [callTool('report_issue', seen), callTool('report_issue', seen)];
    // Both reports come in the midst of the run, before its remaining calls. With a resolved issue
    // in the store the count is 2, the old one and one new: the second report must add no third.
    script([...HONEST_RUN.slice(0, 2), ...twice, ...HONEST_RUN.slice(2)]);
    const { stepResults = [] } = await run();
    expect(stepResults[0]?.status).toBe('warning');
    expect(store.issues.size).toBe(count);
    // The chat that has found it shows it as before.
    for (const { id, status, title } of before) expect(store.issues.get(id)).toMatchObject({ status, title });
  },
);
