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
        output: { type: 'json', value: { step } },
      },
    ],
  },
  { role: 'user', content: [{ type: 'image', image: 'UE5H' }] },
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
  // The newest two pictures will go, so the mark stands right before them.
  const parts: Record<string, unknown>[] = sent.flatMap((message: { content: object[] }) => message.content);
  expect(parts.filter(part => part.cache_control)).toMatchObject([{ tool_use_id: 'c2' }]);
});
