/*
 * Checks the numbered lines into which `actionLines` turns recorded actions and their effects.
 * Small builders make an action or a changed row, and `linesOf` runs them through `actionLines`
 * with one fixed claim. The tests then compare the whole text or the lines that matter, so
 * wording, order and indentation all count. Most cases turn on what is left out, counted or
 * folded, because a long record has to fit into limited room.
 */
import { expect, test } from 'vitest';
import type { PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { formatTransientDomAnnotation } from '../../trace/transientAnnotations.ts';
import { actionLines } from './evidenceLines.ts';

/**
 * The empty `changes` makes this count as an action: `deedsIn` takes only entries with changes, an
 * error or a note, and an empty array is truthy. `more` is spread last, so a test can replace even
 * the tool.
 */
const click = (label: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: 0,
  toolName: 'click_at',
  label,
  changes: [],
  ...more,
});
const row = (name: string, what: PageChange['what'] = 'came'): PageChange => ({ what, role: 'row', name });
/**
 * As a continuation the list opens with "[…]", which the slice drops, and lacks the closing line
 * that nothing else was done. The claim matters only beyond 30 actions, when earlier effects are
 * picked by its words.
 */
const linesOf = (...actions: EvidenceAction[]) =>
  actionLines(actions, 'The total of Berta is wrong', true)
    .slice(1)
    .map(({ line }) => line);

test('the judge reads what the browser alone knows: keys, answered dialogs, and why a control did nothing', () => {
  const target = { tag: 'button', role: '', text: 'Send', accessibleName: 'Send' };
  // The label wins over the name, so "City" is expected below and not "city".
  const unmetRequiredFields = [{ label: 'City', name: 'city', type: 'text' }];
  const clickTarget = {
    ...target,
    disabled: false,
    form: { unmetRequiredFields, isHeldBack: true as const },
  };
  const note = 'The page showed a confirm dialog: "Delete?". It was cancelled.';
  // Without a label or a click target, the intent is all that can say what the keys were for.
  const undo = { timestamp: 0, toolName: 'key_combination', keys: ['Control', 'z'], intent: 'Take it back' };
  const held = click('5', { heldKeys: ['Control'], note });
  expect(linesOf(held, click('Send', { clickTarget }), { ...undo, changes: [] })).toEqual([
    '1. click "5" with Control held',
    `   - ${note}`,
    '2. click "Send"',
    '   - the browser held the form back and told people so, as these fields were not filled in properly: City',
    '3. key combination Control+z (meant: Take it back)',
  ]);
});

test('which stored password was typed tells whether it was the old one that is refused', () => {
  const typing = { toolName: 'type_project_credential_at', credential: 'dana (2)' };
  expect(linesOf(click('Password', typing))).toEqual(['1. type project credential "Password" of "dana (2)"']);
});

test('an address that leads elsewhere is told as it was opened, or nobody seems to have opened it', () => {
  const open = (url: string, requestedUrl?: string) =>
    linesOf(click('', { toolName: 'navigate', url, requestedUrl }));
  const shop = 'https://shop.test/';
  expect(open(shop, 'https://shop.test/sale')).toEqual([
    '1. navigate https://shop.test/sale, after which the browser stood at https://shop.test/',
  ]);
  // Each of these resolves to the address where the browser stood: the missing slash is added in
  // parsing, and "/" is resolved against that address.
  for (const asked of [shop, 'https://shop.test', '/', undefined]) {
    expect(open(shop, asked)).toEqual(['1. navigate https://shop.test/']);
  }
});

test('a tap that has left a phone as it was is told as that: a heart may be dead, or was red before', () => {
  const inVain = { toolName: 'mobile_tap', effectObserved: false };
  const late = click('Heart', { ...inVain, changes: [row('Momo')] });
  // The third click reports no effect either, but `click_at` is no tap on a phone, so it gets no
  // line. The second has a change, which outweighs the flag.
  const told = linesOf(click('Heart', inVain), late, click('Heart', { effectObserved: false }));
  expect(told.filter(line => line.startsWith('   '))).toEqual([
    '   - nothing changed, not even looks',
    '   - row "Momo" appeared',
  ]);
});

test('of a long run the judge reads every action, and of early effects those that the claim is about', () => {
  const early = click('Add', { changes: [row('Berta 12.50')] });
  // With the first click these make 151 actions. The last 30 keep their effects, and those of the
  // 121 before share 8000 characters, where the row with "Berta" ranks first.
  const others = Array.from({ length: 150 }, (_, index) =>
    click(`Entry ${index}`, { changes: [row(`${'Something else '.repeat(9)}${index}`)] }),
  );
  const told = linesOf(early, ...others);
  expect(told.slice(0, 2)).toEqual(['1. click "Add"', '   - row "Berta 12.50" appeared']);
  // Only effects are dropped, so the numbering has no gaps.
  expect(told.filter(line => /^\d+\. /.test(line))).toHaveLength(151);
  expect(told.join('').length).toBeLessThan(25_000);
});

test('the judge reads of a refused download, also when its answer came late, and of a refused write once', () => {
  const refused = (url: string) => ({
    consoleErrors: [
      { text: `Failed to load resource: the server responded with a status of 404 (Not Found) ${url}` },
    ],
  });
  const [file, move] = ['http://files.test/fs/reply%20%25232.txt?download', 'http://files.test/mv'];
  const write = { method: 'PUT', url: move, status: 404, durationMs: 9 };
  // A look has no `changes` and becomes no action of its own; its events go to the action before
  // it.
  const look = { timestamp: 0, toolName: 'screenshot', events: refused(file) };
  const told = `   - the request of ${file} was answered with status 404`;
  expect(linesOf(click('Download', { events: refused(file) }))).toEqual(['1. click "Download"', told]);
  expect(linesOf(click('Download'), look)).toEqual(['1. click "Download"', told]);
  // The console and the list of writes report the same address, and the write is the one told,
  // since it also knows the method.
  expect(linesOf(click('Move', { events: { ...refused(move), recentWrites: [write] } }))).toEqual([
    '1. click "Move"',
    `   - PUT ${move} was answered with status 404`,
  ]);
});

test('of entries that read the same the judge reads how many came, or nobody could tell which one is new', () => {
  // Two equal rows stay below the four from which a group is folded, so they are counted instead.
  const open = (count: number) => click('May 5', { changes: Array(count).fill(row('Dentist')) });
  expect(linesOf(open(1), open(2))).toEqual([
    ...['1. click "May 5"', '   - row "Dentist" appeared'],
    ...['2. click "May 5"', '   - 2 × row "Dentist" appeared'],
  ]);
});

test('a menu that opens is one effect, and hides no other', () => {
  const entries =
    'Insert row above,Insert row below,Insert column left,Insert column right,Remove row,Remove column,Undo,Redo,Read only,Alignment ▶,Add comment,Delete comment';
  const names = entries.split(',');
  const quoted = names.map(name => `"${name}"`).join(', ');
  // Groups are formed by kind of change and role together, so the row that went is not folded in
  // with the twelve that came.
  const changes = [...names.map(name => row(name)), row('Emil 4 61.9', 'gone')];
  expect(linesOf(click('Zoe', { changes }))).toEqual([
    '1. click "Zoe"',
    `   - 12 × row appeared: ${quoted}`,
    '   - row "Emil 4 61.9" disappeared',
  ]);
});

test('the judge knows once that an effect had more to it, or what came last would seem not to have come', () => {
  // Each has a role of its own, so nothing folds and 15 effects meet the limit of 12.
  const changes = Array.from({ length: 15 }, (_, index) => ({
    ...row(`Entry ${index}`),
    role: `kind ${index}`,
  }));
  const more: PageChange = { what: 'more', role: 'page', name: '' };
  expect(linesOf(click('Import', { changes: [...changes, more] })).slice(-2)).toEqual([
    '   - kind 11 "Entry 11" appeared',
    '   - more changes, not listed',
  ]);
});

test('a clock on the page, whose every second is a message that went by, leaves room for what was done', () => {
  // Five messages of one role fold into one line. With nine other kinds and the row that went,
  // that makes 11 lines; unfolded it would be 15, and the last would be cut.
  const seconds = Array.from({ length: 5 }, (_, second) => `12:00:0${second}`);
  const changes = [
    ...seconds.map((name): PageChange => ({ what: 'came', role: 'status', name })),
    ...Array.from({ length: 9 }, (_, index) => ({ ...row(`Entry ${index}`), role: `kind ${index}` })),
    row('Emil 4 61.9', 'gone'),
  ];
  const pageSnapshot = seconds
    .map(name => formatTransientDomAnnotation(name, '(role=span, appeared T+0.0s, lasted 1000ms)'))
    .join('\n');
  expect(linesOf(click('Delete', { changes, pageSnapshot })).at(-1)).toBe(
    '   - row "Emil 4 61.9" disappeared',
  );
});
