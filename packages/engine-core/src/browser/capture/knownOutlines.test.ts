/*
 * Checks when an outline is told whole or as changes, and when something the agent meant counts as
 * gone.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { KnownOutlines } from './knownOutlines.ts';
import type { OutlineNode } from './outline.ts';

test('an application that comes up after its first outline is told as a whole page, and later changes as such', () => {
  const outlines = new KnownOutlines();
  const shown = { page: {} as Page, documentId: 'one' };
  // A hundred new rows make the list of changes about as long as the page, so the whole is told;
  // one row taken away leaves a short list.
  const rows = Array.from({ length: 100 }, (_, row): OutlineNode => {
    return { role: 'button', name: `Open row ${row}`, ref: `e${row}` };
  });
  const describe = (...nodes: OutlineNode[]) => outlines.describe(nodes, shown, false).snapshotKind;
  const tellings = [describe('Loading…'), describe('Ready', ...rows), describe('Ready', ...rows.slice(1))];
  expect(tellings).toEqual(['full', 'full', 'incremental']);
});

test('only who means a part of the page is told that it has gone', () => {
  const outlines = new KnownOutlines();
  const shown = { page: {} as Page, documentId: 'one' };
  outlines.describe(
    [
      { role: 'button', name: 'Undo', ref: 'e1' },
      { role: 'option', name: 'A' },
    ],
    shown,
    false,
  );
  outlines.beginAnswer();
  outlines.see([]);
  // Only label and ref point into the outline. The option has no reference, so arguments without
  // one must not match it.
  const gone = [{ label: 'Undo' }, { ref: 'e1' }, { textContent: 'Welcome' }, { code: 'send()' }];
  expect(gone.map(args => outlines.hasTakenAway(args))).toEqual([true, true, false, false]);
});
