/*
 * Gives hand-made outlines with boxes to `addNamelessControls` and compares the lines written from
 * them. The call changes the outline in place, so each test builds its own and writes it
 * afterwards. The boxes around a control are listed from the nearest outwards, as their index
 * counts as distance.
 */
import { expect, test } from 'vitest';
import type { NamelessControl } from '../../inPage/capture/namelessControls.ts';
import { addNamelessControls } from './namelessControls.ts';
import { type OutlineNode, writeOutline } from './outline.ts';

const port = (around: NamelessControl['around']): NamelessControl => ({
  id: 1,
  name: 'port',
  box: { x: 90, y: 50, width: 10, height: 10 },
  around,
});

test('a control without a text stays in its part of the page, also when all around that part has no box', () => {
  const box = { x: 0, y: 0, width: 400, height: 300 };
  const canvas: OutlineNode = { role: 'main', ref: 'e1', box, children: [{ role: 'heading', name: 'Flow' }] };
  const outline: OutlineNode[] = [{ role: 'generic', children: [canvas, { role: 'alert', text: 'Saved' }] }];
  // The outer generic has no box, but `main` inside it matches at distance 0, so the control goes
  // down through both. The heading has no box to compare with, so the control comes last.
  addNamelessControls(outline, [port([box])]);
  expect(writeOutline(outline)).toEqual([
    '- generic:',
    '  - main [ref=e1]:',
    '    - heading "Flow"',
    '    - generic "port" [ref=i1] [cursor=pointer]',
    '  - alert: Saved',
  ]);
});

test('what the outline names already is not told again', () => {
  const control = port([]);
  const outline: OutlineNode[] = [{ role: 'gridcell', name: 'port', ref: 'e1', box: control.box }];
  addNamelessControls(outline, [control]);
  expect(writeOutline(outline)).toEqual(['- gridcell "port" [ref=e1]']);
});

test('a button of a dialog is not in the list that the dialog lies over', () => {
  const page = { x: 0, y: 0, width: 400, height: 300 };
  const inner = { x: 50, y: 40, width: 200, height: 100 };
  const outline: OutlineNode[] = [
    { role: 'list', ref: 'e1', box: page, children: [{ role: 'listitem', text: 'a.txt' }] },
    { role: 'dialog', ref: 'e2', box: inner, children: [{ role: 'paragraph', text: 'Sure?' }] },
  ];
  // Both boxes hold the control, but the dialog is at distance 0 and the list at 1.
  addNamelessControls(outline, [port([inner, page])]);
  expect(writeOutline(outline).slice(2)).toEqual([
    '- dialog [ref=e2]:',
    '  - paragraph: Sure?',
    '  - generic "port" [ref=i1] [cursor=pointer]',
  ]);
});
