// First messages as people write them, in whole turns: which app is tested, and what each agent hears of the user's words.
import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, newCoordinator, reportIssue, say, TESTED } from './coordinator.fixture.ts';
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

test('what is corrected while agents work is still asked for, and the card is held against all of it', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.includes('TEST_AT_1:') ? `${ONE} TEST_AT_1` : ONE);
    },
    async atMoment(name) {
      if (name !== 'explorer' || correction) return;
      correction = chat.runtime.sendMessage(chat.session, 'Sorry, on localhost:3000');
    },
  });
  let correction: Promise<void> | undefined;
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the cart and the login');
  await correction;
  expect(asked.at(-1)).toMatch(/Request: Test the cart and the login.*localhost:3000/);
});

test('whatever follows, all that was asked for first is still wanted, also after a restart', async () => {
  const asked: string[] = [];
  let chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      return prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined;
    },
  });
  const first = 'Test the cart and the login';
  for (const text of [first, 'Also the search', 'As a guest', 'continue', 'With two mugs']) {
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: 'Test it' }), say('Done.'));
    await chat.runtime.sendMessage(chat.session, text);
    expect(asked.at(-1)).toContain(`Request: ${first}`);
    chat = chat.restart();
  }
  expect(asked.at(-1)).toMatch(/Also the search.*As a guest.*With two mugs/);
});

test('whoever only agrees wants all that was offered', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      if (!prompt.includes('exactly one token')) return undefined;
      return say(prompt.endsWith('Hi') ? 'CAPABILITY_QUESTION' : 'QA_TASK_CONTINUATION');
    },
  });
  const cart = callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' });
  chat.script(say('Hi! Shall I test the cart and the login?'), cart, say('All fine.'));
  for (const text of ['Hi', 'yes']) await chat.runtime.sendMessage(chat.session, text);
  expect(asked.at(-1)).toMatch(/Request: .*Shall I test the cart and the login\?.*: yes/);
});

test('the card is held against the request, and not against the replies to questions about it', async () => {
  const asked: string[] = [];
  const chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('"parts"')) asked.push(prompt);
      return prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC ASK_WHERE') : undefined;
    },
  });
  const ask = (question: string) => callTool('ask_user', { question });
  const send = callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' });
  chat.script(ask('Which shop?'), ask('In which language?'), send, say('Done.'));
  const request = `${'A line of a log. '.repeat(200)} Test the search and the cart of our shop`;
  for (const text of [request, 'The new one', 'English']) await chat.runtime.sendMessage(chat.session, text);
  expect(asked.at(-1)).toMatch(
    /Request: .*Test the search and the cart of our shop.*Which shop\?.*: The new one.*language\?.*: English/,
  );
});

test('what was forbidden yesterday is forbidden in "same as yesterday"', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined),
  });
  const findings = { summary: 'Fine.', scenarios: [], issues: [], areas: [] };
  const goal = 'Test the cart, but order nothing';
  chat.store.journal.push({ sessionId: 'of yesterday', goal, findings } as never);
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Same as yesterday, on the phone');
  const agents = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
  expect(JSON.stringify(agents[0]?.prompt)).toContain(goal);
});

test.each(['again', 'continue'])(
  '"%s", after the model was away, tests the app that was named',
  async text => {
    let isAway = true;
    const chat = newCoordinator({
      config: { initialUrl: SHOP },
      question(prompt) {
        if (!prompt.includes('exactly one token')) return undefined;
        return say(isAway ? '' : `QA_TASK_CONTINUATION ${/TEST_AT_1/.exec(prompt) ?? ''}`);
      },
    });
    chat.script(say(''), say(''), say(''), say(''));
    await chat.runtime.sendMessage(chat.session, 'Does the cart on localhost:3000 work?');
    isAway = false;
    const next = chat.restart();
    next.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
      say('Done.'),
    );
    await next.runtime.sendMessage(next.session, text);
    expect(next.browserActions[0]?.config.initialUrl).toBe('http://localhost:3000');
  },
);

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

test.each([
  ['The search is mended', 'QA_TASK_CONTINUATION FIXED', SHOP],
  ['Also with two words', 'QA_TASK_CONTINUATION', undefined],
])('"%s": the page that is still open is loaded anew only after a fix', async (next, label, opened) => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token') ? say(prompt.includes(next) ? label : ONE) : undefined,
  });
  chat.runtime.baseDeps.computerUseService!.getStorageState = async () => ({ cookies: [], origins: [] });
  await chat.runtime.sendMessage(chat.session, 'Test the search');
  chat.browserActions.length = 0;
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, next);
  expect(chat.browserActions[0]?.args.url).toBe(opened);
});

test('a page that is named for one task is where that begins, and the next one begins at the front again', async () => {
  // The small model has forgotten to say where.
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt => (prompt.includes('exactly one token') ? say(ONE) : undefined),
  });
  await chat.runtime.sendMessage(chat.session, 'Does the sum at www.kite-shop.com/cart/sum look right?');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(`${SHOP}cart/sum`);
  chat.browserActions.length = 0;
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }),
    say('Done.'),
  );
  await chat.runtime.sendMessage(chat.session, 'Now the search');
  expect(chat.browserActions[0]?.config.initialUrl).toBe(SHOP);
});

test('who pastes an error has the page tested that they name, and not what the error names first', async () => {
  const page = 'http://localhost:3000/cart';
  const chat = newChat(ONE, page, 'http://localhost:3000');
  const text = `GET http://localhost:3000/api/cart 500
    at load (http://localhost:3000/app.js:88:21)
  Fixed it. Can you check ${page}?`;
  await chat.runtime.sendMessage(chat.session, text);
  const opened = chat.browserActions.find(({ action }) => action === 'navigate');
  expect(opened?.args).toMatchObject({ url: page });
});

test('a lead agent that thinks of another port, or of the app before, sends nobody there', async () => {
  const chat = newChat(ONE, 'http://localhost:3000', 'http://localhost:3001');
  await chat.runtime.sendMessage(chat.session, 'Test the cart on localhost:3000');
  chat.browserActions.length = 0;
  const [other, former] = ['http://localhost:4000/cart', 'http://localhost:3001/cart'];
  const areas = [{ name: 'Cart', url: former, risk: 'high', reason: 'People pay there' }];
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Cart 2', prompt: 'Test it', scope: [other] }),
    callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }),
    say('Where is it?'),
  );
  await chat.runtime.sendMessage(chat.session, 'Test the cart once more, with two mugs');
  expect(chat.browserActions).toEqual([]);
  const read = JSON.stringify(chat.requests);
  for (const refused of [`${other} is no address of the app`, `${former} is in another app`])
    expect(read).toContain(refused);
});

/** Its first test meets a defect, and no other one does. */
function newLibrary(atNewPlace: string) {
  const [library, gym] = ['http://localhost:3000', 'http://localhost:4000'];
  const chat = newCoordinator({
    config: { initialUrl: library },
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      const meant = /library$/.test(prompt) ? library : /gym$|localhost:4000$/.test(prompt) ? gym : '?';
      const isOffered = prompt.includes(`TEST_AT_1: ${meant}`);
      return say(isOffered ? `${ONE} TEST_AT_1 ${atNewPlace}` : ONE);
    },
    explorer: task => [TESTED[0]!, task.includes('OWN WORDS') ? TESTED[0]! : reportIssue, ...TESTED.slice(1)],
  });
  const send = async (text: string, label: string, ...then: Parameters<typeof chat.script>) => {
    const scope = label === 'Returns' ? [library] : undefined;
    const task = { type: 'explorer', label, prompt: `Test the ${label.toLowerCase()}`, scope };
    chat.script(...then, callTool('spawn_agent', task), say('Done.'));
    chat.browserActions.length = 0;
    await chat.runtime.sendMessage(chat.session, text);
    // The fake browser shows the same address wherever it is.
    for (const issue of chat.store.issues.values()) issue.url = `${library}/loans`;
    return findingsIn(chat).at(-1)?.data.verdict.recommendation;
  };
  return { chat, send, library, gym };
}

test.each(['at once', 'after a question'])(
  'a chat goes on to another app and, %s, back to the first one by its name alone',
  async way => {
    const { chat, send, library, gym } = newLibrary('NEW_PRODUCT');
    expect(await send('Test the loans', 'Loans')).toBe('do_not_ship');
    // A defect of the other app is none of this one, though both are on one machine.
    expect(await send('Test the courses on localhost:4000', 'Courses')).toBe('ship');
    expect(chat.session.config.initialUrl).toBe(gym);
    if (way === 'after a question') {
      await send('Now the returns', 'Returns', callTool('ask_user', { question: 'Where?' }));
      expect(chat.browserActions).toEqual([]);
    }
    expect(await send('I mean the returns of the library', 'Returns')).toBe('conditional_ship');
    expect(chat.browserActions[0]?.config.initialUrl).toBe(library);
    expect(chat.session.config.initialUrl).toBe(library);
    const next = chat.restart();
    await next.runtime.sendMessage(next.session, 'Once more the courses of the gym');
    expect(next.session.config.initialUrl).toBe(gym);
  },
);

test('an app that has moved to another port takes its open blockers along', async () => {
  const { send } = newLibrary('');
  await send('Test the loans', 'Loans');
  expect(await send('Test the returns, now on localhost:4000', 'Courses')).toBe('conditional_ship');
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
  expect(labels(chat)).toEqual(['Discovery', 'Signing in', 'Behind the login', 'Login', 'Orders']);
  const told = chat.store.messages.find(({ text }) => text?.endsWith(': Signing in'))?.actionArgs?.prompt;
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

test('two things in an app that nobody knows are mapped once, and then both are tested', async () => {
  const chat = newCoordinator({
    config: { initialUrl: SHOP },
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.includes('TEST_AT_1:') ? `${ALL} TEST_AT_1` : ONE)
        : undefined,
    explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
  });
  await chat.runtime.sendMessage(chat.session, 'Test the login');
  const send = (name: string) =>
    callTool('spawn_agent', { type: 'explorer', label: name, prompt: `Test it: ${name}`, background: true });
  const url = 'http://localhost:3000/cart';
  const areas = ['Cart', 'Search'].map(name => ({ name, url, risk: 'high', reason: 'Named' }));
  const scope = callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } });
  chat.script([...send('Cart'), ...send('Search')], scope);
  await chat.runtime.sendMessage(chat.session, 'Test cart and search on localhost:3000');
  const children = [...chat.runtime.turn.childStates.values()];
  expect(children.map(({ intent }) => intent?.area.isDiscovery)).toEqual([true, false, false]);
});

test('every agent sees the app in the size that the user wants', async () => {
  const chat = newChat(`${ALL} PHONE_SIZE`, SHOP, SHOP);
  await chat.runtime.sendMessage(chat.session, 'Test everything in the size of a phone');
  expect(new Set(chat.browserActions.map(({ config }) => config.screenWidth))).toEqual(new Set([390]));

  const previewed = newChat('QA_TASK_PREVIEW PHONE_SIZE', SHOP, SHOP);
  const areas = [{ name: 'Cart', url: `${SHOP}cart`, risk: 'high', reason: 'People pay there' }];
  previewed.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: { areas } }));
  await previewed.runtime.sendMessage(
    previewed.session,
    'Show me what you would test in the size of a phone',
  );
  previewed.browserActions.length = 0;
  await previewed.runtime.sendMessage(previewed.session, 'approved');
  expect(previewed.browserActions[0]?.config.screenWidth).toBe(390);

  const both = newChat(`${ONE} PHONE_SIZE TABLET_SIZE`, SHOP, SHOP);
  await both.runtime.sendMessage(both.session, 'Test the menu on a phone and on a tablet');
  expect(both.browserActions[0]?.config.screenWidth).toBe(1280);

  // The reply says only what was asked.
  const asked = newChat(`${ONE} PHONE_SIZE`, undefined, SHOP);
  await asked.runtime.sendMessage(asked.session, 'Test the cart of our staging in the size of a phone');
  asked.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }), say('Done.'));
  await asked.runtime.sendMessage(asked.session, 'The one of the new shop, with the red logo');
  expect(asked.browserActions[0]?.config.screenWidth).toBe(390);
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
  const url = meant && new URL('/cart', meant).href;
  const areas = [{ name: 'Cart', url, risk: 'high', reason: 'People pay there' }];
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
  ['My app runs on port 5173, find bugs', ALL, 'http://localhost:5173'],
  ['Teste das Backend auf Port 8000', ALL, 'http://devbox:8000', 'http://devbox:3000/'],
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
