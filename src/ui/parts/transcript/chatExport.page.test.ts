import { chatRepo, DEFAULT_SESSION_CONFIG, getPlatform, startPlatform } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { archiveOf } from './chatExport.ts';

const png = btoa('a PNG');
const jpeg = `/9j/${btoa('a JPEG')}`;

test('an exported chat has everything that was said and seen, and each picture once, as a file', async () => {
  await startPlatform();
  const { id: sessionId } = await chatRepo.createSession('p1', DEFAULT_SESSION_CONFIG);
  await chatRepo.updateSessionFields(sessionId, {
    conversationTrace: [
      { role: 'user', parts: [{ inlineData: { mimeType: 'image/png', data: png } }] },
      {
        role: 'user',
        parts: [
          {
            functionResponse: {
              name: 'click_at',
              response: {},
              parts: [{ inlineData: { mimeType: 'image/webp', data: jpeg } }],
            },
          },
        ],
      },
      { role: 'model', parts: [{ text: 'Done', thoughtSignature: 'secret mark' }] },
    ],
  });
  await getPlatform().imageStorage.save({
    type: 'message',
    projectId: 'p1',
    sessionId,
    messageId: 'stored',
    base64: png,
  });
  const message = (id: string, fields: Partial<ChatMessage>): ChatMessage => ({
    id,
    sessionId,
    role: 'system',
    timestamp: 1000,
    ...fields,
  });
  const messages = [
    message('stored', { hasScreenshot: true }),
    message('inline', { actionArgs: { intent: 'Look', actionScreenshot: jpeg } }),
    message('typed', {
      role: 'user',
      text: 'Log in with hunter-2024 on https://ann:kettle-9731@shop.test',
      passwords: [{ start: 12, length: 11, account: 'Ann' }],
    }),
    message('run', { actionName: 'run_complete', actionArgs: { screenshots: [{ base64: png }, { at: 2 }] } }),
  ];
  await chatRepo.addMessage({ ...messages[1]!, a11ySnapshotText: 'button "Pay"' });

  const files = unzipSync(await archiveOf({ sessionId, messages, projectId: 'p1' }, 'now'));
  expect(Object.keys(files).sort()).toEqual([
    'chat-export.json',
    'screenshots/action_inline.jpg',
    'screenshots/msg_stored.png',
    'screenshots/run_run_0.png',
    'screenshots/trace_0.png',
    'screenshots/trace_1.jpg',
  ]);
  expect(strFromU8(files['screenshots/msg_stored.png']!)).toBe('a PNG');
  const text = strFromU8(files['chat-export.json']!);
  const { session, messages: exported, sessionFinished } = JSON.parse(text);
  expect(text).not.toContain('secret mark');
  expect(text).not.toContain(png);
  expect(session.conversationTrace[0].parts).toEqual([{ imagePath: 'screenshots/trace_0.png' }]);
  expect(exported[1].actionArgs).toEqual({ intent: 'Look', screenshotPath: 'screenshots/action_inline.jpg' });
  expect(exported[1].a11ySnapshotText).toBe('button "Pay"');
  expect(exported[2].text).toBe('Log in with ••• on https://shop.test');
  expect(exported[3].actionArgs.screenshots[1]).toEqual({ at: 2 });
  expect(sessionFinished).toBe(new Date(1000).toISOString());
});
