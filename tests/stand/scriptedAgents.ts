import { createModel } from '@zorvanta/engine-core';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import {
  fetchThroughStand,
  type Scenario,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
} from './model/index.ts';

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
    play: (scenario: Scenario) => server.play(scenario),
    get requests() {
      return server.requests;
    },
    get model() {
      const client = { fetch: fetchThroughStand(server.url) };
      return createModel('google:gemini-3-flash-preview', { google: STAND_KEY }, client);
    },
  };
}
