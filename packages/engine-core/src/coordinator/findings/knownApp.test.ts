/*
 * Checks which remembered areas a findings card lists as not tested when a new request covers only
 * part of a known app. `knownApp` fills the store with an app map and an account, and answers the
 * side questions to the model by the wording of their prompts. Each test scripts what the lead
 * agent does, sends a message and compares the latest card through `outcomeOf`. The wording
 * matched here therefore has to stay in step with the real prompts.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { toStableSurfaceId } from '../project/stableIds.ts';
import { findingsIn } from './card.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const HOME = 'https://shop.test/';

/**
 * The id is derived from name and address, as `skippedAreas` passes over any surface whose id is
 * not. That is why the Imprint below, with an id of its own, is never expected on a card.
 */
const surface = (name: string, url = HOME + name.toLowerCase()) => ({
  ...{ id: toStableSurfaceId(name, url), name, url },
  ...{ kind: 'page' as const, auth_required: false },
});

const AGAIN = 'Test the app again before we release';

/** `wanted` is what a model makes of the messages. */
function knownApp(wanted: string, hasTestedAll = false) {
  const chat = newCoordinator({
    question(prompt, tool) {
      // Has to come before the other questions are told apart. Only a prompt that ends with AGAIN
      // is classed as broad, and any other request as a continuation.
      if (prompt.includes('exactly one token'))
        return say(`QA_TASK_${prompt.endsWith(AGAIN) ? 'BROAD' : 'CONTINUATION'} TEST_AT_0`);
      if (prompt.includes('an app of many areas')) return say(wanted);
      if (!tool || !prompt.includes('"parts"')) return undefined;
      // Finds the areas that the prompt lists on lines of their own. Each gets a deed only with
      // `hasTestedAll`, so otherwise just "The app" counts as tested.
      const left = ['Cart', 'Search', 'Imprint', 'Admin'].filter(name => prompt.includes(`\n- ${name}\n`));
      const ofAreas = left.map(part => ({ part, deeds: hasTestedAll ? [1] : [] }));
      return callTool(tool, { faults: [], parts: [{ part: 'The app', deeds: [1] }, ...ofAreas] });
    },
  });
  const surfaces = [
    surface('Cart'),
    // Where every agent begins.
    surface('Search', HOME),
    // Noted by the lead agent.
    { ...surface('Imprint'), id: 'imprint' },
    surface('Admin', 'https://staging.test/admin'),
    // From a time without an account.
    surface('Sign up & Sign in', `${HOME}register`),
  ];
  chat.store.appMap = { surfaces, entities: [], flows: [] };
  // With an account at hand nobody needs to sign up, so the area for that is not missed.
  chat.store.credentials.set('ada@shop.test', { secret: 'lovelace' });
  return chat;
}

/**
 * The recommendation comes first, then the names of the untested areas in the order of the card.
 */
const outcomeOf = (chat: ReturnType<typeof knownApp>) => {
  const { recommendation, not_tested } = findingsIn(chat).at(-1)!.data.verdict;
  return [recommendation, ...not_tested.map(({ area }) => area)];
};

// "(no answer)" fits none of the offered labels. With no earlier card the whole app is then
// assumed, so Search is reported just as with WHOLE.
test.each([
  [AGAIN, 'WHOLE', 'Cart', false, ['conditional_ship', 'Search']],
  [AGAIN, '(no answer)', 'Cart', false, ['conditional_ship', 'Search']],
  // One agent may be sent to all of it.
  [AGAIN, 'WHOLE', 'Regression', true, ['ship']],
  ['Test the cart', 'PART', 'Cart', false, ['ship']],
])(
  'in a known app "%s" (%s) sends one agent for "%s", who tests all of it: %s, and ends with %j',
  async (request, wanted, label, hasTestedAll, outcome) => {
    const chat = knownApp(wanted, hasTestedAll);
    chat.script(callTool('spawn_agent', { type: 'explorer', label, prompt: `Test: ${label}` }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, request);
    expect(outcomeOf(chat)).toEqual(outcome);
  },
);

test('a scope with less than the known app is no choice of the user, whatever was tested before', async () => {
  const chat = knownApp('WHOLE');
  const scope = (...names: string[]) => {
    const areas = names.map(name => ({ name, url: surface(name).url, risk: 'high' }));
    return callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } });
  };
  // The first round tests both areas and ends with 'ship'. The second offers Cart alone, and
  // Search is missed again despite its test a moment ago.
  for (const names of [['Cart', 'Search'], ['Cart']]) {
    chat.script(scope(...names));
    await chat.runtime.sendMessage(chat.session, AGAIN);
    expect(outcomeOf(chat)).toEqual(names.length === 2 ? ['ship'] : ['conditional_ship', 'Search']);
  }
});

// The first card leaves Search open, and the second agent tests just that. SAME then refers to
// what was left, so nothing is missing, while WHOLE starts afresh and misses Cart. "continue" asks
// for nothing new, so even the answer WHOLE changes nothing.
test.each([
  ['Try again', 'SAME', ['ship']],
  ['Fixed, test the whole app again', 'WHOLE', ['conditional_ship', 'Cart']],
  ['continue', 'WHOLE', ['ship']],
])('behind a card with something left, "%s" (%s) ends with %j', async (next, wanted, outcome) => {
  const chat = knownApp(wanted);
  for (const [request, label] of [
    [AGAIN, 'Cart'],
    [next, 'Search'],
  ] as const) {
    chat.script(callTool('spawn_agent', { type: 'explorer', label, prompt: `Test: ${label}` }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, request);
    expect(outcomeOf(chat)).toEqual(label === 'Cart' ? ['conditional_ship', 'Search'] : outcome);
  }
});
