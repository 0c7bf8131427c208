/*
 * Drives model choice, `IpcLLM` and `LlmAccessService` in a page, against a stubbed host and a
 * replaceable web client. Keys and answers come from `startHost` or `setWebClient`; results are
 * read from the returned model or key and from `llmAccessAtom`. The tests share `appStore`, so
 * those that build their own service end with `clear()`, which stops its timers and resets the
 * stored preference and grant.
 */
import type { ApiKeyRecord } from '@zorvanta/shared-types';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { type ApiClient, setWebClient } from '../bridge/webClient.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { saveAgentSettings } from '../projects/agentSettings.ts';
import { llmAccessAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { IpcLLM } from './hostModel.ts';
import { LlmAccessService, llmAccessService } from './llmAccess.ts';
import { askQuickModel, selectSessionModels } from './sessionModel.ts';

beforeAll(async () => {
  await startPlatform();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
  setWebClient(undefined);
});

/** A host with these keys; `calls` are the signals of the model calls. */
function startHost(keys: ApiKeyRecord, answers: (() => Promise<unknown>)[] = []) {
  // One entry per attempt, so its length also counts how often `IpcLLM` asked again.
  const calls: (AbortSignal | undefined)[] = [];
  // The time is taken when the key is stored, so moving the clock forward later makes the key old.
  const managed: { key?: string; timestamp: number } = { timestamp: 0 };
  vi.stubGlobal('desktopAPI', {
    secrets: {
      hasProviderKey: async (provider: 'google') => Boolean(keys[provider]),
      // A copy, since the setters change `keys` in place and a record already handed out must stay
      // as it was.
      getAllApiKeys: async () => ({ ...keys }),
      setProviderKey: async (provider: 'google', key: string) =>
        void Object.assign(keys, { [provider]: key }),
      clearProviderKey: async (provider: 'google') => void delete keys[provider],
      setManagedGeminiKey: async (key: string) => void Object.assign(managed, { key, timestamp: Date.now() }),
      getManagedGeminiKey: async () => (managed.key ? managed : null),
      clearManagedGeminiKey: async () => void delete managed.key,
    },
    llm: {
      async doGenerate(_request: unknown, signal?: AbortSignal) {
        calls.push(signal);
        // Answers are used up in order; once none is left, a call resolves to undefined.
        return answers.shift()?.();
      },
    },
  });
  return { calls };
}

test('each turn uses the model and the keys of that moment, and any key will do', async () => {
  startHost({});
  const next = async () => {
    const { model, llmProvider } = await selectSessionModels('p1');
    expect(model.provider).toBe(llmProvider);
    return (model as IpcLLM).fullModelId;
  };
  expect(await next()).toBe('google:gemini-flash-latest');
  expect(appStore.get(llmAccessAtom).hasKey).toBe(false);
  // Storing a key publishes the new state by itself, so the atom is initialized here without a
  // call to `initialize()`.
  await llmAccessService.setProviderApiKey('openai', 'key');
  expect(appStore.get(llmAccessAtom)).toMatchObject({ initialized: true, hasKey: true });
  expect(await next()).toBe('openai:gpt-5.4');
  await saveAgentSettings('p1', { model: 'openai:own-model' });
  expect(await next()).toBe('openai:own-model');
  await llmAccessService.setProviderApiKey('anthropic', 'key');
  // The saved model still names OpenAI, but its key is gone, so the turn is expected to go to the
  // provider that has one.
  await llmAccessService.clearProviderApiKey('openai');
  expect(await next()).toBe('anthropic:claude-sonnet-4-6');
});

test('where the quick model is refused or says nothing, the model of the agents answers', async () => {
  startHost({ google: 'key' });
  await saveAgentSettings('p1', { model: 'google:own' });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const asked: string[] = [];
  const refuse = () => Promise.reject(new Error('gone'));
  // Three rounds: a refusal, a blank text and a real answer. The first two add three entries each
  // to `asked` (quick model, own model, answer), the last adds two, which makes the eight below.
  for (const quick of [refuse, async () => ({ text: ' ' }), async () => ({ text: 'Quick' })]) {
    getDesktopApi()!.llm.generateText = (async ({ modelId }: { modelId: string }) => {
      asked.push(modelId);
      return modelId === 'google:own' ? { text: 'Own' } : quick();
    }) as never;
    asked.push(await askQuickModel('p1', { messages: [] }));
  }
  const quickModel = 'google:gemini-flash-lite-latest';
  expect(asked).toEqual([
    quickModel,
    'google:own',
    'Own',
    quickModel,
    'google:own',
    'Own',
    quickModel,
    'Quick',
  ]);
});

test('a call that found no place in the host asks again, until nobody waits for it', async () => {
  // `IpcLLM` looks for the queue text anywhere in the message, so the words around it do no harm.
  const turnedAway = () => Promise.reject(new Error('Error: LLM request queued too long (timeout)'));
  const refused = () => Promise.reject(new Error('Error: OpenAI does not accept the API key.'));
  const stop = new AbortController();
  // The first call uses up three answers, the refusal ends the second call, and the last entry
  // meets the aborted one.
  const { calls } = startHost({}, [turnedAway, turnedAway, async () => 'answer', refused, turnedAway]);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const model = new IpcLLM('openai:gpt', async () => ({}));
  const call = () => model.doGenerate({ prompt: [], abortSignal: stop.signal });
  expect(await call()).toBe('answer');
  expect(calls).toEqual(Array(3).fill(stop.signal));
  await expect(call()).rejects.toThrow(/^OpenAI does not accept/);
  const stopped = call();
  // The call is still waiting for its keys here, so the host is asked once more and turns it away.
  // The signal is checked before the queue text, which ends the loop: 3 + 1 + 1 calls.
  stop.abort();
  await expect(stopped).rejects.toThrow('aborted');
  expect(calls).toHaveLength(5);
});

test('the web service’s key pays for Google’s models, also while the service is out of reach', async () => {
  startHost({ google: 'own', anthropic: 'own' });
  // Read anew at each request, so a later assignment changes what the service hears next.
  let answer = () => Response.json({ mode: 'managed', apiKey: 'granted' });
  const client: ApiClient = { fetch: async () => answer() };
  setWebClient(client);
  const service = new LlmAccessService();
  const keys = async (from = service) => {
    await from.initialize();
    return (await from.getAllApiKeys()).google;
  };
  expect(await keys()).toBe('granted');
  expect(appStore.get(llmAccessAtom)).toMatchObject({ mode: 'managed', hasKey: true });
  // Nothing is fetched: the grant stays, which is why `serverMode` is still managed while `mode`
  // changes.
  await service.setPreferByok(true);
  expect(appStore.get(llmAccessAtom)).toMatchObject({ mode: 'byok', serverMode: 'managed' });
  expect(await keys()).toBe('own');
  await service.setPreferByok(false);

  answer = () => new Response(null, { status: 401 });
  // The request fails, and the grant still in memory goes on paying.
  expect(await keys()).toBe('granted');
  // A new service has no grant in memory, so this key can come only from what was stored.
  const restarted = new LlmAccessService();
  expect(await keys(restarted)).toBe('granted');
  // Only `Date` is faked, so timers and promises run on as usual while the stored key ages by 25
  // hours.
  vi.useFakeTimers({ now: Date.now() + 25 * 60 * 60_000, toFake: ['Date'] });
  const nextDay = new LlmAccessService();
  expect(await keys(nextDay)).toBe('own');

  answer = () => Response.json({ mode: 'managed', apiKey: 'granted' });
  expect(await keys()).toBe('granted');
  // An answer without a grant also removes the stored key. The failure after it therefore finds
  // nothing to fall back on.
  answer = () => Response.json({ mode: 'byok' });
  expect(await keys()).toBe('own');
  answer = () => new Response(null, { status: 401 });
  expect(await keys()).toBe('own');
  await Promise.all([service, restarted, nextDay].map(each => each.clear()));
});

test('where agents work elsewhere, a browser without a key keeps nobody from them', async () => {
  setWebClient({ fetch: async () => Response.json({ mode: 'byok' }) });
  const service = new LlmAccessService();
  await service.initialize();
  expect(appStore.get(llmAccessAtom).hasKey).toBe(false);
  // A plain field that publishes nothing; the atom changes with the next `initialize()`.
  service.othersPay = true;
  await service.initialize();
  expect(appStore.get(llmAccessAtom).hasKey).toBe(true);
  await service.clear();
});

test('a page that has given up asks again as soon as somebody looks at it', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // This error has no `status`, so it counts as 500 and is retried; a status below 500 would set
  // no timer.
  const refuse = () => Promise.reject(new TypeError('Failed to fetch'));
  const fetch = vi.fn<ApiClient['fetch']>(refuse);
  setWebClient({ fetch });
  const service = new LlmAccessService();
  void service.initialize();
  // The retry delays add up to 112 seconds, so after five minutes the service has given up.
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  const asked = fetch.mock.calls.length;
  // 25 minutes in all stays below the hourly revalidation, which would otherwise ask again.
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  expect(fetch).toHaveBeenCalledTimes(asked);

  fetch.mockImplementation(async () => Response.json({ mode: 'managed', apiKey: 'granted' }));
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitUntil(() => appStore.get(llmAccessAtom).hasKey);
  // The success has set the failures back to zero, so a second look asks nothing.
  document.dispatchEvent(new Event('visibilitychange'));
  expect(fetch).toHaveBeenCalledTimes(asked + 1);
  await service.clear();
});
