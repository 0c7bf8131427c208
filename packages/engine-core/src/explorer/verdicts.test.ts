// Whole turns in which an agent says how its work went, on a shop that answers in words of its own.
import { expect, test, vi } from 'vitest';
import type { EnvState, IComputerUseService } from '../contracts/browserService.ts';
import { callTool } from '../runtime/runtime.fixture.ts';
import { newScriptedExplorer } from './scriptedExplorer.fixture.ts';

for (const method of ['log', 'warn', 'error'] as const)
  vi.spyOn(console, method).mockImplementation(() => {});

const SHOP = ['- banner: Lamp shop', '- table "Orders"', '- textbox "Password"', '- button "Place order"'];
const THANKS = 'Thank you for your order';

/** Finds the texts of its page, and thanks for an order. */
function newShop() {
  // Each shop keeps its own lines. A click replaces them with a new array, so `SHOP` stays as it
  // is for the next test, and every later answer includes the thanks.
  let lines = SHOP;
  const invoke: IComputerUseService['invoke'] = async ({ action, args }): Promise<EnvState> => {
    const page: EnvState = { screenshot: 'UE5H', url: 'https://shop.test/', snapshotKind: 'full' };
    if (action === 'click_at') {
      lines = [...SHOP, `- heading "${THANKS}"`];
      page.changes = [{ what: 'came', role: 'heading', name: THANKS }];
    }
    // Only waiting for an element can miss. The text is looked for in the lines as they are now,
    // so the thanks are found after the order and not before it.
    const isMissing = action === 'wait_for_element' && !lines.join().includes(String(args.textContent));
    // Each answer without a miss reports a password field, whatever the action was. The case that
    // types its texts depends on this.
    const metadata = isMissing
      ? { error: `Text "${args.textContent}" not found` }
      : { inputType: 'password' };
    return { ...page, aiSnapshot: lines.join('\n'), metadata };
  };
  return newScriptedExplorer({ deps: { computerUseService: { invoke, cleanupSession: async () => {} } } });
}

const note = callTool('log_observation', {
  decision: 'capture',
  page: 'Shop',
  observations: [{ fact: 'There is a table of orders', purpose: 'context_only' }],
});
const order = callTool('click_at', { label: 'Place order', intent: 'Place the order', screen: 'Shop' });
const waitFor = (textContent: string) =>
  callTool('wait_for_element', { textContent, intent: 'Check the outcome', screen: 'Shop' });
const type = (text: string) =>
  callTool('type_text_at', { label: 'Password', text, intent: 'Fill it in', screen: 'Shop' });
const report = callTool('assistant_v2_report', {
  status: 'done',
  summary: 'login_ok: The order is placed.',
  reflection: 'None.',
});

// The thanks appear only through the order, so finding them makes up for the failed check. "Lamp
// shop" stands in the banner from the start and proves nothing about the order. In the last case
// the text that is found is not the one that was missed, so that miss remains open.
test.each([
  {
    name: 'a check in the words of the page',
    steps: [order, waitFor('Order confirmed'), report, waitFor(THANKS)],
    status: 'completed',
  },
  {
    name: 'a text that always stands there',
    steps: [order, waitFor('Order confirmed'), report, waitFor('Lamp shop')],
    status: 'blocked',
  },
  {
    name: 'another secret than the one that was missed',
    steps: [
      type('correct-horse-1'),
      waitFor('correct-horse-1'),
      type('Lamp shop'),
      waitFor('Lamp shop'),
      report,
    ],
    status: 'blocked',
  },
])('after a failed check and $name, the work counts as $status', async ({ steps, status }) => {
  const { explorer, session, script } = newShop();
  // Each script ends with a report. The cases also hold an earlier one, which in the first two
  // comes while the failed check is still the latest, so the status shows what the steps after it
  // have changed.
  script(note, ...steps, report);
  await explorer.sendMessage(session, 'Order a lamp at https://shop.test/');
  expect(explorer.getResult()).toMatchObject({ status });
});

test('an agent may say at once that it is stuck', async () => {
  const { explorer, session, script, requests } = newShop();
  const obstacle = 'I need an account with more rights to see all orders.';
  script(
    note,
    callTool('exploration_blocked', { attempted: 'Opened the orders', obstacle, question: 'Which?' }),
  );
  await explorer.sendMessage(session, 'Check the orders of all customers at https://shop.test/');
  expect(explorer.getResult()).toMatchObject({ status: 'blocked', summary: `Blocked: ${obstacle}` });
  // Two calls are scripted and two requests are made, so the turn ends with the call that says it
  // is blocked, and the model is not asked again.
  expect(requests).toHaveLength(2);
});
