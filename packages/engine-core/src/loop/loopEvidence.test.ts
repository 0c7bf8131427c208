/*
 * Feeds LoopEvidence with made-up calls and results and checks what it keeps, how much of it, and
 * to which action it ascribes a change or a loss. The order of the calls to `record` matters
 * throughout, because late changes and crashes go to an action recorded earlier.
 */
import { expect, test } from 'vitest';
import { observed } from '../actions/observed.fixture.ts';
import type { ClickTarget, PageChange } from '../contracts/browserService.ts';
import type { ToolResponse } from '../contracts/loop.ts';
import { describeCrash, LOST_MEANWHILE } from '../errors/lostPage.ts';
import { LoopEvidence } from './loopEvidence.ts';

const target: ClickTarget = {
  tag: 'button',
  text: 'Save',
  role: '',
  accessibleName: 'Save',
  disabled: false,
};

test('what is worth citing is kept, the newest of it only, and callers get copies', () => {
  const evidence = new LoopEvidence();
  const record = (name: string, response: ToolResponse, args = {}, aiSnapshot = '') =>
    evidence.record({ name, args }, { response, ...observed({ aiSnapshot }) });

  record('screenshot', { status: 'ok' }, {}, '- heading "Shop"');
  // A plain look that went well is no evidence, though it has a page text; the wait below is kept
  // together with its page.
  expect(evidence.recentActionsSnapshot()).toEqual([]);

  record('wait_for_element', {}, { textContent: 'Saved' }, '- text "Saved"');
  record('type_text_at', { valueMismatch: true });
  record('type_text_at', { valueMismatch: true });
  expect(evidence.recentActionsSnapshot()).toMatchObject([
    { toolName: 'wait_for_element', verificationTarget: 'Saved', pageSnapshot: '- text "Saved"' },
    { valueMismatch: true },
    { valueMismatch: true },
  ]);
  // Two mismatches among the last six kept actions are enough.
  expect(evidence.recentLoopDrivenByNonCommittedWrites()).toBe(true);

  const write = { method: 'POST', url: '/save', durationMs: 5 };
  // Only a status above 0 and below 400 counts as committed, so of these three just 201 does.
  for (const status of [0, 500, 201]) {
    record('click_at', { clickTarget: target, events: { recentWrites: [{ ...write, status }] } });
  }
  expect(evidence.recentClickTargetsSnapshot().map(click => click.committedWrite)).toEqual([
    undefined,
    undefined,
    true,
  ]);

  // Errors 0 to 19 go in and the last ten, 10 to 19, remain. The `pop` shortens a copy, so the
  // kept list still has ten. Of the 3 + 20 clicks, the separate click buffer holds 12.
  for (let count = 0; count < 20; count++) record('click_at', { clickTarget: target, error: `${count}` });
  evidence.recentActionsSnapshot().pop();
  expect(evidence.recentActionsSnapshot().map(({ error }) => error)).toEqual(
    Array.from({ length: 10 }, (_, index) => `${index + 10}`),
  );
  expect(evidence.recentClickTargetsSnapshot()).toHaveLength(12);
});

test('a crash is the doing of the action that tells it, or else of the one before', () => {
  const evidence = new LoopEvidence();
  const click = (label: string, screenshot: string, response: ToolResponse = {}) =>
    evidence.record({ name: 'click_at', args: { label } }, { response, ...observed({ screenshot }) });
  const note = describeCrash('https://shop.test/');
  click('Save', 'SAVED');
  // This error makes `record` keep the action before it notes the loss, so "Pay" itself bears it.
  // The picture is replaced last of all, which is why the one before the loss is still "SAVED".
  click('Pay', 'LOADED ANEW', { note, error: LOST_MEANWHILE });
  expect(evidence.pictureBeforeLoss).toBe('SAVED');
  click('Close', 'CLOSED');
  // Without that error the loss goes to the latest deed, "Close". The screenshot call itself is
  // not kept.
  evidence.record({ name: 'screenshot', args: {} }, { response: { note } });
  expect(evidence.actionsOfRun.map(({ label, loss }) => [label, loss?.told])).toEqual([
    ['Save', undefined],
    ['Pay', note],
    ['Close', note],
  ]);
});

test('what changes late is the doing of the last action', () => {
  const evidence = new LoopEvidence();
  const saved: PageChange = { what: 'came', role: 'status', name: 'Saved' };
  evidence.record({ name: 'click_at', args: { label: 'Save' } }, { response: { clickTarget: target } });
  // Waiting is no deed, so what came meanwhile is added to "Save"; the layout switch below is one
  // and keeps its change for itself.
  evidence.record({ name: 'wait', args: {} }, { response: {}, ...observed({ changes: [saved] }) });
  evidence.noteLateChanges([{ ...saved, what: 'gone' }]);
  const menu: PageChange = { what: 'gone', role: 'navigation', name: 'Main menu' };
  evidence.record({ name: 'switch_layout', args: {} }, { response: {}, ...observed({ changes: [menu] }) });
  expect(evidence.actionsOfRun).toMatchObject([
    { label: 'Save', changes: [{ what: 'came' }, { what: 'gone' }] },
    { toolName: 'switch_layout', changes: [menu] },
  ]);
});

test('an address is kept as it was asked for, and as it was shown without secrets', () => {
  const evidence = new LoopEvidence();
  // The requested address is taken from the message's arguments, not from the call's, so the
  // token's value stays out of the evidence.
  const actionArgs = { url: 'https://shop.test/sale?token=[REDACTED]' };
  const args = { url: 'https://shop.test/sale?token=hunter2' };
  const message = { id: 'm1', sessionId: 's1', role: 'model' as const, text: '', timestamp: 0, actionArgs };
  evidence.record({ name: 'navigate', args }, { response: { url: 'https://shop.test/' }, message });
  expect(evidence.actionsOfRun).toMatchObject([{ url: 'https://shop.test/', requestedUrl: actionArgs.url }]);
});

test('an issue rests on the actions since its screen was opened', () => {
  const evidence = new LoopEvidence();
  const act = (name: string, url: string) => evidence.record({ name, args: {} }, { response: { url } });
  act('navigate', 'https://shop.test/');
  act('click_at', 'https://shop.test/cart?from=home');
  // With the click before, 13 actions share the screen, since query and fragment make no
  // difference here. That is more than the buffer of ten holds, so they must come from the actions
  // of the whole run.
  for (let count = 0; count < 12; count++) act('click_at', 'https://shop.test/cart');
  expect(evidence.actionsOnScreen('https://shop.test/cart#total')).toHaveLength(13);
  // On a phone nobody knows the screen.
  expect(evidence.actionsOnScreen(undefined)).toHaveLength(10);
});
