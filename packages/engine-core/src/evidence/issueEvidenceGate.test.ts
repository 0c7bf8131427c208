/*
 * Checks the gate that refuses issues without evidence. `isRefused` starts from a logical issue
 * that has nothing to show, and each expectation adds one piece of evidence or spoils it, so a
 * changed answer can be traced to that piece.
 */
import { expect, test } from 'vitest';
import type { ClickTarget } from '../contracts/browserService.ts';
import type { ClickRecord, EvidenceAction } from '../contracts/loop.ts';
import { shouldRejectEmptyEvidenceIssueReport } from './issueEvidenceGate.ts';

test('an issue needs steps, an error or clicks on a dead control', () => {
  const affordance = { inlineHandler: false, directListener: null, cursorPointer: true };
  const target: ClickTarget = {
    ...{ tag: 'div', role: '', text: 'Save', accessibleName: 'Save', disabled: false },
    affordance: { ...affordance, frameworkHandler: 'react' },
  };
  const click: ClickRecord = { toolName: 'click_at', clickTarget: target, noObservedEffect: true };
  const isRefused = (change: Partial<Parameters<typeof shouldRejectEmptyEvidenceIssueReport>[0]>) =>
    shouldRejectEmptyEvidenceIssueReport({
      category: 'logical',
      reproSteps: [],
      evidenceActions: [],
      ...change,
    });
  // The same control as in `click`, so that the server's answer can be matched to those clicks by
  // target.
  const answered = (status: number): EvidenceAction => ({
    timestamp: 0,
    toolName: 'click_at',
    clickTarget: target,
    events: { recentWrites: [{ method: 'POST', url: '/save', durationMs: 1, status }] },
  });

  expect(isRefused({})).toBe(true);
  expect(isRefused({ reproSteps: [' ', 7] })).toBe(true);
  expect(isRefused({ reproSteps: ['Click Save'] })).toBe(false);
  expect(isRefused({ category: 'ux' })).toBe(false);
  // A status of 400 or more is an error in itself, without any clicks listed.
  expect(isRefused({ evidenceActions: [answered(500)] })).toBe(false);

  // Three clicks on a div with a framework handler, none with an effect, make a dead control. One
  // committed write, one canvas page or a 201 answer for that control is enough to undo this.
  const clickTargets = [click, click, click];
  expect(isRefused({ clickTargets })).toBe(false);
  expect(isRefused({ clickTargets: [click, click, { ...click, committedWrite: true }] })).toBe(true);
  expect(isRefused({ clickTargets: [click, click, { ...click, canvasDominant: true }] })).toBe(true);
  expect(isRefused({ clickTargets, evidenceActions: [answered(201)] })).toBe(true);
});
