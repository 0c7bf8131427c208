import { expect, test } from 'vitest';
import type { PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { actionLines } from './evidenceLines.ts';

const click = (label: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: 0,
  toolName: 'click_at',
  label,
  changes: [],
  ...more,
});
const row = (name: string, what: PageChange['what'] = 'came'): PageChange => ({ what, role: 'row', name });
const linesOf = (...actions: EvidenceAction[]) =>
  actionLines(actions, true)
    .slice(1)
    .map(({ line }) => line);

test('the judge reads which keys were held during a click', () => {
  expect(linesOf(click('5', { heldKeys: ['Control'] }))).toEqual(['1. click "5" with Control held']);
});

test('the judge reads of a refused download, also when its answer came late, and of a refused write once', () => {
  const refused = (url: string) => ({
    consoleErrors: [
      { text: `Failed to load resource: the server responded with a status of 404 (Not Found) ${url}` },
    ],
  });
  const [file, move] = ['http://files.test/fs/reply%20%25232.txt?download', 'http://files.test/mv'];
  const write = { method: 'PUT', url: move, status: 404, durationMs: 9 };
  const look = { timestamp: 0, toolName: 'screenshot', events: refused(file) };
  const told = `   - the request of ${file} was answered with status 404`;
  expect(linesOf(click('Download', { events: refused(file) }))).toEqual(['1. click "Download"', told]);
  expect(linesOf(click('Download'), look)).toEqual(['1. click "Download"', told]);
  expect(linesOf(click('Move', { events: { ...refused(move), recentWrites: [write] } }))).toEqual([
    '1. click "Move"',
    `   - PUT ${move} was answered with status 404`,
  ]);
});

test('a menu that opens is one effect, and hides no other', () => {
  const entries =
    'Insert row above,Insert row below,Insert column left,Insert column right,Remove row,Remove column,Undo,Redo,Read only,Alignment ▶,Add comment,Delete comment';
  const names = entries.split(',');
  const quoted = names.map(name => `"${name}"`).join(', ');
  const changes = [...names.map(name => row(name)), row('Emil 4 61.9', 'gone')];
  expect(linesOf(click('Zoe', { changes }))).toEqual([
    '1. click "Zoe"',
    `   - 12 × row appeared: ${quoted}`,
    '   - row "Emil 4 61.9" disappeared',
  ]);
});
