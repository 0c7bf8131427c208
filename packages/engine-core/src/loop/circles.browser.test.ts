// Whole explorations of an application that has one address and a running clock: honest work goes on, circles end.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import { newScriptedExplorer } from '../explorer/scriptedExplorer.fixture.ts';
import { callTool } from '../runtime/runtime.fixture.ts';
import { isFunctionResponsePart } from '../trace/parts.ts';
import { BUDGET_APP } from './onePageApp.fixture.ts';
import { actsOnApp } from './outcome.ts';

const { service } = openAgentBrowser();
/**
 * Only the root path gets the page. Whatever else the browser asks for is answered with an empty
 * 204, which is no failed request.
 */
const server = createServer((request, response) => {
  const isPage = request.url === '/';
  response.writeHead(isPage ? 200 : 204, { 'content-type': 'text/html; charset=utf-8' });
  response.end(isPage ? BUDGET_APP : undefined);
});
let address: string;
beforeAll(async () => {
  await new Promise<void>(done => {
    // Port 0 lets the system pick a free port, so the address can be put together only once the
    // server listens.
    server.listen(0, '127.0.0.1', done);
  });
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
});
afterAll(() => {
  server.close();
  // close() only refuses new connections; one that the browser still holds could keep the server
  // open.
  server.closeAllConnections();
});
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

type Call = [tool: string, args: Record<string, unknown>];

const click = (label: string): Call => ['click_at', { label }];
const type = (label: string, text: string): Call => ['type_text_at', { label, text }];
/**
 * The second call names no control and sets whatever has the focus, so the click has to come
 * first.
 */
const choose = (label: string, value: string): Call[] => [
  click(label),
  ['set_focused_input_value', { value }],
];
const expectText = (textContent: string): Call => ['wait_for_element', { textContent, timeoutSeconds: 1 }];
const note = (fact: string): Call => [
  'log_observation',
  { decision: 'capture', observations: [{ fact, purpose: 'context_only' }] },
];

/**
 * The tests run concurrently on one browser service, so each exploration needs its own session id.
 * The count goes up before the first await, so no two can take the same.
 */
let explorations = 0;

/** One call an answer, so that the agent reads every warning. */
async function explore(calls: Call[]) {
  const sessionId = `circles-${++explorations}`;
  const { explorer, session, script } = newScriptedExplorer({
    deps: { computerUseService: service },
    sessionId,
  });
  script(...calls.map(([tool, args]) => callTool(tool, { intent: 'Try it', screen: 'Budget', ...args })));
  await explorer.sendMessage(session, `Test ${address}`);
  await service.cleanupSession(sessionId);
  // Counted are the results in the trace, not the calls in the script: what the script still holds
  // after a stop does not show up here.
  const results = explorer.conversationTrace
    .flatMap(({ parts }) => parts.filter(isFunctionResponsePart))
    .map(({ functionResponse }) => functionResponse);
  return {
    actions: results.filter(({ name }) => actsOnApp(name)).length,
    warnings: results.filter(({ response }) => response.loopWarning).length,
    endKind: explorer.runState.getLastEndKind(),
    issues: explorer.getResult().issues.map(({ title }) => title),
  };
}

const addEntry = (payee: string, amount: string): Call[] => [
  click('Add entry'),
  type('Payee', payee),
  type('Amount', amount),
  click('Save'),
];
const PAYEES = ['Bakery', 'Rent', 'Cinema', 'Dentist', 'Train', 'Books', 'Garden', 'Internet'];

/**
 * The order matters: four entries are saved before "4 entries" is expected, and all eight payees
 * exist before they are deleted down to "0 entries". The amounts come from the index: 12.50 to
 * 42.50 at first, 0.99 to 3.99 later.
 */
const HONEST_WORK: Call[] = [
  ...PAYEES.slice(0, 4).flatMap((payee, index) => addEntry(payee, `${index + 1}2.50`)),
  expectText('4 entries'),
  ...['', '-1', '0', 'abc'].flatMap(amount => [
    click('Add entry'),
    type('Payee', 'Nobody'),
    type('Amount', amount),
    click('Save'),
    click('Cancel'),
  ]),
  note('Amounts that are not above zero are refused'),
  ...['bak', 'zzz', ''].map(text => type('Search', text)),
  ...choose('Sort by', 'Amount'),
  ...choose('Sort by', 'Date'),
  click('Export'),
  click('Export'),
  click('Settings'),
  ...['Dark mode', 'Weekly mail', 'Round amounts', 'Dark mode'].map(click),
  click('Show help'),
  click('Hide help'),
  click('Accounts'),
  ...['Savings', 'Cash', 'Holiday'].flatMap(name => [type('Account name', name), click('Add account')]),
  click('Entries'),
  ...PAYEES.slice(4).flatMap((payee, index) => addEntry(payee, `${index}.99`)),
  ...PAYEES.map(payee => click(`Delete ${payee}`)),
  expectText('0 entries'),
  ...['1000000', '0.01', '1e3', '12,50'].flatMap(amount => [...addEntry('Limits', amount), click('Cancel')]),
  ...['Savings 2', 'Cash box'].flatMap(name => [
    click('Accounts'),
    type('Account name', name),
    click('Add account'),
    click('Entries'),
  ]),
  ...['Round amounts', 'Weekly mail'].flatMap(name => [click('Settings'), click(name), click('Entries')]),
  ['scroll_to_bottom', {}],
  ['screenshot', {}],
];

test.concurrent('120 honest actions in an application of one page go through', {
  timeout: 240_000,
}, async () => {
  const { actions, ...end } = await explore(HONEST_WORK);
  expect(end).toEqual({ endKind: 'completed', issues: [], warnings: 0 });
  // The list holds 123 calls, so at most three of them may count as something other than an action
  // on the app.
  expect(actions).toBeGreaterThanOrEqual(120);
});

/**
 * Goes round the calls until there are 60: two calls make 30 rounds, four make 15. That is well
 * above the 25 actions allowed below, so the script does not run out before a stop is due.
 */
const forever = (...calls: Call[]): Call[] => Array.from({ length: 60 }, (_, i) => calls[i % calls.length]!);

// The labels of the missing control run from "Print a0" and "Print b1" to "Print z25" and "Print
// a26". No two are alike, so counting equal calls cannot end that case.
test.concurrent.each<[string, Call[]]>([
  ['clicks a dead button', forever(click('Export'))],
  ['opens and closes the same panel', forever(click('Add entry'), click('Cancel'))],
  ['goes round the same three views', forever(click('Accounts'), click('Settings'), click('Entries'))],
  [
    'enters the same wrong value',
    [click('Add entry'), ...forever(type('Payee', 'Bakery'), type('Amount', '-1'), click('Save'))],
  ],
  [
    'looks for a control that is not there, under ever other names',
    Array.from({ length: 60 }, (_, i) => click(`Print ${String.fromCharCode(97 + (i % 26))}${i}`)),
  ],
  ['adds the same entry', forever(...addEntry('Bakery', '1'))],
])(
  'an agent that %s is warned, and stopped within 25 actions',
  { timeout: 240_000 },
  async (_name, calls) => {
    const { actions, warnings, ...end } = await explore(calls);
    expect(end).toEqual({ endKind: 'loop_block', issues: [] });
    // By the detector's default limits, the third and fourth vain try of one call are each warned,
    // and the fifth is blocked.
    expect(warnings).toBeGreaterThanOrEqual(2);
    // Above the default limit of 18 actions without progress, this leaves room for a few that do
    // bring something new.
    expect(actions).toBeLessThanOrEqual(25);
  },
);
