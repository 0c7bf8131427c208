// Chats as agents write them, for tests, measurements and a look at the screen.
import type { ChatMessage, ChildInfo } from '@zorvanta/shared-types';

/**
 * Holds no ":child-1" part, so childAgentIdOf reads no child from it: a message is the lead
 * agent's unless it names a child itself.
 */
export const SESSION = 'session-1';

/** Writes messages a second apart. */
export class ChatRecorder {
  readonly messages: ChatMessage[] = [];
  /**
   * A fixed start gives the same timestamps on each run. It is raised before use, so the first
   * message carries 1_720_000_001_000.
   */
  #time = 1_720_000_000_000;

  /**
   * Fields of the message come last and win over the defaults, so a test can set its own sessionId
   * or timestamp. Ids count the messages already there: m0, m1, m2. The returned object is the
   * recorded one, whose timestamp a test can use as a boundary.
   */
  add(message: Partial<ChatMessage> & Pick<ChatMessage, 'role'>): ChatMessage {
    this.#time += 1000;
    const id = `m${this.messages.length}`;
    const added = { id, sessionId: SESSION, timestamp: this.#time, ...message };
    this.messages.push(added);
    return added;
  }

  user(text: string, more?: Partial<ChatMessage>) {
    return this.add({ role: 'user', text, ...more });
  }

  answer(text: string) {
    return this.add({ role: 'model', text });
  }

  /**
   * The screenshot flag matters: isStep turns down any action without it. With no child given, the
   * step is the lead agent's.
   */
  step(actionName: string, intent: string, childAgent?: ChildInfo) {
    return this.add({ role: 'system', actionName, actionArgs: { intent }, hasScreenshot: true, childAgent });
  }

  /**
   * The child stands in actionArgs, not on the message itself as in a step, so readers have to
   * look in both places. It may be undefined, which records an agent without an id.
   */
  spawn(childAgent: ChildInfo | undefined, more: Record<string, unknown> = {}) {
    return this.add({ role: 'system', actionName: 'spawn_agent', actionArgs: { childAgent, ...more } });
  }

  /**
   * Takes the raw word of a report, not an AgentStatus: reportedStatus makes "failed" of
   * "timed_out", and "completed" of a word it does not list, such as "success".
   */
  complete(childAgent: ChildInfo | undefined, status: string, durationMs?: number) {
    const actionArgs = { childAgent, status, duration_ms: durationMs };
    return this.add({ role: 'system', actionName: 'child_completed', actionArgs });
  }

  end(endKind: string, error?: string) {
    return this.add({ role: 'system', actionName: 'turn_ended', actionArgs: { endKind, error } });
  }
}

export const child = (number: number, label: string): ChildInfo => ({
  id: `child-${number}`,
  label,
  type: 'explorer',
});

/**
 * Mixes what is hard to draw: a table, code, a link, and a list in one line. In the last,
 * spaceNumberedItems breaks before "1." because a colon precedes it, then before "2." and "3."
 * because they count on.
 */
const CHECKOUT_ANSWER = `The checkout works from the cart to the confirmation, with **one defect** that costs orders.

## Steps

| Step | Result |
| --- | --- |
| Add to cart | passed |
| Discount code \`SUMMER10\` | **failed**: the total stays at 59.90 € |
| Pay by invoice | passed |

To see it yourself: 1. Open the cart 2. Enter the code 3. Compare the total with the sum of the items

The full report is in [the project's wiki](https://wiki.shop.test/reports/42).`;

/** Three turns: an answer with a table, child agents that ended in four ways, and one that is under way. */
export function sampleChat(): ChatRecorder {
  const chat = new ChatRecorder();
  chat.user(
    'Test the checkout of the shop as a guest: put two things into the cart, use the discount code from the attached list, pay by invoice, and tell me whether the total is right at every step. Do not place more than one order, and leave the newsletter box empty.',
    {
      attachments: [
        { id: 'a1', originalName: 'discount-codes-summer.csv', mimeType: 'text/csv', sizeBytes: 900 },
      ],
    },
  );
  chat.step('navigate', 'Open the shop');
  chat.step('click_at', 'Put the blue lamp into the cart');
  chat.step('type_text_at', 'Enter the discount code');
  chat.step('click_at', 'Pay by invoice');
  chat.answer(CHECKOUT_ANSWER);

  chat.user('Now check the rest of the site.');
  chat.answer(
    'I send out three agents: one for search, one for the account pages, one for the contact form.',
  );
  const endings = [
    [child(1, 'Search and filters'), 'completed', 42_000],
    [child(2, 'Account pages'), 'blocked', 12_000],
    [child(3, 'Contact form'), 'failed', 95_000],
    [child(4, 'Imprint and privacy pages in all four languages of the shop'), 'interrupted', 3000],
  ] as const;
  // All four start before the first of them does a step, so a step can be matched to its agent
  // only by the child it names, not by the message before it.
  for (const [agent] of endings) chat.spawn(agent, { background: true });
  for (const [agent, status, duration] of endings) {
    chat.step('navigate', `Open the ${agent.label.toLowerCase()}`, agent);
    chat.step('click_at', 'Follow the first link', agent);
    chat.complete(agent, status, duration);
  }
  chat.answer(
    'Search works. The account pages need a login that I do not have: **shall I create an account?**',
  );

  chat.user('Yes, and look at the order history.');
  // Neither an answer nor an ending follows these seven steps, which leaves the last turn open.
  for (const intent of [
    'Open the sign-up page',
    'Enter a name',
    'Enter the testing address',
    'Choose a password',
    'Accept the terms',
    'Send the form',
    'Open the confirmation mail',
  ]) {
    chat.step('click_at', intent);
  }
  return chat;
}

/** Two child agents at work side by side. */
export function discoveryChat(): ChatRecorder {
  const chat = new ChatRecorder();
  const agents = [child(1, 'Discovery: shop.test'), child(2, 'Sign-up and login')];
  chat.user('https://shop.test');
  chat.answer('I take a look around and test what matters most.');
  for (const agent of agents) chat.spawn(agent, { background: true });
  // No report follows, so both agents are still unfinished when the recording ends.
  for (const agent of agents) {
    chat.step('navigate', 'Open the home page', agent);
    chat.step('click_at', 'Accept the cookies', agent);
  }
  return chat;
}

/** A chat of so many turns with ten messages each, two of them screenshots. */
export function longChat(turnCount: number): ChatRecorder {
  const chat = new ChatRecorder();
  for (let turn = 0; turn < turnCount; turn++) {
    chat.user(`Question ${turn}: does the search find what the catalogue shows?`);
    chat.step('navigate', 'Open the catalogue');
    chat.step('type_text_at', 'Search for a lamp');
    // Notes have no screenshot and show nothing in the chat; they stand for the messages a
    // transcript has to read past.
    for (let note = 0; note < 5; note++) chat.add({ role: 'system', actionName: 'update_notes' });
    chat.answer('I compare the two lists.');
    // Turns 0, 5, 10 and so on get the long answer with the table. Turn 7 gets the short one, with
    // 10 products.
    chat.answer(
      turn % 5 === 0 ? CHECKOUT_ANSWER : `Yes, all **${turn + 3}** products are found. Nothing is missing.`,
    );
  }
  return chat;
}
