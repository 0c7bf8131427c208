/*
 * Holds the recordings that a replayed chat can play, and picks one by a word in the user's
 * message. Small helpers build the events of the turns defined here, other turns are imported, and
 * one ordered list joins them all for `recordedTurnFor`. A turn is plain data: the player walks
 * its events from first to last. The same objects are handed out on each call, so a player that
 * changed them would change later replays too.
 */
import type { ErrorRecovery } from '@zorvanta/platform';
import type { ChatMessage, ChildInfo } from '@zorvanta/shared-types';
import { AUTO_SCOPE, CODE, LARGE_SCOPE, MEMBERS, PLANS, QUESTIONS, SCOPE, WAIT } from './askingTurns.ts';
import { BROKEN, CLEAN, DRAFT, FINDINGS, LARGE, REPORTS } from './findingsTurns.ts';

/** One thing that a lead agent did, in the order in which the chat learned of it. */
export type RecordedEvent =
  /** An action in the browser, with the picture of the page after it. */
  | { kind: 'action'; actionName: string; args: Record<string, unknown>; page: string; child?: ChildInfo }
  | ({ kind: 'message' } & Pick<ChatMessage, 'role' | 'text' | 'actionName' | 'actionArgs'>)
  | { kind: 'tokens'; count: number }
  | { kind: 'error'; error: string; recovery?: ErrorRecovery };

/**
 * `word` must be in lower case, because the message is lowered before it is compared.
 */
export interface RecordedTurn {
  /** The turn answers messages that contain this word. */
  word: string;
  events: RecordedEvent[];
  /**
   * The player takes a missing value as 'completed'.
   */
  endKind?: 'completed' | 'error' | 'max_iterations';
}

/**
 * `satisfies` checks the shape and still keeps `kind` as a literal type, so the results fit into
 * `events`. Without `child`, the action belongs to the lead agent itself.
 */
const act = (actionName: string, args: Record<string, unknown>, page: string, child?: ChildInfo) =>
  ({ kind: 'action', actionName, args, page, child }) satisfies RecordedEvent;
const say = (text: string) => ({ kind: 'message', role: 'model', text }) satisfies RecordedEvent;

/**
 * The same object goes into the start, the actions and the report of a child. Its id ties them
 * together, as the live pictures are kept by that id.
 */
const guest: ChildInfo = { id: 'child-1', label: 'Guest checkout', type: 'explorer' };
const account: ChildInfo = { id: 'child-2', label: 'Sign-in and account', type: 'explorer' };

/**
 * The trace id comes from the child's id, "trace-child-1" for the guest, and `report` builds it in
 * the same way, so the start and the end of one child carry the same trace.
 */
const spawn = (childAgent: ChildInfo, prompt: string) =>
  ({
    kind: 'message',
    role: 'system',
    text: `Started ${childAgent.label}`,
    actionName: 'spawn_agent',
    actionArgs: { childAgent, prompt, background: true, traceId: `trace-${childAgent.id}` },
  }) satisfies RecordedEvent;
/**
 * The player ends the live pictures of this child when it meets `child_completed`, so a report
 * belongs after the child's last action. `duration_ms` is shown data and does not delay the
 * replay.
 */
const report = (childAgent: ChildInfo, status: string, duration_ms: number) =>
  ({
    kind: 'message',
    role: 'system',
    text: `${childAgent.label}: ${status}`,
    actionName: 'child_completed',
    actionArgs: { childAgent, status, duration_ms, background: true, traceId: `trace-${childAgent.id}` },
  }) satisfies RecordedEvent;

/** A look at one thing, without help. Also the answer to every message that no other turn knows. */
const SEARCH: RecordedTurn = {
  word: 'search',
  events: [
    act('navigate', { url: 'https://shop.test/', intent: 'Open the shop' }, 'Shop'),
    act('click_at', { intent: 'Click the search field' }, 'Shop'),
    act('type_text_at', { text: 'green tea', intent: 'Search for "green tea"' }, 'Search'),
    act('key_combination', { keys: 'Enter', intent: 'Start the search' }, '12 results'),
    { kind: 'tokens', count: 18_400 },
    act('scroll_document', { direction: 'down', intent: 'Look at the rest of the results' }, '12 results'),
    act('click_at', { intent: 'Open the first product' }, 'Sencha, 100 g'),
    act('go_back', { intent: 'Return to the results' }, '12 results'),
    { kind: 'tokens', count: 31_900 },
    say(
      'The search works.\n\n- **12 results** for "green tea", the best match first\n- Going back keeps the results\n\nOne thing to look at: a search for `tea<b>` shows the tag as text, which is safe, but the heading then breaks into two lines.',
    ),
  ],
};

/** Two agents at work at the same time. */
const CHECKOUT: RecordedTurn = {
  word: 'checkout',
  events: [
    say('I will test the checkout as a guest and with an account, side by side.'),
    spawn(guest, 'Buy one product as a guest on https://shop.test/checkout'),
    spawn(account, 'Sign in on https://shop.test/login and buy one product'),
    act('navigate', { url: 'https://shop.test/checkout', intent: 'Open the checkout' }, 'Checkout', guest),
    act('navigate', { url: 'https://shop.test/login', intent: 'Open the sign-in' }, 'Sign in', account),
    act('type_text_at', { text: 'Ada Lovelace', intent: 'Enter the name' }, 'Checkout', guest),
    act('type_project_credential_at', { intent: 'Enter the password' }, 'Sign in', account),
    act('click_at', { intent: 'Place the order' }, 'Thank you', guest),
    { kind: 'tokens', count: 64_200 },
    report(guest, 'completed', 42_000),
    act('click_at', { intent: 'Sign in' }, 'Wrong password', account),
    report(account, 'blocked', 57_000),
    say(
      '## Checkout\n\n| Path | Result |\n|---|---|\n| Guest | works, order confirmed |\n| Account | not tested: the password was refused |\n\nCheck the password of the test account and write **again** to test the second path.',
    ),
  ],
};

/** The connection to the agent breaks in the middle. */
const LOST: RecordedTurn = {
  word: 'lost',
  events: [
    act('navigate', { url: 'https://shop.test/', intent: 'Open the shop' }, 'Shop'),
    {
      kind: 'error',
      error: 'The connection to the agent was lost in the middle of its work.',
      recovery: { kind: 'engine-disconnected-mid-run', lastUserPrompt: 'search for tea' },
    },
  ],
  endKind: 'error',
};

/**
 * Here the end kind alone tells of the limit: the player still gives 'completed' as the
 * termination reason, since it makes an exception just for 'error' and for a stop.
 */
const LIMIT: RecordedTurn = {
  word: 'everything',
  events: [act('navigate', { url: 'https://shop.test/', intent: 'Open the shop' }, 'Shop')],
  endKind: 'max_iterations',
};

/**
 * The order is part of the behaviour, because the first turn whose word occurs in the message
 * wins. A message with both "checkout" and "search" never gets as far as SEARCH, since CHECKOUT
 * stands before it.
 */
const RECORDED_TURNS = [
  FINDINGS,
  CLEAN,
  LARGE,
  REPORTS,
  DRAFT,
  BROKEN,
  CHECKOUT,
  LOST,
  LIMIT,
  SEARCH,
  CODE,
  WAIT,
  QUESTIONS,
  MEMBERS,
  LARGE_SCOPE,
  AUTO_SCOPE,
  SCOPE,
  PLANS,
];

/**
 * `isSecondTry` says that the same text came twice in a row. It matters just for messages with
 * "lost": the second one gets SEARCH before the list is looked at, so the chat can go on after its
 * error.
 */
export function recordedTurnFor(text: string, isSecondTry = false): RecordedTurn {
  const words = text.toLowerCase();
  // What was lost is there again, or nobody could see how a chat goes on.
  if (isSecondTry && words.includes(LOST.word)) return SEARCH;
  // Words match inside longer words too, so "researching" contains "search". An empty message
  // contains none of the words spelled out here.
  return RECORDED_TURNS.find(({ word }) => words.includes(word)) ?? SEARCH;
}
