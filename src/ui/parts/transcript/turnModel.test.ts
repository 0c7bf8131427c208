/*
 * Replays small recorded chats through `toTranscriptTurns` and checks which turns, steps, replies
 * and child agent cards come out. A typical test fills a `ChatRecorder` in the order in which
 * things happen, then compares the lines that `linesOf` makes of one turn with a literal list, so
 * wording and order both count. Tests that need raw segments, a changed message list or the
 * identity of turns look at the result of `toTranscriptTurns` itself.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { ChatRecorder, child, sampleChat } from './recordedChat.fixture.ts';
import { galleryMessages, toTranscriptTurns } from './transcriptTurns.ts';
import { type TurnBlock, turnBlocks } from './turnBlocks.ts';

const LOGIN = child(1, 'Login');
const SEARCH = child(2, 'Search');

/**
 * The empty list stands where the last test passes its earlier turns, so nothing is carried over
 * from a former call.
 */
const turnsOf = (chat: ChatRecorder, messages: ChatMessage[] = chat.messages) =>
  toTranscriptTurns(messages, chat.displayMessages, []);

/** One line for each thing that the turn shows. */
function linesOf(chat: ChatRecorder, turnIndex = 0, isBusy = false): string[] {
  return turnBlocks(turnsOf(chat)[turnIndex].segments, { turnIndex, isBusy }).map(lineOf);
}

/**
 * A response without text prints its action name, which is how `said: report_issue` comes about. A
 * child without steps joins an empty list, so its line ends in a colon and a space.
 */
function lineOf(block: TurnBlock): string {
  if (block.kind === 'response') return `said: ${block.message.text ?? block.message.actionName}`;
  const intents = block.actions.map(({ intent }) => intent).join(', ');
  if (block.kind === 'actions') return `${block.isAnswered ? 'folded' : 'open'}: ${intents}`;
  return `${block.label} ${block.kind === 'runningChild' ? 'works' : block.status}: ${intents}`;
}

test('steps of one agent form a group that folds when the agent has spoken', () => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.step('navigate', 'a');
  chat.step('click_at', 'b');
  chat.add({ role: 'system', actionName: 'click_at' }); // without a screenshot it is no step
  chat.answer('half way');
  // Nothing is said after this step, so its group is expected to stay open while the one before
  // the answer is folded.
  chat.step('click_at', 'c');
  expect(linesOf(chat)).toEqual(['folded: a, b', 'said: half way', 'open: c']);
});

test('a step whose picture shows a failure has not been completed', () => {
  const chat = new ChatRecorder();
  chat.user('Go');
  const actionArgs = { intent: 'Buy', status: 'error', error: 'A banner covers the button.' };
  chat.add({ role: 'system', actionName: 'click_at', hasScreenshot: true, actionArgs });
  // `toMatchObject` compares array lengths too, so this also demands exactly one segment with one
  // action.
  expect(turnsOf(chat)[0].segments).toMatchObject([
    { actions: [{ intent: 'Buy', status: 'error', error: 'A banner covers the button.' }] },
  ]);
});

test('a turn owns what came after its message, in the order of time', () => {
  const chat = new ChatRecorder();
  chat.step('navigate', 'before all');
  chat.user('one');
  chat.step('navigate', 'a');
  // The instructions of a child agent are stored like a user's message, and open no turn.
  chat.add({ role: 'user', text: 'Test the login', childAgent: LOGIN });
  chat.step('click_at', 'b');
  chat.user('two');
  chat.step('click_at', 'c');
  // The messages go in backwards, so the right result can only come from sorting them by time. The
  // step before the first user message is in no turn, which leaves two steps for the first and one
  // for the second.
  const turns = toTranscriptTurns(chat.messages.toReversed(), chat.displayMessages, []);
  expect(
    turns.map(({ segments }) =>
      segments.map(segment => segment.type === 'actions' && segment.actions.length),
    ),
  ).toEqual([[2], [1]]);
});

test('a chat that the agent begins is one turn with all its steps', () => {
  const chat = new ChatRecorder();
  chat.step('navigate', 'a');
  chat.answer('Hello');
  expect(linesOf(chat)).toEqual(['folded: a', 'said: Hello']);
  // The turn holds a step and an answer, and only one of the two may reach the gallery.
  expect(galleryMessages(chat.messages, turnsOf(chat)[0])).toHaveLength(1);
});

test.each([
  { status: 'success', shown: 'completed' },
  { status: 'timed_out', shown: 'failed' },
  { status: 'blocked', shown: 'blocked' },
  { status: 'interrupted', shown: 'interrupted' },
])('a child that ended as "$status" is one $shown card', ({ status, shown }) => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.spawn(LOGIN);
  chat.step('click_at', 'a', LOGIN);
  chat.add({ role: 'system', actionName: 'update_notes' });
  // The lead's step falls between two of the child's. The card must still join `a, b`, and the
  // lead's group comes after it because the child was started first.
  chat.step('click_at', 'lead');
  chat.step('click_at', 'b', LOGIN);
  chat.complete(LOGIN, status);
  expect(linesOf(chat)).toEqual([`Login ${shown}: a, b`, 'folded: lead']);
});

test('a child without a report works while the session does, and has failed after it', () => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.spawn(SEARCH);
  chat.spawn(LOGIN);
  chat.step('click_at', 'a', LOGIN);
  // The same chat is read twice and only `isBusy` differs, so the change from working to failed
  // can come from nothing else.
  expect(linesOf(chat, 0, true)).toEqual(['Search works: ', 'Login works: a']);
  expect(linesOf(chat, 0, false)).toEqual(['Search failed: ', 'Login failed: a']);
});

test('a child that outlives its turn keeps its true ending in the next one', () => {
  const chat = new ChatRecorder();
  chat.user('one');
  chat.spawn(LOGIN, { background: true });
  chat.user('two');
  chat.step('click_at', 'a', LOGIN);
  chat.complete(LOGIN, 'failed');
  // The start lies in the first turn, so the second is expected to show the id in place of the
  // label `Login`.
  expect(linesOf(chat, 1, true)).toEqual(['child-1 works: a']);
  expect(linesOf(chat, 1)).toEqual(['child-1 failed: a']);
});

test('children without an id are matched in the order they were started', () => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.spawn(undefined);
  // The two reports differ in status, so a swapped match would show up in the expected lines.
  chat.complete(undefined, 'failed');
  chat.spawn(undefined);
  chat.complete(undefined, 'success');
  expect(linesOf(chat)).toEqual(['Agent failed: ', 'Agent completed: ']);
});

test('an issue stands before the card of the child that reported it', () => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.spawn(LOGIN);
  const issue = chat.add({ role: 'system', actionName: 'report_issue', actionArgs: { childAgent: LOGIN } });
  chat.complete(LOGIN, 'success');
  // Appending puts the issue last, so the copy is sorted by time to bring it back to its place
  // before the child's report.
  const display = [...chat.displayMessages, issue].sort((a, b) => a.timestamp - b.timestamp);
  const [{ segments }] = toTranscriptTurns(chat.messages, display, []);
  expect(turnBlocks(segments, { turnIndex: 0, isBusy: false }).map(lineOf)).toEqual([
    'said: report_issue',
    'Login completed: ',
  ]);
});

// The cases go down the fallbacks: a label cut from 80 to 60 characters, then the path of an
// address in the prompt without the comma behind it, then the id.
test.each([
  { agent: { ...LOGIN, label: 'x'.repeat(80) }, prompt: '', label: 'x'.repeat(60) },
  { agent: { ...LOGIN, label: '' }, prompt: 'Open https://shop.test/login, then stop', label: '/login' },
  { agent: { ...LOGIN, label: '' }, prompt: 'Look around', label: 'child-1' },
])('a child is called $label', ({ agent, prompt, label }) => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.spawn(agent, { prompt });
  expect(linesOf(chat, 0, true)).toEqual([`${label} works: `]);
});

test('a new message leaves all turns but its own as they are', () => {
  const chat = sampleChat();
  const before = toTranscriptTurns(chat.messages, chat.displayMessages, []);
  chat.answer('Done.');
  // The messages are copied, so reuse cannot hang on getting the same array again. `===` below
  // asks for the very same turn objects, and only the last turn, which got the answer, may be new.
  const after = toTranscriptTurns([...chat.messages], chat.displayMessages, before);
  expect(after.map((turn, index) => turn === before[index])).toEqual([true, true, false]);
});
