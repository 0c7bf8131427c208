// First messages as people write them, in whole turns: which app is tested, and what each agent hears of the user's words.
import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say, TESTED } from './coordinator.fixture.ts';
import { findingsIn } from './findings/card.fixture.ts';
import { NEEDS_CREDENTIALS } from './scoping/leftOut.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const SHOP = 'https://www.kite-shop.com/';
const NOWHERE = 'about:blank';

test('where nobody knows the place, no agent goes to the old one, and the answer holds from then on', async () => {
  // The small model has forgotten to say where.
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('Which one') ? 'QA_TASK_CONTINUATION TEST_AT_1' : ONE)
        : undefined,
  });
  const cart = { type: 'explorer', label: 'Cart', prompt: 'Test the cart' };
  chat.script(callTool('spawn_agent', cart), callTool('ask_user', { question: 'Which one shall I test?' }));
  await chat.runtime.sendMessage(chat.session, 'Test the cart on localhost:3000 or so');
  expect(chat.browserActions).toEqual([]);
  expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'ask_user' });

  chat.script(callTool('spawn_agent', cart), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'staging.kite-shop.com');
  expect(chat.browserActions[0]?.config.initialUrl).toBe('https://staging.kite-shop.com');
  expect(chat.store.session.config.initialUrl).toBe('https://staging.kite-shop.com');
});

test('where the lead agent knows the place by itself, the chat stays there', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(`${ONE} ASK_WHERE`) : undefined),
  });
  const scope = ['https://staging.kite-shop.com/cart'];
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it', scope }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the cart on our staging');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(scope[0]);
  expect(chat.store.session.config.initialUrl).toBe('https://staging.kite-shop.com');
});

test('an app that is named later takes the place of the one that is still open', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('TEST_AT_1:') ? `${ONE} TEST_AT_1` : ONE)
        : undefined,
  });
  // Earlier agents have left it on some page.
  chat.runtime.baseDeps.computerUseService!.getStorageState = async () => ({ cookies: [], origins: [] });
  for (const text of ['Test the cart', 'Test the search', 'Now test the cart on localhost:3000']) {
    chat.browserActions.length = 0;
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
  }
  expect(chat.browserActions[0]).toMatchObject({
    action: 'navigate',
    args: { url: 'http://localhost:3000' },
  });
  expect(chat.runtime.systemPromptText).toContain('Application URL: http://localhost:3000\n');
});

test('what is known of the live site is found out anew for another place', async () => {
  const chat = newChat(ALL, 'http://localhost:3000', SHOP);
  const surface = { id: 's1', name: 'Cart', kind: 'page', url: `${SHOP}cart`, auth_required: false } as const;
  chat.store.appMap = { surfaces: [surface], entities: [], flows: [] };
  await chat.runtime.sendMessage(chat.session, 'Test the shop on localhost:3000');
  expect([...chat.runtime.turn.childStates.values()].map(({ label }) => label)).toEqual([
    'Discovery',
    'Cart',
  ]);
});

test('a request that brings an account has the pages behind the login tested, and without one the card says so', async () => {
  const login = {
    name: 'Welcome',
    url: SHOP,
    description: '',
    interactive: ['Log in'],
    requires_auth: false,
  };
  const orders = { ...login, name: 'Orders', url: `${SHOP}orders` };
  const scopeOf = (...names: string[]) =>
    callTool('present_checkpoint', {
      type: 'scope',
      title: 'Scope',
      data: {
        areas: names.map(name => ({
          ...{ name, url: SHOP, reason: '', risk: name === 'Orders' ? 'low' : 'high', origin: 'discovered' },
          requires_auth: name === 'Orders',
        })),
      },
    });
  const newShop = () =>
    newCoordinator({
      config: { initialUrl: SHOP },
      question: prompt => (prompt.includes('exactly one token') ? say(ALL) : undefined),
      explorer(task) {
        const found = task.includes('The browser is signed in') ? orders : login;
        return /Click every|The browser is signed in/.test(task)
          ? [
              callTool('assistant_v2_report', {
                status: 'done',
                summary: 'A page.',
                discoveredAreas: [found],
              }),
            ]
          : TESTED;
      },
    });
  const labels = ({ runtime }: ReturnType<typeof newShop>) =>
    [...runtime.turn.childStates.values()].map(({ label }) => label);

  const chat = newShop();
  chat.store.credentials.set('admin', { secret: 'x', login: 'root@firm.de' });
  chat.script(scopeOf('Login', 'Orders'));
  await chat.runtime.sendMessage(chat.session, 'Test the app. Log in as ada@firm.de, password Secret123!');
  expect(labels(chat)).toEqual(['Discovery', 'Sign in', 'Behind the login', 'Login', 'Orders']);
  const told = chat.store.messages.find(({ text }) => text?.endsWith(': Sign in'))?.actionArgs?.prompt;
  expect(told).toContain("stored credential 'ada@firm.de'");

  const closed = newShop();
  closed.script(scopeOf('Login'));
  await closed.runtime.sendMessage(closed.session, 'Test the app');
  expect(labels(closed)).toEqual(['Discovery', 'Login']);
  expect(findingsIn(closed).at(-1)?.data.verdict).toMatchObject({
    recommendation: 'conditional_ship',
    not_tested: [{ area: 'Behind the login', reason: NEEDS_CREDENTIALS }],
  });
});

test('every agent sees the app in the size that the user wants', async () => {
  const chat = newChat(`${ALL} PHONE_SIZE`, SHOP, SHOP);
  await chat.runtime.sendMessage(chat.session, 'Test everything in the size of a phone');
  expect(new Set(chat.browserActions.map(({ config }) => config.screenWidth))).toEqual(new Set([390]));
});

/**
 * A model that understands the message: it takes the place that is meant out of those that it is offered, and wants the user
 * asked where there is none.
 */
function newChat(label: string, meant: string | undefined, initialUrl: string) {
  const chat = newCoordinator({
    config: { initialUrl },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      const offered = [...prompt.matchAll(/^(TEST_AT_\d): (\S+)/gm)];
      if (offered.length === 0) return say(meant ? label : `${label} ASK_WHERE`);
      const [, token = 'ASK_WHERE'] = offered.find(([, , url]) => url === meant) ?? [];
      return say(`${label} ${token}`);
    },
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  const areas = [{ name: 'Cart', url: `${meant}cart`, risk: 'high', reason: 'People pay there' }];
  chat.script(
    label.includes('BROAD') && meant
      ? callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } })
      : callTool('ask_user', { question: 'At which address?' }),
  );
  return chat;
}
const MAP = callTool('assistant_v2_report', {
  status: 'done',
  summary: 'One page.',
  discoveredAreas: [{ name: 'Cart', url: '/cart', description: '', interactive: [], requires_auth: false }],
});

const ALL = 'QA_TASK_BROAD';
const ONE = 'QA_TASK_SPECIFIC';

test.each<[text: string, label: string, place: string | undefined, project?: string]>([
  // Named in every form.
  ['Test the shop on localhost:3000', ALL, 'http://localhost:3000'],
  ['Test staging.shop.test', ALL, 'https://staging.shop.test'],
  ['http://devbox:3000/', ALL, 'http://devbox:3000/'],
  ['http://intranet/', ALL, 'http://intranet/'],
  ['Teste bitte shop.berlin, aber gib keine Bestellung auf', ALL, 'https://shop.berlin'],
  ['check 192.168.1.20:8080/admin', ONE, 'http://192.168.1.20:8080/admin'],
  ['Teste die App auf erp.corp:8443', ALL, 'https://erp.corp:8443'],
  ['Teste la boutique sur localhost:5173, sans passer de commande', ALL, 'http://localhost:5173'],
  ['Prueba http://192.168.0.7:3000/tienda pero no hagas pedidos', ALL, 'http://192.168.0.7:3000/tienda'],
  ['Prueba solo el carrito en staging.tienda.test', ONE, 'https://staging.tienda.test'],
  ['Test the checkout on portal.intra:8443/shop/checkout', ONE, 'https://portal.intra:8443/shop/checkout'],
  ['The shop moved from old.shop.test to new.shop.test, please test it', ALL, 'https://new.shop.test'],
  ['Teste alles außer den Einstellungen auf staging.kite-shop.com', ALL, 'https://staging.kite-shop.com'],
  ['Test the app on localhost', ALL, 'http://localhost', NOWHERE],
  // The project's own.
  ['Test the app but place no orders', ALL, SHOP],
  ['Test everything in the size of a phone', ALL, SHOP],
  ['only the cart', ONE, SHOP],
  ["Test the shop, don't touch the settings", ALL, SHOP],
  ['Geht der Login noch?', ONE, SHOP],
  ['Check that the newsletter form accepts ada@firm.de', ONE, SHOP],
  ['On the profile page, type example.org into the website field and save', ONE, SHOP],
  ['Upload invoice.pdf and check the preview', ONE, SHOP],
  ['Test version 2.3.1 of our Next.js app', ALL, SHOP],
  ['Vérifie que le lien vers facebook.com dans le pied de page fonctionne', ONE, SHOP],
  // Nobody can know.
  ['Test our staging', ALL, undefined],
  ['Compare localhost:3000 with staging.shop.test', ONE, undefined],
  ['Teste notre site', ALL, undefined, NOWHERE],
  ['only the cart', ONE, undefined, NOWHERE],
  ['Type example.org into the website field', ONE, undefined, NOWHERE],
])('"%s" (%s) is tested at %s', async (text, label, place, project = SHOP) => {
  const chat = newChat(label, place, project);
  await chat.runtime.sendMessage(chat.session, text);
  const tasks = chat.requests
    .filter(({ tools }) => tools?.some(({ name }) => name === 'assistant_v2_report'))
    .map(({ prompt }) => JSON.stringify(prompt));
  if (!place) {
    expect(tasks).toEqual([]);
    expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'ask_user' });
    return;
  }
  const hosts = new Set(chat.browserActions.map(({ config }) => URL.parse(config.initialUrl ?? '')?.host));
  expect([...hosts]).toEqual([new URL(place).host]);
  expect(chat.session.config.initialUrl).toBe(place);
  const children = [...chat.runtime.turn.childStates.values()];
  expect(children.map(({ label }) => label)).toEqual(
    label === ALL ? ['Discovery', 'Cart'] : [expect.any(String)],
  );
  const heard = JSON.stringify(text.replace(/https?:\/\//, '')).slice(1, -1);
  for (const task of tasks) expect(task.replaceAll(/https?:\/\//g, '')).toContain(heard);
});
