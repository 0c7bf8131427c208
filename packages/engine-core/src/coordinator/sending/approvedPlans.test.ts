// From a scope to the card with its findings: every area is tested, or the card tells why not.
import { beforeEach, expect, test, vi } from 'vitest';
import type { PlanItem, ScopeArea, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { pause } from '../../ground/abort.ts';
import { decideScopedNavigation } from '../../scope/navigationScope.ts';
import {
  type CoordinatorOptions,
  callTool,
  newCoordinator,
  placePlan,
  reportIssue,
  StoredWorld,
  say,
  TESTED,
} from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';
import { ACCOUNT_EXISTS, DEFERRED, NEEDS_CREDENTIALS } from '../scoping/leftOut.ts';

// Keeps the output of the runtime out of the test report. The spies are set anew before every
// test.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * One entry describes an area and the plan for it together; what stands under `plan` changes the
 * plan alone.
 */
type Area = Partial<ScopeArea> & Pick<ScopeArea, 'name'> & { plan?: Partial<PlanItem> };

function scopeOf(areas: Area[], more: Partial<ScopeCheckpointData> = {}): ScopeCheckpointData {
  const addressOf = (name: string) => `https://shop.test/${name.toLowerCase().replace(/\W+/g, '-')}`;
  return {
    areas: areas.map(({ plan: _, ...area }) => ({
      ...{ url: addressOf(area.name), risk: 'high', reason: '', requires_auth: false },
      ...area,
    })),
    needs: [],
    initial_plans: areas.map(({ name, plan }) => ({ area: name, url: addressOf(name), focus: [], ...plan })),
    ...more,
  };
}
const needsAccount: Partial<ScopeCheckpointData> = {
  needs: [{ description: 'An account', type: 'credentials' }],
};

/**
 * The given options are spread after the default `question`, so a test with its own must also
 * answer the prompt for "exactly one token", by which a message gets its label. Passing a `store`
 * carries on an earlier chat with all its messages.
 */
function newChat(scope: ScopeCheckpointData, { config, ...options }: CoordinatorOptions = {}) {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_BROAD') : undefined),
    config: { parallelChildren: true, ...config },
    ...options,
  });
  // The lead agent's first scripted step is to present the scope. What a test scripts afterwards
  // comes behind it.
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: scope }));
  // The first agent of a chat goes out before those for the areas and is left out here. In a chat
  // that carries on a store, the agents sent before the restart are still counted.
  const tasks = () => chat.store.messages.filter(({ actionName }) => actionName === 'spawn_agent').slice(1);
  return {
    ...chat,
    send: (text: string) => chat.runtime.sendMessage(chat.store.session, text),
    /** In the order in which they were sent out; "+" for those that nobody waited for. */
    sentTo: () =>
      tasks().map(
        ({ actionArgs, text = '' }) => `${actionArgs?.background ? '+' : ''}${text.split(': ')[1]}`,
      ),
    // Finds the first agent for the area; when an area is sent out twice, the later prompt is not
    // seen here.
    promptFor: (area: string) => tasks().find(({ text }) => text?.endsWith(`: ${area}`))?.actionArgs?.prompt,
    // Reads the latest card and throws if there is none, so tests that expect no card ask
    // findingsIn instead.
    card: () => {
      const { verdict } = findingsIn(chat).at(-1)!.data;
      const notTested = verdict.not_tested.map(({ area, reason }) => `${area}: ${reason}`);
      return { recommendation: verdict.recommendation, notTested };
    },
  };
}

/**
 * One area for each case of the selection: Cart goes first for its risk, Imprint because the user
 * named it in spite of its low risk, and Search has neither reason and is deferred.
 */
const SHOP: Area[] = [
  { name: 'Cart', origin: 'discovered' },
  { name: 'Imprint', origin: 'user_scope', risk: 'low' },
  { name: 'Search', origin: 'discovered', risk: 'medium' },
];
const ORDERS: Area = { name: 'Orders', requires_auth: true };

test('an app whose address leads to another one is tested there, whatever a model thinks of the two', async () => {
  const { send, sentTo, promptFor } = newChat(scopeOf([{ name: 'Cart' }, { name: 'Search' }]), {
    config: { initialUrl: 'https://getshop.example' },
    // The model's answer puts every plan nowhere, and both areas must be sent out all the same, at
    // their addresses on shop.test.
    question: prompt =>
      prompt.includes('exactly one token') ? say('QA_TASK_BROAD') : placePlan(prompt, () => 'NOWHERE'),
  });
  await send('Test getshop.example');
  expect(sentTo()).toEqual(['+Cart', '+Search']);
  expect(promptFor('Cart')).toContain('Navigate to https://shop.test/cart and');
});

test('what lies outside of the staging that the user wants tested is tested neither there nor on the live site', async () => {
  // Only the plan points to the other host. The area keeps the address on shop.test that scopeOf
  // made for it.
  const admin = { name: 'Admin', plan: { url: 'https://admin.shop.test/orders' } };
  const { send, sentTo, card } = newChat(scopeOf([{ name: 'Cart' }, admin]), {
    config: { initialUrl: 'https://staging.shop.test' },
    question: prompt =>
      prompt.includes('exactly one token') ? say('QA_TASK_BROAD') : placePlan(prompt, () => 'NOWHERE'),
  });
  await send('Test staging.shop.test');
  expect(sentTo()).toEqual(['+Cart']);
  // The reason has to quote the plan's own address. The two dots after "https:" match the slashes.
  expect(card().notTested).toEqual([expect.stringMatching(/^Admin: It lies at https:..admin.shop.test/)]);
});

// Each row gives a title, the areas, what else the scope holds, the agents in the order of sending
// and the card. In the second row Orders is wanted for its high risk but withheld, so it carries
// NEEDS_CREDENTIALS, while Search was not wanted and carries DEFERRED. In the third row Orders is
// planned first and yet sent last, because the account comes from Sign up; Cart needs neither and
// runs in the background. With nothing left out there, the card says "ship".
test.each<
  [string, Area[], Partial<ScopeCheckpointData>, string[], ReturnType<ReturnType<typeof newChat>['card']>]
>([
  [
    'what the user named and what is risky goes first',
    SHOP,
    {},
    ['+Cart', '+Imprint'],
    { recommendation: 'conditional_ship', notTested: [`Search: ${DEFERRED}`] },
  ],
  [
    'without an account the areas behind the login wait',
    [...SHOP, ORDERS],
    needsAccount,
    ['+Cart', '+Imprint'],
    {
      recommendation: 'conditional_ship',
      notTested: [`Search: ${DEFERRED}`, `Orders: ${NEEDS_CREDENTIALS}`],
    },
  ],
  [
    'whoever needs the new account waits for it',
    [ORDERS, { name: 'Sign up', plan: { authSurfaceKind: 'signup' } }, { name: 'Cart' }],
    needsAccount,
    ['+Cart', 'Sign up', 'Orders'],
    { recommendation: 'ship', notTested: [] },
  ],
])('a scope runs at once: %s', async (_, areas, more, sentTo, card) => {
  // Nobody approves anything here: the one message brings the scope, the agents and the card.
  const chat = newChat(scopeOf(areas, more));
  await chat.send('Test the shop');
  expect(chat.sentTo()).toEqual(sentTo);
  expect(chat.card()).toEqual(card);
});

test('where the first areas let nobody in, others take their place', async () => {
  const wall = { status: 'blocked', summary: 'Only a Google account gets in.' };
  // Cart alone has a high risk, so it is the whole first choice. Once it is blocked, Search moves
  // up in spite of its low risk.
  const areas = [{ name: 'Cart' }, { name: 'Search', risk: 'low' }, { ...ORDERS, risk: 'low' }];
  const chat = newChat(scopeOf(areas.map(area => ({ ...area, origin: 'discovered' }) as Area)), {
    explorer: task => (task.includes('the Cart area') ? [callTool('assistant_v2_report', wall)] : TESTED),
  });
  await chat.send('Test the shop');
  expect(chat.sentTo()).toEqual(['+Cart', '+Search']);
  // Orders lies behind a login but was not among the wanted plans, so its reason is DEFERRED and
  // not the missing account.
  expect(chat.card().notTested).toEqual([
    expect.stringMatching(/^Cart: .*Only a Google account/),
    `Orders: ${DEFERRED}`,
  ]);
  expect(chat.store.session.routingContext?.routingMode).toBe('mapper_then_coordinator');
});

test('whoever approves a scope and names a page to be left alone sends nobody there', async () => {
  // The first label answers the first message, the second the approval. The list holds no more, so
  // a further question of this kind would get no label.
  const labels = ['QA_TASK_PREVIEW', 'GO_AHEAD TEST_AT_0'];
  const chat = newChat(scopeOf([{ name: 'Cart' }, { name: 'Checkout' }]), {
    question: prompt => (prompt.includes('exactly one token') ? say(labels.shift()!) : undefined),
  });
  await chat.send('Show me what you would test');
  await chat.send('Go ahead, but leave https://shop.test/checkout/pay alone');
  // Checkout is still sent out: the user ruled out one page beneath it, not the area.
  expect(chat.sentTo()).toEqual(['+Cart', '+Checkout']);
  expect(chat.promptFor('Checkout')).toContain('Navigate to https://shop.test/checkout and');
  expect(chat.browserActions.map(({ args }) => args.url)).not.toContain('https://shop.test/checkout/pay');
});

test('areas that the user asks for later are tested, however small their risk', async () => {
  const chat = newChat(scopeOf(SHOP));
  await chat.send('Test the shop');
  // Or nobody finds the way into the app.
  expect(JSON.stringify(chat.requests)).toContain('The agent that mapped the app says: ');
  // By risk and origin Search would be deferred again beside Cart. It is sent because this scope
  // is what the user has asked for.
  const rest = scopeOf([{ name: 'Search', origin: 'discovered', risk: 'low' }, SHOP[0]!]);
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'The rest', data: rest }));
  await chat.send('And now the rest');
  // The first two come from the first message. Cart is in the second scope as well and so is
  // tested once more.
  expect(chat.sentTo()).toEqual(['+Cart', '+Imprint', '+Search', '+Cart']);
});

const ENTRANCES: Area[] = [
  { name: 'Sign up', plan: { authSurfaceKind: 'signup' } },
  { name: 'Login', plan: { authSurfaceKind: 'login' } },
];
/**
 * Spelled out instead of imported, so that a changed name shows up here.
 */
const MERGED = 'Sign up & Sign in';
const SKIPPED = 'User skipped auth testing';

// Each row holds an approval, the agents it leads to and what the card lists as untested. The
// scope has both entrances and no account, so they are merged before the user sees it. SKIP leaves
// out the merged area and Orders. Mode A splits the merged area again and tests its "Sign in".
// Mode B registers first, with Orders after it. Naming areas limits the test to them, and an
// unknown name appears on the card instead of getting lost.
test.each<[string, string[], string[]]>([
  [
    'Approved. Testing all areas. Auth method: SKIP — do not test sign up.',
    ['+Cart'],
    [`${MERGED}: ${SKIPPED}`, `Orders: ${SKIPPED}`],
  ],
  [
    'Approved. Testing all areas. Auth method: Mode A — log in',
    // The account is new, so nobody has seen yet what lies behind the login.
    ['Signing in', 'Behind the login', '+Sign in', '+Orders', '+Cart', '+Home'],
    [`Sign up: ${ACCOUNT_EXISTS}`],
  ],
  ['Approved. Testing all areas. Auth method: Mode B — I CONSENT', ['+Cart', MERGED, 'Orders'], []],
  [
    'Approved. Test only these areas: Cart, Payments.',
    ['+Cart'],
    ['payments: The scope has no area of this name.'],
  ],
])('%s', async (approval, sentTo, notTested) => {
  const chat = newChat(scopeOf([ORDERS, ...ENTRANCES, { name: 'Cart' }], needsAccount), {
    config: { resultFirstDiscovery: false },
  });
  await chat.send('Test the shop');
  // With resultFirstDiscovery off the scope waits for an answer.
  expect(chat.sentTo()).toEqual([]);
  // The account is stored between the scope and its approval. It has to be there before the
  // approval is sent, because decideSignIn drops the choice of a login when no account exists.
  if (approval.includes('Mode A')) chat.store.credentials.set('shop', { secret: 'x', login: 'a@b.test' });
  await chat.send(approval);
  expect(chat.sentTo()).toEqual(sentTo);
  expect(chat.card().notTested).toEqual(notTested);
  // Nobody is told any more that there is no account.
  expect(chat.promptFor('Orders') ?? '').not.toContain('Credentials not provided');

  // A word of thanks after the card must not start the approved scope again, so the number of
  // agents stays the same.
  chat.script(say('You are welcome.'));
  await chat.send('great');
  expect(chat.sentTo()).toHaveLength(sentTo.length);
});

test('whoever wants to see first what is to be tested sees it, and nobody tests before the approval', async () => {
  const chat = newChat(
    scopeOf([{ name: 'Cart' }, { name: 'Sign up', plan: { authSurfaceKind: 'signup' } }]),
    {
      // Every message would get this label, the approval too. That the agents set out after it
      // must therefore come from its wording.
      question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_PREVIEW') : undefined),
    },
  );
  await chat.send('Zeig mir zuerst, was du testen willst');
  expect(chat.sentTo()).toEqual([]);
  expect(chat.store.messages.at(-1)?.actionArgs).not.toHaveProperty('autoRunActive');
  await chat.send('Approved. Testing all areas.');
  // Without a login area there is nothing to merge, and the sign-up keeps its name.
  expect(chat.sentTo()).toEqual(['+Cart', 'Sign up']);
});

test('an approval that names no area of the scope tests nothing, and the scope still waits', async () => {
  const chat = newChat(scopeOf([{ name: 'Cart' }, { name: 'Help' }]), {
    config: { resultFirstDiscovery: false },
  });
  await chat.send('Test the shop');
  await chat.send('Approved. Test only these areas: Payments');
  // The name matches no area. Testing everything instead would ignore the user's choice, and
  // dropping the scope would make the next approval useless.
  expect(chat.sentTo()).toEqual([]);
  expect(chat.store.messages.at(-1)?.text).toMatch(/no area called "payments".*areas are: Cart, Help\./);
  await chat.send('Approved. Test only these areas: Help');
  expect(chat.sentTo()).toEqual(['+Help']);
});

test('whoever could only look at the login has not tested what lies behind it', async () => {
  // Orders needs an account, none is stored, and no plan offers a sign-up, so "yes" leaves the way
  // of signing in undecided.
  const chat = newChat(scopeOf([ORDERS], needsAccount), { config: { resultFirstDiscovery: false } });
  await chat.send('Test the shop');
  await chat.send('yes');
  expect(chat.sentTo()).toEqual(['+Orders']);
  // Orders was sent and tested as far as its login. noteWalls adds a second entry for what lies
  // behind it, and that alone turns "ship" into "conditional_ship".
  expect(chat.card()).toEqual({
    recommendation: 'conditional_ship',
    notTested: [`Orders behind the login: ${NEEDS_CREDENTIALS}`],
  });
});

test('what the user corrects before approving a scope reaches its agents word for word', async () => {
  const chat = newChat(scopeOf([{ name: 'Cart' }]), { config: { resultFirstDiscovery: false } });
  await chat.send('Test the shop');
  chat.script(say('Thank you.'));
  await chat.send('By the way, this is the cart: https://shop.test/app/my-cart');
  // Empties the record, so that the requests looked at below all come after the approval.
  chat.requests.length = 0;
  await chat.send('yes');
  // The tool click_at tells the agents that work in the browser from the lead agent and the short
  // questions.
  const agents = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
  expect(JSON.stringify(agents[0]?.prompt)).toContain('this is the cart: https://shop.test/app/my-cart');
  // They may open it, too.
  const scope = chat.browserActions.at(-1)?.config.browserNavigationScope;
  const isOpen = (path: string) =>
    decideScopedNavigation({ targetUrl: path, currentUrl: 'https://shop.test/cart', scope }).allowed;
  // The corrected address is opened in addition to the planned one. A page that neither the plan
  // nor the user named stays closed.
  expect(['/cart', '/app/my-cart', '/help'].map(isOpen)).toEqual([true, true, false]);
});

test('two plans for one area count one by one', async () => {
  // Both plans carry the same area name and address and differ in their focus alone, so the second
  // needs the label "Checkout (2)" to be told apart.
  const [checkout] = scopeOf([{ name: 'Checkout' }]).initial_plans;
  const initial_plans = ['Pay by card', 'Use a voucher'].map(focus => ({ ...checkout!, focus: [focus] }));
  const chat = newChat(scopeOf([{ name: 'Checkout' }], { initial_plans }), {
    // The agent for the voucher ends with plain text and no report. That must count against its
    // own plan and not against the one for the card payment.
    explorer: task => (task.includes('voucher') ? [say('I give up.')] : TESTED),
  });
  await chat.send('Test the shop');
  expect(chat.sentTo()).toEqual(['+Checkout', '+Checkout (2)']);
  expect(chat.card()).toMatchObject({
    recommendation: 'conditional_ship',
    notTested: [expect.stringMatching(/^Checkout \(2\): /)],
  });
});

test('a sign-up that nobody needs is not dropped silently', async () => {
  // The account exists before the scope is made. applySignupLoginMerge then removes the sign-up,
  // which nobody asked for, instead of merging it.
  const store = new StoredWorld({ parallelChildren: true });
  store.credentials.set('shop', { secret: 'x', login: 'a@b.test' });
  const chat = newChat(scopeOf([{ name: 'Cart' }, ...ENTRANCES]), { store });
  await chat.send('Test the shop');
  expect(chat.sentTo()).toEqual(['Signing in', 'Behind the login', '+Cart', '+Login']);
  // An area left out because an account exists does not lower the recommendation, whereas a
  // deferred one does.
  expect(chat.card()).toEqual({ recommendation: 'ship', notTested: [`Sign up: ${ACCOUNT_EXISTS}`] });
});

test('"continue" goes on with the areas that a stop has left, also after a restart', async () => {
  const areas = ['Cart', 'Search', 'Help'].map(name => ({ name }));
  let calls = 0;
  const chat = newChat(scopeOf(areas), {
    config: { parallelChildren: false },
    explorer: task => (task.includes('Search area') ? [reportIssue] : TESTED),
    atMoment(name) {
      // Counts the steps of the agent for Search and stops at its second, when it has already
      // reported its issue. Stopping at the first would leave nothing to carry over.
      if (name !== 'explorer' || chat.sentTo().at(-1) !== 'Search') return;
      calls += 1;
      if (calls === 2) void chat.runtime.stop('user_stopped');
    },
  });
  await chat.send('Test the shop');
  expect(chat.sentTo()).toEqual(['Cart', 'Search']);

  const { store } = chat;
  chat.restart();
  const next = newChat(scopeOf([]), { store });
  next.script(say('All done.'));
  await next.send('continue');
  // The first two were sent before the restart. Search was cut off and goes out again, Help had
  // not had its turn, and Cart was finished and is not repeated.
  expect(next.sentTo()).toEqual(['Cart', 'Search', 'Search', 'Help']);
  // The issue was reported by the agent that the stop cut off, and it still decides the
  // recommendation.
  expect(next.card()).toEqual({ recommendation: 'do_not_ship', notTested: [] });
  // Or it would file the same once more.
  expect(JSON.stringify(next.requests)).toContain(
    'What it has reported stays reported:\\n- The total is wrong',
  );
});

// The number says how many agents sentTo shows. The single request needs just one agent, the
// first, which sentTo leaves out, hence 0.
test.each([
  ['the whole app', 'QA_TASK_BROAD', 2],
  ['one thing', 'QA_TASK_SPECIFIC', 0],
])('"continue" shows what was found when the end came before the card: %s', async (_, label, areas) => {
  const chat = newChat(scopeOf([{ name: 'Cart' }, { name: 'Search' }]), {
    question: prompt => (prompt.includes('exactly one token') ? say(label) : undefined),
    atMoment() {
      const { childStates } = chat.runtime.turn;
      // Stops in the gap between the end of the last agent and the card. For the whole app that
      // means three agents, the two areas and the one before them, all with an end time.
      const isOver = childStates.size > areas && [...childStates.values()].every(({ endTime }) => endTime);
      if (isOver) void chat.runtime.stop('user_stopped');
    },
  });
  await chat.send('Test the shop');
  expect(findingsIn(chat)).toEqual([]);

  const { store } = chat;
  chat.restart();
  const next = newChat(scopeOf([]), { store });
  next.script(say('All done.'));
  await next.send('continue');
  // Nobody is sent again, since all the work was done. Only the card was owing.
  expect(next.sentTo()).toHaveLength(areas);
  expect(findingsIn(next)).toHaveLength(1);
});

test('when the app is running again the scope goes on, and not the request before it', async () => {
  let isDown = true;
  const areas = ['Cart', 'Search', 'Help'].map(name => ({ name }));
  const chat = newChat(scopeOf(areas), {
    config: { parallelChildren: false },
    atMoment(name) {
      // Fails while Search is the latest agent, so Cart is finished by then and Help has not been
      // sent.
      const isHit = name === 'navigate' && isDown && chat.sentTo().at(-1) === 'Search';
      if (isHit) throw new Error('page.goto: net::ERR_CONNECTION_REFUSED at https://shop.test/');
    },
  });
  await chat.send('Test the shop');
  expect(chat.sentTo()).toEqual(['Cart', 'Search']);
  isDown = false;
  await chat.send('continue');
  // The agent for Search could not open the app, so its area is repeated. Help follows, which
  // shows that the scope itself was resumed.
  expect(chat.sentTo()).toEqual(['Cart', 'Search', 'Search', 'Help']);
  expect(chat.card()).toEqual({ recommendation: 'ship', notTested: [] });
});

test('whoever waits for the user holds back only those who share its account, and they follow its end', async () => {
  const options: CoordinatorOptions = {
    explorer(task) {
      // The agent that asks ends with its question, and another takes over with the answer. Its
      // task says so, and without this check it would ask again without end.
      const isFirst = task.includes('the Sign up area') && !task.includes('You take over');
      return isFirst ? [callTool('ask_user', { question: 'Which code came by mail?' })] : TESTED;
    },
  };
  const areas = [ORDERS, { name: 'Sign up', plan: { authSurfaceKind: 'signup' as const } }, { name: 'Cart' }];
  const chat = newChat(scopeOf(areas, needsAccount), options);
  await chat.send('Test the shop');
  // Cart works on its own and is not held back. Orders needs the account that Sign up has yet to
  // finish, so it is not sent.
  expect(chat.sentTo()).toEqual(['+Cart', 'Sign up']);
  expect(findingsIn(chat)).toEqual([]);

  const { store } = chat;
  chat.restart();
  // The same explorer has to serve the restarted chat, where the successor of Sign up appears.
  const next = newChat(scopeOf([]), { ...options, store });
  next.script(say('All done.'));
  await next.send('123456');
  // Orders follows the end of the successor, not that of the agent that asked.
  expect(next.sentTo()).toEqual(['+Cart', 'Sign up', 'Sign up', 'Orders']);
  expect(next.card()).toEqual({ recommendation: 'ship', notTested: [] });
});

test('an answer stops nobody who works beside the agent that waited for it', async () => {
  // Holds the agent for Cart at work until the test lets it go.
  const cart = Promise.withResolvers<void>();
  const chat = newChat(
    scopeOf(
      [ORDERS, { name: 'Sign up', plan: { authSurfaceKind: 'signup' } }, { name: 'Cart' }],
      needsAccount,
    ),
    {
      explorer(task) {
        const isFirst = task.includes('the Sign up area') && !task.includes('You take over');
        return isFirst ? [callTool('ask_user', { question: 'Which code came by mail?' })] : TESTED;
      },
      // Moments of all other agents yield false and pass at once.
      atMoment: name =>
        name === 'explorer' && JSON.stringify(chat.requests.at(-1)).includes('the Cart area') && cart.promise,
    },
  );
  // Not awaited: this message is still being worked on when the answer to the question is sent.
  const turn = chat.send('Test the shop');
  await expect.poll(() => chat.store.messages.at(-1)?.actionName).toBe('ask_user');
  const reply = chat.send('123456');
  const ends = () => chat.store.messages.filter(({ actionName }) => actionName === 'child_completed');
  // Cart is held, so these three ends belong to the first agent of the chat, to the one that asked
  // and to its successor.
  await expect.poll(() => ends()).toHaveLength(3);
  expect(chat.sentTo()).toEqual(['+Cart', 'Sign up', 'Sign up']);

  cart.resolve();
  // Both messages have to settle before the count of cards means anything: they share one scope
  // and must yield one card, not one each.
  await Promise.all([turn, reply]);
  expect(chat.sentTo()).toEqual(['+Cart', 'Sign up', 'Sign up', 'Orders']);
  expect(chat.card()).toEqual({ recommendation: 'ship', notTested: [] });
  expect(findingsIn(chat)).toHaveLength(1);
});

test('a stopped scope does not start again with the answer to an agent of another task', async () => {
  const chat = newChat(scopeOf([{ name: 'Cart' }, { name: 'Search' }]), {
    config: { parallelChildren: false },
    // The task of the successor contains "Test the login" too. The lookahead excludes it, and the
    // s flag lets it search beyond the first line.
    explorer: task =>
      /Test the login(?!.*You take over)/s.test(task)
        ? [callTool('ask_user', { question: 'Which code?' })]
        : TESTED,
    atMoment(name) {
      // Stops the scope at its first area, so Search is still open when the other task begins.
      if (name === 'explorer' && chat.sentTo().at(-1) === 'Cart') void chat.runtime.stop('user_stopped');
    },
  });
  await chat.send('Test the shop');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Login', prompt: 'Test the login' }));
  await chat.send('Test the login');
  await chat.send('123456');
  // The answer belongs to the login, whose agent gets a successor. Search stays unsent although it
  // was left over from the scope.
  expect(chat.sentTo()).toEqual(['Cart', 'Login', 'Login']);
});

test.each([false, true])(
  'areas whose turn had not come when the user wrote on stay untested, side by side: %s',
  async parallelChildren => {
    // Holds the second message and also marks that it was sent: atMoment then does nothing more,
    // and later messages are labelled as a continuation.
    let next: Promise<void> | undefined;
    const areas: Area[] = ['Cart', 'Search', 'Imprint'].map(name => ({ name, origin: 'user_scope' }));
    const sendTo = (...labels: string[]) =>
      chat.script(
        ...labels.map(label => callTool('spawn_agent', { type: 'explorer', label, prompt: label })),
      );
    const chat = newChat(scopeOf(areas), {
      config: { parallelChildren },
      deps: { maxConcurrentChildren: 1 },
      question: prompt =>
        prompt.includes('exactly one token')
          ? say(next ? 'QA_TASK_CONTINUATION' : 'QA_TASK_BROAD')
          : undefined,
      async atMoment(name) {
        // Waits for the first agent of an area to be at work. The areas behind it have not had
        // their turn, even side by side, because maxConcurrentChildren is 1.
        if (name !== 'explorer' || next || chat.sentTo().length === 0) return;
        await pause(2);
        // Scripted before the message goes out, so that the lead agent finds these two calls when
        // it answers it.
        sendTo('Cart', 'Wishlist');
        next = chat.send('Also the wishlist');
      },
    });
    await chat.send('Test the shop');
    await next;
    sendTo('Cart');
    await chat.send('The cart again');
    const cards = findingsIn(chat).map(({ data: { verdict } }) => [
      verdict.recommendation,
      ...verdict.not_tested.map(({ area }) => area),
    ]);
    const expected = ['conditional_ship', 'Search', 'Imprint'];
    // Neither the wishlist nor the repeated cart takes Search and Imprint off the card, and
    // testing Cart again does not send them out either. Both cards therefore say the same.
    expect(cards).toEqual([expected, expected]);
  },
);
