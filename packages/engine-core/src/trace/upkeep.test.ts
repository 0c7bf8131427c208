/*
 * Runs the upkeep of a conversation on small hand-made traces: open calls are dropped or answered,
 * old screenshots go, and pages that the agent has left shrink. The passes change the trace in
 * place, so several tests push further turns onto one array, run a pass again and compare what is
 * left. Repeating a pass must change nothing, and what was sent before must stay as it is.
 * Structured clones have new part objects, so they show that the result does not hang on what the
 * module remembers by object.
 */
import type { FunctionResponsePart, TraceEntry, TracePart } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { describeForModel } from '../actions/actionResponse.ts';
import { EARLIER_PAGE_NOTE } from './earlierPage.ts';
import { geminiToModelMessages } from './messageAdapter.ts';
import {
  needsWholeOutline,
  patchDanglingToolCalls,
  stripOldPageSnapshots,
  stripOldScreenshots,
  trimDanglingToolCalls,
} from './upkeep.ts';

const user = (...parts: TracePart[]): TraceEntry => ({ role: 'user', parts });
const model = (...parts: TracePart[]): TraceEntry => ({ role: 'model', parts });
const call = (id: string): TracePart => ({ functionCall: { id, name: 'click_at', args: {} } });
const result = (response: Record<string, unknown>, id = 'a') => ({
  functionResponse: { id, name: 'click_at', response },
});
/**
 * PNG is the default because only that type can count as a screenshot; a JPEG is left alone like
 * an attached photo.
 */
const picture = (data: string, mimeType = 'image/png') => ({ inlineData: { data, mimeType } });

function createHost() {
  const emit = vi.fn();
  return {
    sessionId: 's',
    baseDeps: { sink: { emit, flush: async () => {}, destroy() {} } },
    log() {},
    emit,
  };
}

test('after a stop, no call is left open at the end or in the middle', () => {
  const host = createHost();
  const stopped = [user({ text: 'Go' }), model(call('a')), model({ text: 'Now' }, call('b'))];
  const trimmed = [...stopped];
  trimDanglingToolCalls(host, trimmed);
  // Both model entries go, the last one together with its text, because trimming goes on while the
  // last entry holds a call.
  expect(trimmed).toEqual(stopped.slice(0, 1));

  expect(patchDanglingToolCalls(host, stopped)).toBe(true);
  // One answer lands between the two model entries and one at the end, so the second pass finds
  // nothing open and returns false.
  expect(stopped.map(({ role }) => role)).toEqual(['user', 'model', 'user', 'model', 'user']);
  expect(stopped[4]).toMatchObject(user(result({ status: 'interrupted' }, 'b')));
  expect(patchDanglingToolCalls(host, stopped)).toBe(false);
});

test('the model gets the pictures of its latest answer, and of the others only what the user attached', () => {
  const nested = result({});
  const begin = [
    user(picture('1'), picture('photo', 'image/jpeg')),
    user({ functionResponse: { ...nested.functionResponse, parts: [picture('2')] } }),
  ];
  const answer = model({ text: 'Filling in the form' });
  const trace = [...structuredClone(begin), answer, user(picture('3'), picture('4'))];
  stripOldScreenshots(trace);
  const photo = user(picture('photo', 'image/jpeg'));
  const emptied = user({ functionResponse: { ...nested.functionResponse, parts: [] } });
  expect(trace).toEqual([photo, emptied, answer, user(picture('3'), picture('4'))]);

  // An answer without a picture, or with the same again, leaves the app as it was seen last.
  const seen = structuredClone(trace);
  const waited = { ...picture('4'), _caption: 'After wait:' };
  const note = {
    ...picture('', 'text/plain'),
    _caption: 'After wait, the app looks as in the last picture.',
  };
  // None of these three turns shows anything new, so pictures 3 and 4 stay in place. The repeated
  // data "4" becomes a note, whose caption turns "After wait:" into "After wait,". The pass runs
  // twice each time because it must neither take that note for a new picture nor remove it.
  for (const parts of [[{ text: 'Noted' }], [waited], [{ text: 'Reported' }]]) {
    trace.push(answer, user(...parts));
    stripOldScreenshots(trace);
    stripOldScreenshots(trace);
  }
  const since = [{ text: 'Noted' }, note, { text: 'Reported' }].flatMap(part => [answer, user(part)]);
  expect(trace).toEqual([...seen, ...since]);
  expect(JSON.stringify(geminiToModelMessages(trace))).toContain(
    `{"role":"user","content":"${note._caption}"}`,
  );

  trace.push(answer, user(picture('5')));
  // Picture 5 differs from picture 4, so 3 and 4 go, and the note with them: it would otherwise
  // point to a picture that is gone.
  stripOldScreenshots(trace);
  expect(trace.flatMap(({ parts }) => parts.filter(part => 'inlineData' in part))).toEqual([
    picture('photo', 'image/jpeg'),
    picture('5'),
  ]);
});

/**
 * Banner, link and button are the same on each page, so only the heading and what `more` adds can
 * be news between two pages.
 */
const page = (name: string, more = '') => `- banner [ref=e1]:
  - link "Lamp shop" [ref=e2]
- main [ref=e3]:
  - heading "${name}" [ref=e4]
  - button "Buy" [ref=e5]${more}`;
const shown = (name: string, more?: string) => result({ pageSnapshot: page(name, more) });
const changed = (text: string) =>
  result({ pageSnapshot: `- status [ref=e9]: ${text}`, snapshotKind: 'incremental' });
/** What the model reads of each page. */
const outlinesFor = (trace: TraceEntry[]) =>
  trace.flatMap(({ parts }) =>
    parts.map(part =>
      'text' in part ? part.text : (part as FunctionResponsePart).functionResponse.response.pageSnapshot,
    ),
  );

test('a page that the agent has left is shortened once, to what stands nowhere else', () => {
  const host = createHost();
  const total = '\n  - text: Total\n  - text: €42.00';
  const cart = { status: 'ok', pageSnapshot: page('Cart', total), aiSnapshot: page('Cart') };
  const trace = [user({ text: `Test\nPage snapshot:\n${page('Shop')}` })];
  trace.push(user(shown('Lamp', '\n  - text: €42.00')), user(changed('Saved')), user(changed('Saved')));
  stripOldPageSnapshots(host, trace);
  const start = `Test\nPage snapshot:\n${EARLIER_PAGE_NOTE}\n- heading "Shop"`;
  const saved = '- status [ref=e9]: Saved';
  expect(outlinesFor(trace)).toEqual([start, page('Lamp', '\n  - text: €42.00'), saved, saved]);

  trace.push(user(result(cart)));
  stripOldPageSnapshots(host, trace);
  // The amount is on the next page too, but what it is the price of is not.
  const lamp = '- heading "Lamp"\n- text: €42.00';
  // Both messages stay although they are equal, because short changes are not compared with what
  // is known; only their handles go.
  const left = [start, lamp, '- status: Saved', '- status: Saved'];
  expect(outlinesFor(trace)).toEqual([...left, page('Cart', total)]);
  // The loop's guards still read what the tool returned.
  expect(cart.aiSnapshot).toBe(page('Cart'));

  // After a restart as well, what was sent before stays the same letter by letter.
  const restored = structuredClone(trace);
  // Two pages in one entry belong together, so Pay stays whole beside the newer Paid.
  restored.push(user(shown('Pay'), shown('Paid')));
  stripOldPageSnapshots(host, restored);
  stripOldPageSnapshots(host, restored);
  const short = '- heading "Cart"\n- text: Total\n- text: €42.00';
  expect(outlinesFor(restored)).toEqual([...left, short, page('Pay'), page('Paid')]);
  // Without the last entry, the newest outline is the shortened Cart, which is no whole page to
  // build on.
  expect(needsWholeOutline(restored.slice(0, -1))).toBe(true);
});

test('models read the same of an earlier page for good, and the conversation holds it once', () => {
  const host = createHost();
  const trace = [user({ text: 'Test the shop' })];
  const read = (messages: readonly unknown[]) => messages.map(message => JSON.stringify(message));
  let before: string[] = [];
  // Each round adds a call and its answer. In the third there are seven messages, and the first
  // three must equal the first three of the round before; only the page just left may differ.
  for (let index = 0; index < 30; index += 1) {
    const row = `\n  - row:\n    - cell "Lamp ${index}"\n    - cell "€${index}.00"`;
    const response = { url: `https://shop.test/${index % 3}`, pageSnapshot: page(`Shop ${index}`, row) };
    trace.push(model(call(`${index}`)), user(result(response, `${index}`)));
    stripOldPageSnapshots(host, trace);
    const now = read(geminiToModelMessages(trace));
    // The page before this one has just been shortened.
    expect(now.slice(0, -4)).toEqual(before.slice(0, -2));
    before = now;
  }
  const { response } = (trace[2]!.parts[0] as FunctionResponsePart).functionResponse;
  expect(before[2]).toContain(JSON.stringify(response.pageSnapshot).slice(1, -1));
  expect(read(geminiToModelMessages(structuredClone(trace)))).toEqual(before);
});

test('without pictures, earlier pages keep all that they said', () => {
  const trace = [user(shown('Lamp')), user(shown('Cart'))];
  // The last argument turns off the comparison with other pages, so the link and the button stay
  // although Cart has them too.
  stripOldPageSnapshots(createHost(), trace, true);
  expect(outlinesFor(trace)[0]).toBe('- banner:\n  - link "Lamp shop"\n- heading "Lamp"\n- button "Buy"');
});

test('a message alone does not take the place of the page on which it came', () => {
  const saved = { screenshot: '', url: 'https://app.test/', domChanges: 'Saved' };
  const message = user(result({ ...describeForModel('click_at', {}, saved) }));
  // If a message counted as a whole page, Cart would be a page that the agent has left, and would
  // be shortened.
  const trace = [user(shown('Cart')), message, message, message];
  stripOldPageSnapshots(createHost(), trace);
  expect(outlinesFor(trace)[0]).toBe(page('Cart'));
});

test('a page is shown whole again when no whole outline is left, or too many changes came since', () => {
  const opening = user({ text: `Test\nPage snapshot:\n- text: Loading` });
  expect(needsWholeOutline([opening, user(changed('Ready'))])).toBe(false);
  const form = user(changed('x'.repeat(9000)));
  // Two forms come to some 18,000 characters, below the bearable 40,000; the five in the next
  // check come to some 45,000.
  expect(needsWholeOutline([opening, form, form])).toBe(false);
  expect(needsWholeOutline([opening, form, form, form, form, form])).toBe(true);
  expect(needsWholeOutline([user({ text: 'Summary' }), user(changed('Ready'))])).toBe(true);
});

test('what a pass cut out of the pages is reported once', () => {
  const host = createHost();
  const list = Array.from({ length: 40 }, (_, index) => `- listitem: ${index}`).join('\n');
  const trace = [user(result({ pageSnapshot: list })), user(result({ pageSnapshot: list }))];
  stripOldPageSnapshots(host, trace);
  stripOldPageSnapshots(host, trace);
  // The folds of both lists are summed up in one event. The second pass finds the outlines as the
  // first left them and has nothing to report.
  expect(host.emit.mock.calls).toEqual([
    [expect.objectContaining({ kind: 'pageSnapshot.structuralStrip', foldedRunCount: 2, capHit: false })],
  ]);
});

test('what the task names or the agent has entered stays in the middle of a long list', () => {
  const articles = Array.from({ length: 60 }, (_, index) => `  - listitem: Article ${100 + index}`);
  const list = ['- list:', ...articles].join('\n');
  const entered = {
    functionCall: { name: 'type_text_at', args: { label: 'Name', text: 'Article 135' }, id: 'c' },
  };
  const trace = [
    user({ text: 'Check that the list no longer shows "Article 130".' }),
    { role: 'model' as const, parts: [entered] },
    user(result({ pageSnapshot: list })),
  ];
  stripOldPageSnapshots(createHost(), trace);
  const told = String(outlinesFor(trace.slice(2))[0]).split('\n');
  // The list itself and Articles 100 to 118 fill the first twenty lines. The 11 elided items are
  // then 119 to 129, the 4 are 131 to 134, and the 14 are 136 to 149: a named item splits the run
  // that would have swallowed it.
  expect(told.slice(20, 25)).toEqual(
    [
      '- [11 listitem items elided under list]',
      '- listitem: Article 130',
      '- [4 listitem items elided under list]',
      '- listitem: Article 135',
      '- [14 listitem items elided under list]',
    ].map(line => `  ${line}`),
  );
});
