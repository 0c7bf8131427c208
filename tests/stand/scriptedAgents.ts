import { createModel } from '@zorvanta/engine-core';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import {
  type Conditions,
  fetchThroughStand,
  type HomeServer,
  type Scenario,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
} from './model/index.ts';

/** One of each way in which models are spoken to. */
export const DIALECTS = {
  google: { modelId: 'google:gemini-flash-latest' },
  anthropic: { modelId: 'anthropic:claude-sonnet-5-5' },
  'openai, older interface': { modelId: 'openai:gpt-5.5' },
  'openai, newer interface': { modelId: 'openai:gpt-6.1' },
  'a server at home': { modelId: 'openai:home-model', home: 'llama.cpp' },
} satisfies Record<string, { modelId: string; home?: HomeServer }>;

/** The model of the agents in one test file: its answers are scripted, the client of its provider is the real one. */
export function openScriptedModel() {
  let server: ScriptedModel;
  beforeAll(async () => {
    server = await startScriptedModel({ scenario: () => say('') });
  });
  afterAll(() => server.close());
  // Agents tell there what goes wrong, and much of it is meant to.
  beforeEach(() => {
    for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  });
  return {
    play: (scenario: Scenario, conditions?: Conditions) => server.play(scenario, conditions),
    get url() {
      return server.url;
    },
    get requests() {
      return server.requests;
    },
    get model() {
      return this.modelIn('google');
    },
    modelIn(dialect: keyof typeof DIALECTS) {
      const { modelId, home }: { modelId: string; home?: HomeServer } = DIALECTS[dialect];
      const openaiBaseURL = home && server.homeURL(home);
      const keys = { google: STAND_KEY, anthropic: STAND_KEY, openai: STAND_KEY, openaiBaseURL };
      return createModel(modelId, keys, { fetch: fetchThroughStand(server.url) });
    },
  };
}
