/*
 * Plays one scripted turn in which the model repeats a password before and after typing it, then
 * compares what the browser was given with what the sink received.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newSmallAgent, say } from '../runtime/runtime.fixture.ts';

test('no diagnostic event repeats a password, neither before it is typed nor afterwards', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const { agent, session, script, sinkEvents, browserActions } = newSmallAgent();
  const typing = callTool('type_text_at', { ref: 'e1', text: 'hunter2!x' });
  script([...say('I type hunter2!x.'), ...typing], say('The shop took hunter2!x.'));
  await agent.sendMessage(session, 'Sign in with hunter2!x');
  expect(browserActions.at(-1)?.args.text).toBe('hunter2!x');
  expect(sinkEvents.filter(({ kind }) => kind === 'llm_usage')).toMatchObject([
    { chosenActions: [{ toolName: 'type_text_at' }], textResponse: 'I type [REDACTED].' },
    { textResponse: 'The shop took [REDACTED].' },
  ]);
  // The shorter stem also catches a password that was only partly replaced, in events of every
  // kind.
  expect(JSON.stringify(sinkEvents)).not.toContain('hunter');
});
