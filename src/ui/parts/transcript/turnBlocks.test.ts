/*
 * Records short chats and checks what the transcript would show of them. A ChatRecorder collects
 * the messages, readTurns splits them into turns, and turnBlocks makes blocks from a turn's
 * messages and the present activity; lineOf then writes a block as one string, so that a whole
 * chat can be compared at a glance. Some tests hand the messages straight to turnBlocks, without
 * the split. The order of the recording calls matters, since it sets the ids, the timestamps and
 * the place of the blocks.
 */
import { type ChatActivity, IDLE } from '@zorvanta/platform';
import { expect, test } from 'vitest';
import { picturesOf, readTurns } from './chatTurns.ts';
import { ChatRecorder, child, sampleChat } from './recordedChat.fixture.ts';
import { mayBeUnderWay, type TurnBlock, turnBlocks } from './turnBlocks.ts';

const LOGIN = child(1, 'Login');
const SEARCH = child(2, 'Search');
/**
 * Names no current action, so an agent at work shows only the steps already recorded.
 */
const RUNNING: ChatActivity = { isRunning: true, actions: {} };
const click = { actionName: 'click_at', intent: 'now', status: 'started', stepIndex: 9 } as const;

/** One line for each thing that each turn shows; `activity` is that of the last. */
function linesOf({ messages }: ChatRecorder, activity = IDLE): string[][] {
  const turns = readTurns(messages);
  // All turns get the same activity; only the flag for the last one tells them apart. Agents of an
  // earlier turn can therefore still be shown as running.
  return turns.map(turn => turnBlocks(turn.messages, activity, turn === turns.at(-1)).map(lineOf));
}

function lineOf(block: TurnBlock): string {
  if (block.kind !== 'steps' && block.kind !== 'agent') {
    // An ending has no text, so its kind stands in: "ending: user_stopped".
    return `${block.kind}: ${block.message.text ?? block.message.actionArgs?.endKind}`;
  }
  // Without steps this is empty, and the line ends in a colon and a space, as in "Login flawed: ".
  const steps = block.steps.map(({ text }) => text).join(', ');
  if (block.kind === 'agent') return `${block.label} ${block.status}: ${steps}`;
  return `${block.isFolded ? 'folded' : 'open'}: ${steps}`;
}

test('steps form a group that folds when the agent goes on, and not when it is stopped', () => {
  const chat = new ChatRecorder();
  chat.user('Go');
  chat.step('navigate', 'a');
  chat.step('click_at', 'b');
  chat.add({ role: 'system', actionName: 'click_at' }); // without a screenshot it is no step
  chat.answer('half way');
  chat.step('click_at', 'c');
  chat.end('user_stopped');
  const shown = ['request: Go', 'folded: a, b', 'answer: half way', 'open: c', 'ending: user_stopped'];
  expect(linesOf(chat)).toEqual([shown]);
  chat.user('Go on');
  // The stop left "c" open as long as nothing followed. The next request folds it, and only that
  // line of the first turn changes; "with" returns a copy, so the expected list stays as it was.
  expect(linesOf(chat, RUNNING)).toEqual([shown.with(3, 'folded: c'), ['request: Go on']]);
});

test('a step whose picture shows a failure has not been completed', () => {
  const chat = new ChatRecorder();
  const actionArgs = { intent: 'Buy', status: 'error', error: 'A banner covers the button.' };
  // The screenshot makes this a step although the action failed, so the status has to come from
  // actionArgs and not from the presence of a picture.
  chat.add({ role: 'system', actionName: 'click_at', hasScreenshot: true, actionArgs });
  expect(turnBlocks(chat.messages)).toMatchObject([
    { steps: [{ text: 'Buy', status: 'error', error: 'A banner covers the button.' }] },
  ]);
});

test('instructions of a child agent open no turn, and a chat that the agent begins is one', () => {
  const chat = new ChatRecorder();
  chat.add({ role: 'system', actionName: 'update_notes' });
  chat.step('navigate', 'a');
  chat.answer('Hello');
  // Has the role of a user, but names a child: it must neither begin a turn nor show as a request.
  // The first turn therefore has no request at all.
  chat.add({ role: 'user', text: 'Test the login', childAgent: LOGIN });
  chat.user('one');
  expect(linesOf(chat)).toEqual([['folded: a', 'answer: Hello'], ['request: one']]);
  expect(picturesOf(readTurns(chat.messages)[0]!)).toHaveLength(1);
});

test.each([
  { status: 'success', shown: 'completed' },
  { status: 'timed_out', shown: 'failed' },
  { status: 'blocked', shown: 'blocked' },
  { status: 'interrupted', shown: 'interrupted' },
  // As the run of a saved plan says it.
  { status: 'passed', shown: 'completed' },
  { status: 'cancelled', shown: 'interrupted' },
  { status: 'running', shown: 'interrupted' },
])('a child that ended as "$status" is one $shown block, where it was started', ({ status, shown }) => {
  const chat = new ChatRecorder();
  chat.spawn(LOGIN);
  chat.step('click_at', 'a', LOGIN);
  // Falls between two steps of the child. Both of those still gather in the child's block, which
  // stands where it was spawned and so before this step.
  chat.step('click_at', 'lead');
  chat.step('click_at', 'b', LOGIN);
  chat.complete(LOGIN, status);
  expect(turnBlocks(chat.messages, IDLE).map(lineOf)).toEqual([`Login ${shown}: a, b`, 'open: lead']);
});

test('an agent that has filed an issue gets no tick', () => {
  const chat = new ChatRecorder();
  chat.spawn(LOGIN);
  // The report itself says "completed"; the count of issues alone makes the block "flawed".
  const actionArgs = { childAgent: LOGIN, status: 'completed', issues_found: 1 };
  chat.add({ role: 'system', actionName: 'child_completed', actionArgs });
  expect(turnBlocks(chat.messages, IDLE).map(lineOf)).toEqual(['Login flawed: ']);
});

test('each agent at work shows what it does now, and after its turn it neither works nor has failed', () => {
  const chat = new ChatRecorder();
  chat.user('one');
  chat.spawn(SEARCH);
  chat.spawn(LOGIN);
  chat.step('click_at', 'a', LOGIN);
  // Current actions are kept by agent id. "now" joins the recorded "a" of one agent, while the
  // other, without recorded steps, shows just "find".
  const activity = {
    isRunning: true,
    actions: { [LOGIN.id]: click, [SEARCH.id]: { ...click, intent: 'find' } },
  };
  expect(linesOf(chat, activity)).toEqual([
    ['request: one', 'Search running: find', 'Login running: a, now'],
  ]);
  // Nothing runs any more and no report has come, so both count as interrupted. "now" and "find"
  // are gone, because they were never recorded as messages.
  const stopped = ['request: one', 'Search interrupted: ', 'Login interrupted: a'];
  expect(linesOf(chat)).toEqual([stopped]);
  chat.user('two');
  // After a restart the numbers of the agents begin anew.
  chat.spawn(SEARCH);
  // Both turns now hold an agent with the same id. The activity began with the second one, so the
  // first, spawned earlier, must stay interrupted.
  const since = chat.messages.at(-1)!.timestamp;
  expect(linesOf(chat, { ...RUNNING, since })).toEqual([stopped, ['request: two', 'Search running: ']]);
});

test('an agent goes on working while a question is answered beside it', () => {
  const chat = new ChatRecorder();
  const since = chat.user('one').timestamp;
  chat.spawn(LOGIN);
  chat.user('How far are you?');
  // Here the activity began with the first request, before the agent was spawned, so the agent
  // counts as running although its turn is no longer the last.
  const activity = { isRunning: true, since, actions: { [LOGIN.id]: click } };
  expect(mayBeUnderWay(readTurns(chat.messages)[0]!.messages, activity)).toBe(true);
  expect(linesOf(chat, activity)).toEqual([
    ['request: one', 'Login running: now'],
    ['request: How far are you?'],
  ]);
});

test('the last words of a child belong to the turn that started it', () => {
  const chat = new ChatRecorder();
  chat.user('one');
  chat.spawn(LOGIN);
  chat.user('two');
  chat.step('click_at', 'a', LOGIN);
  chat.complete(LOGIN, 'failed');
  // The step and the report were recorded after "two", yet both go back to the block in the first
  // turn, and the second shows only its request.
  expect(linesOf(chat, RUNNING)).toEqual([['request: one', 'Login failed: a'], ['request: two']]);
});

test('children without an id are matched in the order they were started', () => {
  const chat = new ChatRecorder();
  chat.spawn(undefined);
  chat.spawn(undefined);
  // Names no child, so only the order can tell whose report it is: "failed" goes to the first
  // agent and "success" to the second. With neither label, prompt nor id, both are called "Agent".
  chat.complete(undefined, 'failed');
  chat.complete(undefined, 'success');
  expect(turnBlocks(chat.messages).map(lineOf)).toEqual(['Agent failed: ', 'Agent completed: ']);
});

test.each([
  { agent: { ...LOGIN, label: 'x'.repeat(80) }, prompt: '', label: 'x'.repeat(60) },
  { agent: { ...LOGIN, label: '' }, prompt: 'Open https://shop.test/login, then stop', label: '/login' },
  { agent: { ...LOGIN, label: '' }, prompt: 'Look around', label: 'child-1' },
])('a child is called $label', ({ agent, prompt, label }) => {
  const chat = new ChatRecorder();
  // The label wins, cut from 80 characters to 60. An empty one gives way to the path of the
  // address in the prompt, where the comma ends the match, and without an address to the id.
  chat.spawn(agent, { prompt });
  expect(turnBlocks(chat.messages, RUNNING).map(lineOf)).toEqual([`${label} running: `]);
});

test.each([
  { shown: 'card', fields: { role: 'system', actionName: 'report_issue', text: 'Broken' } },
  { shown: undefined, fields: { role: 'system', actionName: 'update_notes', text: 'Broken' } },
  { shown: undefined, fields: { role: 'model', actionName: 'propose_memory', text: 'I learned' } },
  { shown: undefined, fields: { role: 'model', text: ' <ctrl46> ' } },
  { shown: undefined, fields: { role: 'model', text: 'Found it', sessionId: 's1:child-1' } },
  // On the page of a saved plan that the agent of a chat has run.
  { shown: 'answer', fields: { role: 'model', text: 'Found it', sessionId: 's1:child-1', runId: 'r1' } },
  {
    shown: 'steps',
    fields: {
      role: 'system',
      actionName: 'click_at',
      hasScreenshot: true,
      sessionId: 's1:child-1',
      runId: 'r1',
    },
  },
] as const)('$fields stands in the chat as $shown', ({ shown, fields }) => {
  const chat = new ChatRecorder();
  chat.add(fields);
  // Compares the whole list, so a message that should not show must yield no block at all. A
  // child's session hides its answer, unless a runId comes with it.
  expect(turnBlocks(chat.messages).map(({ kind }) => kind)).toEqual(shown ? [shown] : []);
});

test('a new message leaves all turns but its own as they are', () => {
  const chat = sampleChat();
  const before = readTurns(chat.messages);
  chat.answer('Done.');
  // The recorder has added to the array that "before" was read from, so a copy is passed. Handing
  // in the earlier turns is what lets unchanged ones come back as the same objects.
  const after = readTurns([...chat.messages], before);
  expect(after.map((turn, index) => turn === before[index])).toEqual([true, true, false]);
});
