import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';

test('"same as yesterday" finds the task of yesterday also behind a busy morning', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('exactly one token')) return say('QA_TASK_CONTINUATION');
      const number = /^(\d+)\. \((.*)\) Test the returns$/m.exec(prompt);
      // Some models repeat what they mean.
      return number ? say(`${number[1]} (${number[2]})`) : undefined;
    },
  });
  const findings = { summary: 'Fine.', scenarios: [], issues: [], areas: [] };
  const [now, day] = [Date.now(), 86_400_000];
  for (let place = 0; place < 30; place += 1) {
    const entry = { id: `${place}`, sessionId: `chat ${place}`, findings };
    const isOld = place === 20;
    const goal = isOld ? 'Test the returns' : `Test page ${place}`;
    chat.store.journal.push({ ...entry, goal, timestamp: isOld ? now - day : now - place } as never);
  }
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'It', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Same as yesterday');
  expect(chat.runtime.turn.goal).toBe('Test the returns\nSame as yesterday');
});
