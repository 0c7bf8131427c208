// Whole turns through each provider's client, under conditions as strict as the real services'.
import type { SessionConfig } from '@zorvanta/shared-types';
import { beforeEach, expect, test } from 'vitest';
import { newCoordinator } from '../../packages/engine-core/src/coordinator/coordinator.fixture.ts';
import { findingsIn } from '../../packages/engine-core/src/coordinator/findings/card.fixture.ts';
import { RunnerRuntime } from '../../packages/engine-core/src/runner/runnerRuntime.ts';
import { openAgentBrowser } from './browserService.ts';
import {
  byRole,
  type Conditions,
  type Conversation,
  callTool,
  inOrder,
  offersTool,
  type Reply,
  type Role,
  say,
  systemSays,
  together,
} from './model/index.ts';
import { asList, asRecord } from './model/json.ts';
import { carryOut, STAND_PLANS, savedPlan } from './plans/index.ts';
import { DIALECTS, openScriptedModel } from './scriptedAgents.ts';

const stand = openAgentBrowser();
const scripted = openScriptedModel();
// All dialects share one site, so what one of them typed into the shop must be gone before the
// next begins.
beforeEach(() => stand.site.reset());

/**
 * The given arguments come last and may replace the usual intent and screen.
 */
const act = (name: string, args: object): Reply =>
  callTool(name, { intent: 'Try the shop', screen: 'Shop', ...args });
const note = (fact: string): Reply =>
  callTool('log_observation', {
    ...{ decision: 'capture', page: 'Shop' },
    observations: [{ fact, purpose: 'include_in_plan' }],
  });
/**
 * One constant serves all explorers, and discovery builds its own report from its arguments.
 */
const report = callTool('assistant_v2_report', {
  ...{ status: 'done', summary: 'It was tested.', reflection: 'None.' },
  coverage: [{ area: 'Shop', tested: ['It'] }],
});

/** Explores one area of the scope, and finds what it is given. */
const explorer = (area: string, ...answers: Reply[]): Role => ({
  // Discovery and all explorers are offered the same reporting tool, so the area named in the
  // first message is what tells one explorer's conversation from the others. The report stands
  // four times at the end of the answers, for an explorer that is asked again after its first
  // report.
  when: conversation =>
    offersTool('assistant_v2_report')(conversation) &&
    JSON.stringify(conversation.messages[0]).includes(`the ${area} area`),
  answer: inOrder(...answers, report, report, report, report),
});

/** A judge that finds nothing wrong, whatever form it is asked to answer in. */
const agree = ({ tools: [tool] }: Conversation): Reply =>
  tool ? callTool(tool.name, asRecord(agreeable(tool.schema))) : say('');

/**
 * Builds a value that fits the schema by walking down its properties: an object with a boolean
 * 'ok' and a number 'score' becomes { ok: true, score: 0 }. A type that is not in the table, or a
 * list of types, gives undefined.
 */
function agreeable(value: unknown): unknown {
  const schema = asRecord(value);
  // Has to come before the look at the type: a schema with an enum may also say that it is a
  // string, and the usual sentence would not be one of the allowed values.
  if (schema.enum) return asList(schema.enum)[0];
  if (schema.type === 'object') {
    const members = Object.entries(asRecord(schema.properties));
    return Object.fromEntries(members.map(([name, member]) => [name, agreeable(member)]));
  }
  return { string: 'So it is.', number: 0, integer: 0, boolean: true, array: [] }[String(schema.type)];
}

/**
 * Keyed by the names of the dialects, so a dialect that is added without its conditions does not
 * compile.
 */
const CONDITIONS: Record<keyof typeof DIALECTS, Conditions> = {
  google: { thinking: 400, speech: 'prose' },
  anthropic: { thinking: 400 },
  'openai, older interface': { thinking: 400, speech: 'fence' },
  'openai, newer interface': { thinking: 400 },
  'a server at home': { contextTokens: 32_000, speech: 'prose' },
};

test.each(Object.keys(DIALECTS) as (keyof typeof DIALECTS)[])(
  'four agents and a saved plan get through with %s',
  async dialect => {
    const { url } = stand.site;
    const plan = STAND_PLANS.find(({ ground }) => ground === 'cart')!;
    // The names have to be those given to the explorers below, because an explorer recognizes its
    // conversation by them. The number of areas is checked at the end as well.
    const paths = {
      Cart: '/defects/cart/a',
      Wishlist: '/defects/lamp/b',
      Contact: '/contact',
      Orders: '/account',
    };
    const areas = Object.entries(paths).map(([name, path]) => ({ name, url: url + path, risk: 'high' }));
    // The explorers may run side by side, so their requests can arrive in any order. That is why
    // the script is split by role instead of being one list of answers.
    const chat = newCoordinator({
      config: { initialUrl: `${url}/`, parallelChildren: true },
      deps: {
        model: scripted.modelIn(dialect),
        computerUseService: stand.service,
        createRunner: (id, deps) => new RunnerRuntime(id, deps),
      },
    });
    // One label for each of the two messages sent below, in their order. The list is made inside
    // the test because answering empties it.
    const labels = ['QA_TASK_BROAD', 'QA_RECORDS'];
    // The issue that the cart's explorer reports follows from the prices it notes: 4 × €18.00 + 2
    // × €12.00 = €96.00, while one of each makes €30.00.
    scripted.play(
      byRole({
        classifier: {
          when: systemSays("Classify the user's latest message"),
          answer: () => say(labels.shift() ?? ''),
        },
        cart: explorer(
          'Cart',
          together(
            note('Mugs cost "€18.00" and notebooks "€12.00"'),
            act('type_text_at', { label: 'Quantity of Stoneware mug', text: '4', pressEnter: true }),
          ),
          callTool('report_issue', {
            title: 'The cart counts a product once, whatever its quantity',
            description:
              'With four mugs and two notebooks in the cart, Total shows €30.00 instead of €96.00.',
            reproSteps: ['Put four mugs and two notebooks into the cart', 'Open the cart'],
            ...{ severity: 'high', category: 'logical', confidence: 0.9 },
          }),
        ),
        wishlist: explorer('Wishlist', note('The lamp costs "€145.00"')),
        contact: explorer('Contact', act('type_text_at', { label: 'Name', text: 'Quinn' })),
        orders: explorer('Orders', note('The page asks to sign in')),
        discovery: {
          when: offersTool('assistant_v2_report'),
          answer: () => {
            const found = areas.map(({ name, url: address }) => ({
              ...{ name, url: address, description: name, interactive: [], requires_auth: false },
            }));
            // The usual report with the areas added, in the fuller form that discovery gives them;
            // the lead later puts the same areas on its scope card.
            return callTool('assistant_v2_report', {
              ...(report.calls[0]!.args as object),
              discoveredAreas: found,
            });
          },
        },
        runner: { when: offersTool('signal_step'), answer: carryOut(plan) },
        lead: {
          when: offersTool('present_checkpoint'),
          answer: inOrder(
            callTool('present_checkpoint', { type: 'scope', title: 'Shop', data: { areas } }),
            callTool('present_checkpoint', {
              ...{ type: 'findings', title: 'Shop' },
              data: {
                tested_areas: [{ name: 'Cart', status: 'clean' }],
                verdict: { recommendation: 'ship' },
              },
            }),
            callTool('spawn_agent', { type: 'runner', test_plan_id: 'plan-cart' }),
            say('It has run.'),
          ),
        },
        judges: { answer: agree },
      }),
      CONDITIONS[dialect],
    );
    // Has to be stored under the id that the lead passes to spawn_agent. The plan runs on edition
    // b of the cart, whereas the explorer looks at edition a, so a reported issue and a passed run
    // do not contradict each other.
    chat.store.plans.set('plan-cart', {
      ...savedPlan(plan),
      config: { initialUrl: `${url}/defects/cart/b` } as SessionConfig,
    });
    const send = (text: string) => chat.runtime.sendMessage(chat.store.session, text);

    // The lead's answers form one queue across both messages, so the two messages cannot change
    // places.
    await send('Test the shop');
    const [card] = findingsIn(chat);
    // A list in toMatchObject has to agree in length, too: a second issue would fail here.
    expect(card?.data.reported_issues).toMatchObject([
      { title: expect.stringContaining('counts a product once') },
    ]);
    // The lead's card names the cart alone, so the other three areas have to come from elsewhere
    // than its call.
    expect(card?.data.tested_areas).toHaveLength(4);
    await send('Run my saved plan');
    expect([...chat.store.runs.values()]).toMatchObject([{ status: 'passed' }]);

    // Every refusal is one that the product learns from: a model without pictures, tools at the newer interface.
    const refusals = new Set(scripted.requests.flatMap(({ refusal }) => refusal ?? []));
    // A set, so a refusal that several agents meet in the same words counts once.
    expect(refusals.size).toBeLessThanOrEqual(2);
    expect(scripted.requests.flatMap(({ problem }) => problem ?? [])).toEqual([]);
  },
  // Six agents take their time on a busy machine.
  180_000,
);
