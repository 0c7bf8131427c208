import type { DesktopAPI } from '@zorvanta/shared/channels';
import { beforeAll, expect, test, vi } from 'vitest';
import { modelAnswer } from '../../../engine-core/src/llm/fakeModel.fixture.ts';
import { callTool } from '../../../engine-core/src/runtime/runtime.fixture.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { namingAccounts } from './namingAccounts.ts';

beforeAll(async () => {
  await startPlatform();
});

test('whoever changes a plan as the user wishes reads the name of an account that only the sentence tells', async () => {
  const asked: string[] = [];
  const doGenerate = async ({ options }: { options: unknown }) => {
    asked.push(JSON.stringify(options));
    const secrets = [{ secret: 'fietsbel', is: 'password', whose: 'piet' }];
    return modelAnswer(callTool('return_answer', { secrets }));
  };
  const keys = { getAllApiKeys: async () => ({ openai: 'key' }), listProjectCredentials: async () => [] };
  vi.stubGlobal('desktopAPI', { llm: { doGenerate }, secrets: keys } as unknown as DesktopAPI);
  const named = await namingAccounts('p1', 'Log in met piet en wachtwoord fietsbel');
  expect(named).toBe('Log in met piet en wachtwoord [project credential "piet"]');
  expect(asked).toHaveLength(1);
});

test('a note keeps its words when no model tells which of them is a password', async () => {
  const secrets = [{ secret: 'marmalade', is: 'password', whose: 'otto' }];
  const answers = [callTool('return_answer', { secrets })];
  const doGenerate = async () => {
    const answer = answers.shift();
    if (!answer) throw new Error('The model cannot be reached');
    return modelAnswer(answer);
  };
  const keys = { getAllApiKeys: async () => ({ openai: 'key' }), listProjectCredentials: async () => [] };
  vi.stubGlobal('desktopAPI', { llm: { doGenerate }, secrets: keys } as unknown as DesktopAPI);
  vi.spyOn(console, 'error').mockReturnValue();
  const note = 'At the demo, otto gets in by marmalade';
  const keep = () => namingAccounts('p1', note, true);
  expect(await keep()).toBe('At the demo, otto gets in by [project credential "otto"]');
  expect(await keep()).toBe(note);
});
