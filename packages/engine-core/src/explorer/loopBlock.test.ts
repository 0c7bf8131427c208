/*
 * Checks which blocked loops lead to an issue, and that a failing store does no harm. Evidence of
 * actions and clicks is put straight into a fresh explorer, then recordLoopBlockIssue is called as
 * if a detector had ended the loop. The table compares the titles of the filed issues and the
 * block that is left on the turn. The last test has the repository reject the issue and expects
 * the call to resolve all the same.
 */
import { expect, test, vi } from 'vitest';
import type { ClickTarget } from '../contracts/browserService.ts';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import type { ClickRecord, EvidenceAction, ToolResponse } from '../contracts/loop.ts';
import { newExplorer } from './explorer.fixture.ts';

/**
 * Without more, this is a div with a text and no affordance, which counts as plain text that
 * nobody can click. The cast allows fields to be left out.
 */
const target = (more: Partial<ClickTarget>) =>
  ({ tag: 'div', role: '', accessibleName: 'Save', text: 'Save', disabled: false, ...more }) as ClickTarget;
/**
 * The same div with a React handler and a pointer cursor: the affordance alone turns "nothing to
 * click" into a control that ought to respond.
 */
const clickable = target({
  affordance: { inlineHandler: false, frameworkHandler: 'react', directListener: null, cursorPointer: true },
});

/**
 * The page error keeps the evidence from being empty. Alone it leads to the issue of the stuck
 * page, so rows that add something to it show what that addition suppresses.
 */
const failedRequest: EvidenceAction = {
  timestamp: 1,
  toolName: 'click_at',
  events: { pageErrors: ['x is undefined'] } as unknown as ToolResponse['events'],
};
const opened = { what: 'came', role: 'dialog', name: 'New entry' } as const;
/**
 * Two of these outweigh the page error in the table: the loop then counts as driven by writes that
 * the page did not take.
 */
const refusedValue: EvidenceAction = { timestamp: 1, toolName: 'type_text_at', valueMismatch: true };

interface Loop {
  actions?: EvidenceAction[];
  clicks?: ClickTarget;
  deps?: Partial<ExplorerDeps>;
}

/**
 * Overwrites the recorded evidence, so no tool has to run first.
 */
function newBlockedExplorer({ actions = [], clicks, deps }: Loop) {
  const explorer = newExplorer({ deps });
  const { loopEvidence } = explorer.runtime;
  loopEvidence.recentActionsForEvidence = actions;
  const click = clicks && { toolName: 'click_at', clickTarget: clicks, noObservedEffect: true as const };
  // Five identical clicks without effect stand for the streak; a loop without clicks gets an empty
  // list.
  loopEvidence.recentClickTargets = click ? Array<ClickRecord>(5).fill(click) : [];
  return explorer;
}

test.each<[string, Loop, string[]]>([
  ['no sign of a fault', {}, []],
  [
    'an error of the page',
    { actions: [failedRequest] },
    ['The page seems stuck: nothing that was tried led any further'],
  ],
  ['an error on a page that responds', { actions: [{ ...failedRequest, changes: [opened] }] }, []],
  ['values that the page refused', { actions: [failedRequest, refusedValue, refusedValue] }, []],
  ['clicks on plain text', { actions: [failedRequest], clicks: target({}) }, []],
  [
    'clicks on a dead control that raises no error',
    { clicks: clickable },
    ['"Save" does nothing when it is clicked'],
  ],
])('a loop with %s', async (_name, loop, titles) => {
  const { runtime, session, issues } = newBlockedExplorer(loop);
  await runtime.recordLoopBlockIssue(session, 'Same action 8 times', 3);
  // The step is again 3, so this call has to return early although its message differs. Without
  // that guard the titles would be listed twice.
  await runtime.recordLoopBlockIssue(session, 'Same action 9 times', 3);
  expect(issues.map(({ title }) => title)).toEqual(titles);
  // Only the row of clicks on plain text has both clicks and actions. The dead control has clicks
  // alone and is filed as an issue, so it leaves no block.
  expect(runtime.turn._loopBlockInteractionBlock).toEqual(
    loop.clicks && loop.actions ? { target: 'div "Save"', reason: 'non-interactive-target' } : null,
  );
});

// A rejection that got through would fail the test at the await below.
test('an issue that cannot be stored does not change how the turn ends', async () => {
  const upsert = vi.fn(() => Promise.reject(new Error('The disk is full')));
  const deps = { issuesRepo: { list: async () => [], upsert } };
  const { runtime, session } = newBlockedExplorer({ actions: [failedRequest], deps });
  await runtime.recordLoopBlockIssue(session, 'Same action 8 times', 3);
  // Proves that storing was attempted; a loop that files nothing would also end without an error.
  expect(upsert).toHaveBeenCalledOnce();
});
