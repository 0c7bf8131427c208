// The provider is away for a while, as the agents and the host's way to their models see it. Time goes a hundred times as
// fast for that way: five minutes are three seconds.
import { keepingTime, type LanguageModel } from '@zorvanta/engine-core';
import { runBatch } from '@zorvanta/engine-core/batch';
import { expect, test, vi } from 'vitest';
import { newRunner } from '../../packages/engine-core/src/runner/runner.fixture.ts';
import { GeminiClient } from '../../src/main/gemini/client.ts';
import { LanguageModelProxy, LLM_TIMES } from '../../src/main/ipc/llm.ts';
import { openAgentBrowser } from './browserService.ts';
import { demoScenario, fail, fetchThroughStand, STAND_KEY } from './model/index.ts';
import { openScriptedModel } from './scriptedAgents.ts';

const stand = openAgentBrowser();
const scripted = openScriptedModel();

const FASTER = 100;
/**
 * 300,000 ms by the clock of the story are 3,000 ms here. It has to shrink by the same factor as
 * the host's times, or the outage would last longer or shorter than they allow for.
 */
const AWAY_MS = (5 * 60_000) / FASTER;

/**
 * Builds a model whose calls pass through one `LanguageModelProxy` with shortened times. `told`
 * collects the text of each announced wait, and undefined when the proxy announces that there is
 * none.
 */
function modelThroughHost(told: (string | undefined)[]): LanguageModel {
  const times = Object.entries(LLM_TIMES).map(([name, time]) => [name, time / FASTER]);
  const host = new LanguageModelProxy({
    gemini: new GeminiClient({ getGeminiKeyOrThrow: async () => STAND_KEY }),
    diagnose() {},
    announceWait: wait => told.push(wait?.text),
    // Real answers take as long as ever.
    times: { ...Object.fromEntries(times), longestAnswer: 20_000, slowAnswer: 20_000 },
  });
  return keepingTime({
    specificationVersion: 'v3',
    provider: 'anthropic',
    modelId: 'claude-sonnet-4-6',
    supportedUrls: {},
    // The proxy takes the abort signal as an argument of its own, so it is split off from the
    // other options.
    doGenerate: ({ abortSignal, ...options }) =>
      host.doGenerate(
        { modelId: 'anthropic:claude-sonnet-4-6', apiKeys: { anthropic: STAND_KEY }, options },
        abortSignal,
      ),
    doStream: () => Promise.reject(new Error('No streams here')),
  });
}

test('five minutes without the provider cost no plan of a batch', async () => {
  // `fetchThroughStand` picks up the real `fetch` as its default before the stub takes its place;
  // the stub therefore does not call itself.
  vi.stubGlobal('fetch', fetchThroughStand(scripted.url));
  const told: (string | undefined)[] = [];
  const model = modelThroughHost(told);
  let backAt = 0;
  scripted.play(conversation => {
    // `||=` sets the end of the outage once, and later requests do not push it back. Until then
    // `backAt` is 0, which no clock is below, so the scenario answers as usual.
    if (conversation.earlierRequests > 5) backAt ||= Date.now() + AWAY_MS;
    return Date.now() < backAt ? fail(503) : demoScenario(conversation);
  });
  const steps = [
    { type: 'verify' as const, text: 'Look', criteria: [{ check: '"Stoneware mug" is on the page' }] },
  ];
  const plans = Array.from({ length: 6 }, (_, index) => ({ id: `plan-${index}`, title: 'Look' }));
  const { status } = await runBatch(
    plans,
    async ({ id }) => {
      const runner = newRunner({
        id,
        steps,
        config: { initialUrl: `${stand.site.url}/defects/cart/b`, snapshotOnly: true },
        deps: { model, computerUseService: stand.service },
      });
      runner.store.session.id = id;
      const record = await runner.run();
      // The cast is for the type alone; a run that ended otherwise still reports its true status.
      return { status: record.status as 'passed' };
    },
    { mode: 'parallel' },
  );
  expect(status).toBe('completed');
  // Six plans share one model and so one proxy: the wait is announced once for them together, and
  // its end once.
  expect(told).toEqual(['Waiting for Anthropic, which cannot answer at the moment', undefined]);
});
