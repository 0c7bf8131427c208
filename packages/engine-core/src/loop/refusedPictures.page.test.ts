/*
 * Shrinks a real PNG through askWithPictures and then prunes the trace, to show that a picture
 * sent to the model as JPEG still counts as a screenshot that a newer one replaces.
 */
import { base64Of, type TraceEntry } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { geminiToModelMessages } from '../trace/messageAdapter.ts';
import { stripOldScreenshots } from '../trace/upkeep.ts';
import type { LoopHost } from './loopHost.ts';
import { askWithPictures } from './refusedPictures.ts';

test('the picture of a long page, made smaller for the model, leaves the conversation like all others', async () => {
  const canvas = new OffscreenCanvas(100, 9000);
  canvas.getContext('2d')?.fillRect(0, 0, 100, 9000);
  const page = await canvas.convertToBlob({ type: 'image/png' });
  const data = base64Of(new Uint8Array(await page.arrayBuffer()));
  const trace: TraceEntry[] = [{ role: 'user', parts: [{ inlineData: { mimeType: 'image/png', data } }] }];
  const model = fakeModel(async () => modelAnswer([]));
  const asked: string[] = [];
  await askWithPictures({ model } as LoopHost, trace, async input => {
    asked.push(JSON.stringify(geminiToModelMessages(input)));
    return {} as never;
  });
  // The part in the trace keeps its label image/png although its data is now JPEG, so the adapter
  // has to take the media type from the data. Going by the label would tell the model a false one.
  expect(asked[0]).toContain('"mediaType":"image/jpeg"');

  trace.push({ role: 'model', parts: [{ text: 'On' }] });
  trace.push({ role: 'user', parts: [{ inlineData: { mimeType: 'image/png', data: 'next' } }] });
  stripOldScreenshots(trace);
  expect(trace[0]?.parts).toEqual([]);
});
