import type { TraceEntry, TracePart } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import {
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

test('the newest two screenshots stay, wherever they are, and all other files', () => {
  const nested = result({});
  const trace = [
    user(picture('1'), picture('photo', 'image/jpeg')),
    user({ functionResponse: { ...nested.functionResponse, parts: [picture('2'), picture('3')] } }),
    user(picture('4')),
  ];
  stripOldScreenshots(trace);
  expect(trace).toEqual([
    user(picture('photo', 'image/jpeg')),
    user({ functionResponse: { ...nested.functionResponse, parts: [picture('3')] } }),
    user(picture('4')),
  ]);
});

test('of three pages the newest stays, the one before shrinks, the oldest goes', () => {
  const host = createHost();
  const page = '- main:\n  - text: Hello\n  - button "Buy" [ref=e1]';
  const answered = { status: 'ok', pageSnapshot: page, aiSnapshot: page };
  const trace = [
    user({ text: `Test\nPage snapshot:\n${page}` }),
    user(result(answered)),
    user(result(answered)),
  ];
  stripOldPageSnapshots(host, trace);
  const shortened = expect.stringMatching(
    /^\[pageSnapshot structural outline: .*\]\n- main:\n {2}- button "Buy" \[ref=e1\]$/,
  );
  expect(trace).toEqual([
    user({ text: `Test\nPage snapshot:\n${PAGE_SNAPSHOT_OMITTED_NOTE}` }),
    user(result({ status: 'ok', pageSnapshot: shortened })),
    user(result({ status: 'ok', pageSnapshot: page })),
  ]);
  // The loop's guards still read what the tool returned.
  expect(answered.aiSnapshot).toBe(page);
  expect(host.emit).not.toHaveBeenCalled();

  const before = structuredClone(trace);
  stripOldPageSnapshots(host, trace);
  expect(trace).toEqual(before);
  // Without the two newer pages, the note must not pass for an empty page.
  stripOldPageSnapshots(host, trace.slice(0, 1));
  expect(trace[0]).toEqual(before[0]);

  trace.push(user(result({ pageSnapshot: page })));
  stripOldPageSnapshots(host, trace);
  expect(trace.slice(1)).toEqual([
    user(result({ status: 'ok' })),
    user(result({ status: 'ok', pageSnapshot: shortened })),
    user(result({ pageSnapshot: page })),
  ]);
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
