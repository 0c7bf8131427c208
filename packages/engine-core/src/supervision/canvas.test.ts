/*
 * Covers the two aids for pages drawn on a canvas: a cheap hash that tells whether the screenshot
 * changed, and a reminder added to the trace that the model reads. The second test calls
 * `withCanvasStrategy` three times on one host, because its flag carries over from call to call.
 */
import type { TraceEntry } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { hashScreenshotSample } from './canvasProgress.ts';
import { withCanvasStrategy } from './canvasStrategy.ts';

test('a changed picture has another hash, whatever its size', () => {
  // 99,000 characters are read in steps of 193, so most are skipped. The variants differ at the
  // first character or in length, which the hash does cover.
  const picture = 'iVBORw0KGgo'.repeat(9000);
  const hashes = ['', 'a', 'b', picture, `${picture}b`, `b${picture.slice(1)}`].map(hashScreenshotSample);
  expect(hashes[0]).toBe('0:0');
  expect(new Set(hashes).size).toBe(hashes.length);
  expect(hashScreenshotSample(picture)).toBe(hashes[3]);
});

test('the model is reminded how to work on a canvas as long as it sees one', () => {
  const changes: string[] = [];
  const host = {
    loopGuards: { _canvasStrategyActive: false },
    log: (_level: string, _source: string, text: string) => void changes.push(text),
  };
  const question: TraceEntry = { role: 'user', parts: [{ text: 'Draw a note' }] };
  const result: TraceEntry = {
    role: 'user',
    parts: [{ functionResponse: { name: 'click_at', response: {}, id: 'c1' } }],
  };
  const reminder = { text: expect.stringContaining('CANVAS APP STRATEGY') };

  expect(withCanvasStrategy(host, [question], true, 1)).toEqual([
    { role: 'user', parts: [...question.parts, reminder] },
  ]);
  expect(withCanvasStrategy(host, [question, result], true, 2)).toEqual([
    question,
    result,
    { role: 'user', parts: [reminder] },
  ]);
  expect(question.parts).toHaveLength(1);
  expect(withCanvasStrategy(host, [question], false, 3)).toEqual([question]);
  // Three calls but two log lines: the second call found the flag already set.
  expect(changes).toHaveLength(2);
});
