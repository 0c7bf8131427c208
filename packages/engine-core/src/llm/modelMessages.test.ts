import { expect, test } from 'vitest';
import { generate, type ModelMessage } from './modelClient.ts';
import { createModel } from './modelFactory.ts';

/** A picture comes with every answer, and a new page with each but the last. */
const look = (step: number, more: Partial<ModelMessage>): ModelMessage[] => [
  {
    role: 'assistant',
    content: [{ type: 'tool-call', toolCallId: `c${step}`, toolName: 'click', input: {} }],
  },
  {
    ...{ role: 'tool', ...more },
    content: [
      {
        ...{ type: 'tool-result', toolCallId: `c${step}`, toolName: 'click' },
        output: { type: 'text', value: `- main ${step}` },
      },
    ],
  } as ModelMessage,
  { role: 'user', content: [{ type: 'image', image: `UE5${step}` }] },
];

test('what an agent sends again and again is marked where a provider asks for that', async () => {
  let body = '';
  const fetch = async (_: unknown, init?: RequestInit) => {
    body = String(init?.body);
    return new Response('{}', { status: 400 });
  };
  const model = createModel('anthropic:claude-sonnet-4-6', { anthropic: 'key' }, { fetch });
  const page = { holdsPage: true };
  const marksOf = async (turns: ModelMessage[][]) => {
    // Of the pictures only the newest is left.
    const earlier = turns.slice(0, -1).flatMap(turn => turn.slice(0, 2));
    const messages: ModelMessage[] = [{ role: 'user', content: 'Go' }, ...earlier, ...turns.at(-1)!];
    await generate({ model, system: 'You test.', messages }).catch(() => {});
    const { system, messages: sent } = JSON.parse(body);
    const cache_control = { type: 'ephemeral' };
    expect(system).toEqual([{ type: 'text', text: 'You test.', cache_control }]);
    const parts: Record<string, unknown>[] = sent.flatMap(
      (message: { content: object[] }) => message.content,
    );
    expect(body).not.toContain('holdsPage');
    return parts.filter(part => part.cache_control).map(part => part.id ?? part.tool_use_id ?? part.text);
  };

  const [first, second, third] = [look(1, page), look(2, page), look(3, {})];
  // Before the picture, which will go; before the newest page, which will be shortened...
  expect(await marksOf([first])).toEqual(['Go', 'c1', 'c1'].slice(-2));
  // ...before the one that was shortened just now, since the request before had its mark there...
  expect(await marksOf([first, second])).toEqual(['c1', 'c2', 'c2']);
  // ...and where the request before ended, when no new page has come.
  expect(await marksOf([first, second, third])).toEqual(['c2', 'c2', 'c3']);
});
