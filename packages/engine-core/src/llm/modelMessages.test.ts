import { expect, test } from 'vitest';
import { generate, type ModelMessage } from './modelClient.ts';
import { createModel } from './modelFactory.ts';

const look = (step: number): ModelMessage[] => [
  {
    role: 'assistant',
    content: [{ type: 'tool-call', toolCallId: `c${step}`, toolName: 'click', input: {} }],
  },
  {
    role: 'tool',
    content: [
      {
        ...{ type: 'tool-result', toolCallId: `c${step}`, toolName: 'click' },
        // Of earlier pages only a note is left.
        output: { type: 'json', value: step > 1 ? { step, pageSnapshot: '- main' } : { step } },
      },
    ],
  },
  { role: 'user', content: step > 2 ? [{ type: 'image', image: 'UE5H' }] : 'Go on' },
];

test('what an agent sends again and again is marked where a provider asks for that', async () => {
  let body = '';
  const fetch = async (_: unknown, init?: RequestInit) => {
    body = String(init?.body);
    return new Response('{}', { status: 400 });
  };
  const model = createModel('anthropic:claude-sonnet-4-6', { anthropic: 'key' }, { fetch });
  const messages: ModelMessage[] = [{ role: 'user', content: 'Go' }, ...[1, 2, 3].flatMap(look)];
  await generate({ model, system: 'You test.', messages }).catch(() => {});

  const { system, messages: sent } = JSON.parse(body);
  const cache_control = { type: 'ephemeral' };
  expect(system).toEqual([{ type: 'text', text: 'You test.', cache_control }]);
  // The picture will go, and so will the pages at another time: a mark stands right before each.
  const parts: Record<string, unknown>[] = sent.flatMap((message: { content: object[] }) => message.content);
  expect(parts.filter(part => part.cache_control)).toMatchObject([
    { type: 'tool_use', id: 'c2' },
    { tool_use_id: 'c3' },
  ]);
});
