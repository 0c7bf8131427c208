import type { TraceEntry, TracePart } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { describeForModel } from '../actions/browserActionResponse.ts';
import {
  needsWholeOutline,
  PAGE_SNAPSHOT_OMITTED_NOTE,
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
  expect(trimmed).toEqual(stopped.slice(0, 1));

  expect(patchDanglingToolCalls(host, stopped)).toBe(true);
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

  // An answer without a picture leaves the app as it was seen last.
  trace.push(answer, user({ text: 'Noted' }));
  stripOldScreenshots(trace);
  const last = { ...picture('4'), _caption: 'The latest picture of the app:' };
  expect(trace.slice(3)).toEqual([user(), answer, user({ text: 'Noted' }, last)]);
});

const page = (name: string) => `- main "${name}":\n  - text: ${'x'.repeat(6000)}\n  - button "Buy" [ref=e1]`;
const shown = (name: string) => result({ pageSnapshot: page(name) });
const changed = (text: string) => result({ pageSnapshot: `- text: ${text}`, snapshotKind: 'incremental' });
/** What is left of each outline: all of it, the beginnings of its texts, or nothing. */
const stateOf = (trace: TraceEntry[]) =>
  trace.flatMap(({ parts }) =>
    parts.map(part => {
      const text = 'text' in part ? part.text : JSON.stringify(part);
      if (text.includes('[line trimmed]')) return 'short';
      return text.includes('- text: ') ? 'whole' : 'gone';
    }),
  );

test('the newest page stays with all its changes, the one before shrinks, the oldest goes', () => {
  const host = createHost();
  const answered = { status: 'ok', pageSnapshot: page('Cart'), aiSnapshot: page('Cart') };
  const opening = user({ text: `Test\nPage snapshot:\n${page('Shop')}` });
  const trace = [opening, user(shown('Lamp')), user(result(answered)), user(changed('One lamp'))];
  trace.push(user(changed('Two lamps')));
  stripOldPageSnapshots(host, trace);
  expect(stateOf(trace)).toEqual(['gone', 'short', 'whole', 'whole', 'whole']);
  expect(trace[0]).toEqual(user({ text: `Test\nPage snapshot:\n${PAGE_SNAPSHOT_OMITTED_NOTE}` }));
  // The loop's guards still read what the tool returned.
  expect(answered.aiSnapshot).toBe(page('Cart'));

  const before = structuredClone(trace);
  stripOldPageSnapshots(host, trace);
  expect(trace).toEqual(before);
  // Without the newer pages, the note must not pass for an empty page.
  stripOldPageSnapshots(host, trace.slice(0, 1));
  expect(trace[0]).toEqual(before[0]);

  trace.push(user(shown('Pay'), shown('Paid')));
  stripOldPageSnapshots(host, trace);
  expect(stateOf(trace)).toEqual(['gone', 'gone', 'gone', 'gone', 'gone', 'whole', 'whole']);
});

test('a message alone does not take the place of the page on which it came', () => {
  const saved = { screenshot: '', url: 'https://app.test/', domChanges: 'Saved' };
  const message = user(result({ ...describeForModel('click_at', {}, saved) }));
  const trace = [user(shown('Cart')), message, message, message];
  stripOldPageSnapshots(createHost(), trace);
  expect(stateOf(trace)[0]).toBe('whole');
});

test('a page is shown whole again when no whole outline is left, or too many changes came since', () => {
  const opening = user({ text: `Test\nPage snapshot:\n- text: Loading` });
  expect(needsWholeOutline([opening, user(changed('Ready'))])).toBe(false);
  const form = user(changed('x'.repeat(9000)));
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
  expect(host.emit.mock.calls).toEqual([
    [expect.objectContaining({ kind: 'pageSnapshot.structuralStrip', foldedRunCount: 2, capHit: false })],
  ]);
});
