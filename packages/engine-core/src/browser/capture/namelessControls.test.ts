import { expect, test } from 'vitest';
import { addNamelessControls } from './namelessControls.ts';
import { type OutlineNode, writeOutline } from './outline.ts';

test('a control without a text stays in its part of the page, also when all around that part has no box', () => {
  const box = { x: 0, y: 0, width: 400, height: 300 };
  const canvas: OutlineNode = { role: 'main', ref: 'e1', box, children: [{ role: 'heading', name: 'Flow' }] };
  const outline: OutlineNode[] = [{ role: 'generic', children: [canvas, { role: 'alert', text: 'Saved' }] }];
  addNamelessControls(outline, [{ id: 1, name: 'port', box: { x: 90, y: 50, width: 10, height: 10 } }]);
  expect(writeOutline(outline)).toEqual([
    '- generic:',
    '  - main [ref=e1]:',
    '    - heading "Flow"',
    '    - generic "port" [ref=i1] [cursor=pointer]',
    '  - alert: Saved',
  ]);
});
