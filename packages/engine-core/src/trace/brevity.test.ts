/*
 * Checks which pictures and texts survive at brevity 1, where the newest entries may hold 40,000
 * characters and older ones 1,500.
 */
import type { TraceEntry, TracePart } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { briefly } from './brevity.ts';

const user = (...parts: TracePart[]): TraceEntry => ({ role: 'user', parts });
const picture = (data: string) => ({ inlineData: { mimeType: 'image/png', data } });

test('of older pictures only the one stays that may still show the app', () => {
  const photo = { ...picture('photo'), _attachment: { name: 'a.png', path: '/a.png', sizeBytes: 5 } };
  const answer: TraceEntry = { role: 'model', parts: [{ text: 'I look at the requests' }] };
  const before = [user(picture('1'), photo), answer, user(picture('2')), answer];
  // It follows the last answer, so its 5,000 characters stay whole, and picture 2 is still the
  // last one shown, until picture 3 comes.
  const since = user({ text: 'x'.repeat(5000) });
  expect(briefly([...before, since], 1)).toEqual([user(), answer, user(picture('2')), answer, since]);
  const last = user(picture('3'));
  expect(briefly([...before, last], 1)).toEqual([user(), answer, user(), answer, last]);
});
