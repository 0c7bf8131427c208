/*
 * Checks what `save_test_plan` stores, refuses or proposes when a model writes a plan anew or
 * changes one. Most tests put a plan into the in-memory store, add what the user has said or
 * attached, call the tool through `answerTo` and then read the store back. The shared `saved` plan
 * and its `steps` carry a file, a text to enter and a strict check, which are the things a
 * careless rewrite would lose. Where the tool asks a model a side question, the `question` option
 * supplies the reply. Tests about drafts and cards go through `turnWith`, `present` and `end`
 * instead, and pass the same chat on to play a later turn.
 */
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { filesOf } from '../../plans/planFileAssets.ts';
import { newAttachment } from '../../runtime/attachments.fixture.ts';
import { type CoordinatorOptions, callTool, lacking, newCoordinator } from '../coordinator.fixture.ts';
import { allFine, explorer, findingsIn, turnWith } from '../findings/card.fixture.ts';

const invoice = { storedPath: 'files/1', originalName: 'invoice.pdf', r2Url: 'https://files.test/1' };
/**
 * `grounding` holds what runs have seen for this check. It has to survive a rewrite that keeps the
 * check, and to go when the expected value changes.
 */
const total = {
  check: 'The total is 45',
  strict: true,
  expectedValue: '45',
  grounding: {
    value: '45',
    evidence: 'Total 45',
    envKey: 'shop.test',
    status: 'confirmed',
    observedAt: '',
    runId: 'r',
    greens: 3,
  },
} as const;
/**
 * Each step has one thing that its text alone does not carry: a stored file, the exact input, or a
 * criterion with its grounding.
 */
const steps: PlanStep[] = [
  { text: 'Upload the invoice', type: 'action', fileAssets: [invoice] },
  { text: 'Enter the note "Please ring twice"', type: 'action', verbatimInput: 'Please ring twice' },
  { text: 'Look at the total', type: 'verify', criteria: [total] },
];
/**
 * Labels, sort indices and the other chat's id are not part of what the model sends, so comparing
 * with `...saved` shows whether a save has kept them.
 */
const saved: TestPlanRecord = {
  id: 'tp_1',
  projectId: 'p1',
  title: 'Invoice',
  steps,
  labels: ['lbl_a'],
  sortIndices: { _global: 4 },
  chatSessionId: 'other chat',
  createdAt: 7,
  updatedAt: 7,
};

/**
 * Begins a turn with `tp_1` already stored. The plan has not been read by the model yet; tests
 * that depend on reading call `load_test_plan` themselves.
 */
async function begun(question?: CoordinatorOptions['question']) {
  const chat = newCoordinator({ question });
  chat.store.plans.set('tp_1', saved);
  await chat.beginTurn();
  return chat;
}

// A file with a new name has to be named in `files`. One with the old name replaces its
// predecessor without that: `april.csv` moves from the path `old` to `new`.
test.each<[string, string, string, object?]>([
  ['another name', 'may.csv', 'Importiere may.csv', { files: ['may.csv'] }],
  ['the same name', 'april.csv', 'Importiere april.csv'],
])('a file of %s takes the place of the old one', async (_, originalName, text, told) => {
  const chat = newCoordinator();
  const step = (name: string, storedPath: string): PlanStep => ({
    ...{ text: `Importiere ${name}`, type: 'action' },
    fileAssets: [{ storedPath, originalName: name }],
  });
  const verify = steps[2]!;
  chat.store.plans.set('tp_1', { ...saved, steps: [step('april.csv', 'old'), verify] });
  await chat.beginTurn();
  const file = newAttachment(originalName, 'a,b', { localPath: 'new' });
  // A file in both lists was attached in this very turn. One that is in the chat's list alone came
  // earlier, as in the test with `requirements.pdf`.
  chat.runtime.chat.attachments = [file];
  chat.runtime.turn.attachments = [file];
  const { status } = await chat.answerTo('save_test_plan', {
    ...{ id: 'tp_1', title: 'Import' },
    steps: [{ text, type: 'action', ...told }, verify],
  });
  expect(status).toBe('saved');
  expect(chat.store.plans.get('tp_1')?.steps[0]).toEqual(step(originalName, 'new'));
});

// The upload step has no file before and must have none afterwards, although an attachment has
// arrived in the same turn. The screenshot only explains why "Send" becomes "Submit".
test('a screenshot of what a plan should say is no file for its uploads', async () => {
  const chat = newCoordinator();
  const upload: PlanStep = { text: 'Upload a PDF into CV', type: 'action' };
  const look = steps[2]!;
  chat.store.plans.set('tp_1', { ...saved, steps: [upload, { text: 'Click "Send"', type: 'action' }, look] });
  await chat.beginTurn();
  const screenshot = newAttachment('Screenshot.png', 'Submit', { localPath: 'new' });
  chat.runtime.chat.attachments = [screenshot];
  chat.runtime.turn.attachments = [screenshot];
  const { status } = await chat.answerTo('save_test_plan', {
    ...{ id: 'tp_1', title: 'Application' },
    steps: [upload, { text: 'Click "Submit"', type: 'action', files: [] }, look],
  });
  expect(status).toBe('saved');
  expect(chat.store.plans.get('tp_1')?.steps[0]).toEqual(upload);
});

// Leaving `files` out is refused, since a step that speaks of uploading may or may not mean the
// list. An empty array is a clear no and saves the plan without a file.
test.each<[told: object, files?: string[]]>([
  [{}],
  [{ files: [] }, []],
  [{ files: ['cases.xlsx'] }, ['cases.xlsx']],
])('a list of test cases is uploaded only if the model says so: %j', async (told, files) => {
  const chat = newCoordinator();
  await chat.beginTurn();
  const list = newAttachment('cases.xlsx', 'Upload a picture', { localPath: 'cases' });
  chat.runtime.chat.attachments = [list];
  chat.runtime.turn.attachments = [list];
  const wanted = [{ text: 'Open the profile' }, { text: 'Upload a picture', ...told }];
  const { error } = await chat.answerTo('save_test_plan', { title: 'Profile', steps: wanted });
  // A refused call leaves the store empty, so `plan` is undefined and equals the missing `files`
  // of the first row.
  const [plan] = chat.store.plans.values();
  expect(plan && filesOf(plan.steps).map(({ originalName }) => originalName)).toEqual(files);
  if (!files) expect(error).toContain('"Upload a picture": there is "cases.xlsx"');
});

test('a changed plan keeps whatever the model did not mean to change', async () => {
  const { store, answerTo } = await begun();
  const save = (told: object) =>
    answerTo('save_test_plan', {
      id: 'tp_1',
      title: 'Paid invoice',
      steps: [
        { text: 'Upload the invoice of May', type: 'action', ...told },
        { text: 'Enter the note "Please ring twice"', type: 'action', verbatimInput: 'Please ring twice' },
        { text: 'Pay', type: 'action' },
        { text: 'Look at the total', type: 'verify', criteria: [{ check: 'The total is 45' }] },
      ],
    });
  // Nobody but the model knows whether this is another step.
  expect((await save({})).error).toContain('"invoice.pdf"');
  // Naming a file that does not exist is refused too, and the error repeats the name.
  expect((await save({ files: ['invoice of May.pdf'] })).error).toContain('"invoice of May.pdf"');
  expect((await save({ files: ['invoice.pdf'] })).status).toBe('saved');
  // The last step was sent with nothing but its check's words, yet it has to come back with
  // strictness, expected value and grounding. The file is kept although its step has a new text.
  expect(store.plans.get('tp_1')).toEqual({
    ...saved,
    title: 'Paid invoice',
    steps: [
      { ...steps[0], text: 'Upload the invoice of May' },
      steps[1],
      { text: 'Pay', type: 'action' },
      steps[2],
    ],
    updatedAt: expect.any(Number),
  });
});

test('a check is still one when the model only repeats its words, or hangs it onto a click', async () => {
  const { store, answerTo } = await begun();
  const sent = { check: '"Paid" is shown', strict: true };
  // The three old steps are sent as bare texts, without type, input or criteria. Matching by text
  // has to restore all of that.
  const wanted = [...steps.map(({ text }) => ({ text })), { text: 'Pay', type: 'action', criteria: [sent] }];
  expect((await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted })).status).toBe(
    'saved',
  );
  // An action does not keep criteria of its own. The check sent with "Pay" becomes a verify step
  // right behind it, with the check's words as its text.
  expect(store.plans.get('tp_1')?.steps).toEqual([
    ...steps,
    { text: 'Pay', type: 'action' },
    { text: sent.check, type: 'verify', criteria: [sent] },
  ]);
});

test('a second plan that is made after a saved one has its file', async () => {
  const { store, answerTo } = await begun();
  await answerTo('load_test_plan', { id: 'tp_1' });
  // No id is given, so this makes a second plan. The first step has the same words as one in the
  // plan just read and takes over its file; the other one matches nothing and gets none.
  const wanted = [{ text: 'Upload the invoice' }, { text: 'Enter 5 into Quantity' }];
  const { planId } = await answerTo('save_test_plan', { title: 'Five of them', steps: wanted });
  expect(store.plans.get(planId as string)?.steps.map(({ fileAssets }) => fileAssets)).toEqual([
    [invoice],
    undefined,
  ]);
});

test('a copy has the old files, whatever else the user has attached for earlier tests', async () => {
  const { store, runtime, answerTo } = await begun();
  // Only the chat's list has this file, not the turn's. It must neither replace the invoice nor
  // make the tool ask which file is meant.
  runtime.chat.attachments = [newAttachment('requirements.pdf', 'All of it', { localPath: 'requirements' })];
  await answerTo('load_test_plan', { id: 'tp_1' });
  const wanted = [{ text: 'Upload the invoice' }, { text: 'Pay twice' }];
  const { planId } = await answerTo('save_test_plan', { title: 'Paid twice', steps: wanted });
  expect(store.plans.get(planId as string)?.steps[0]?.fileAssets).toEqual([invoice]);
});

// The German texts match no step of the English draft, so the files cannot be assigned by words.
// The first call has to fail and name both files, and the second one says which belongs where.
test('a plan in other words than its draft waits until the model says which step uploads what', async () => {
  const files = ['cv.pdf', 'me.png'].map(name => newAttachment(name, name, { localPath: name }));
  const upload = (text: string, name: string): PlanStep => ({
    ...{ text, type: 'action' },
    fileAssets: [{ storedPath: name, originalName: name }],
  });
  const draft = [upload('Upload the CV', 'cv.pdf'), upload('Upload the photo', 'me.png')];
  const { chat } = await turnWith([explorer('Apply', { draftTestCase: { title: 'Apply', steps: draft } })]);
  chat.runtime.chat.attachments = files;
  // The arguments are matched to the two steps by position. `save()` without any spreads
  // undefined, which adds nothing, so the steps go out as bare texts.
  const save = (...told: object[]) =>
    chat.answerTo('save_test_plan', {
      title: 'Bewerbung',
      steps: ['Lade den Lebenslauf hoch', 'Lade das Foto hoch'].map((text, place) => ({
        text,
        ...told[place],
      })),
    });
  expect((await save()).error).toContain('"cv.pdf", "me.png"');
  const { planId } = await save({ files: ['cv.pdf'] }, { files: ['me.png'] });
  expect(chat.store.plans.get(planId as string)?.steps.map(({ fileAssets }) => fileAssets)).toEqual(
    draft.map(({ fileAssets }) => fileAssets),
  );
});

test('a model that changes what a step enters does so in one place', async () => {
  const { store, answerTo } = await begun();
  const read = await answerTo('load_test_plan', { id: 'tp_1' });
  // `replace` with a string changes the first hit only. If the loaded plan told the input a second
  // time, the old wording would survive there and contradict the new text.
  const wanted = JSON.parse(JSON.stringify(read.steps).replace('ring twice', 'knock'));
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted });
  // The changed step has no `verbatimInput` any more: "Please knock" stands in its text, and no
  // user message in this chat contains it.
  expect(store.plans.get('tp_1')?.steps).toEqual([
    steps[0],
    { text: 'Enter the note "Please knock"', type: 'action' },
    steps[2],
  ]);
});

test('so does one that changes a check that is all of its step', async () => {
  const { store, answerTo } = await begun();
  const sees = (check: string): PlanStep => ({ text: check, type: 'verify', criteria: [{ check }] });
  store.plans.set('tp_1', { ...saved, steps: [sees('"Paid" is shown')] });
  const read = JSON.stringify((await answerTo('load_test_plan', { id: 'tp_1' })).steps);
  // Text and check are equal in this step, so the model may be shown the words once only. After
  // the change, both have to read "Thanks".
  expect(read.match(/Paid/g)).toHaveLength(1);
  const wanted = JSON.parse(read.replace('Paid', 'Thanks'));
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted });
  expect(store.plans.get('tp_1')?.steps).toContainEqual(sees('"Thanks" is shown'));
});

test('another check does not keep what runs have learned for the one before', async () => {
  // Replies only to a question that mentions the old check, and says that the user's words speak
  // of check 1. Other questions stay unanswered.
  const { store, answerTo } = await begun((prompt, tool) =>
    tool && prompt.includes('The total is 45')
      ? callTool(tool, { meant: [{ number: 1, words: 'It costs 50 now' }] })
      : undefined,
  );
  // The quoted words have to be found in a message of the user, so the same sentence is put into
  // the chat before the save.
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text: 'It costs 50 now' });
  const { steps: read } = await answerTo('load_test_plan', { id: 'tp_1' });
  // Changes 45 to 50 wherever it was told, so that check and expected value still fit each other.
  const wanted = JSON.parse(JSON.stringify(read).replaceAll('45', '50'));
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted });
  // There is no `grounding` here: it was observed for 45 and proves nothing about 50. The step's
  // own text stays as it was.
  const criteria = [{ check: 'The total is 50', strict: true, expectedValue: '50' }];
  expect(store.plans.get('tp_1')?.steps.at(-1)).toEqual({ ...steps.at(-1), criteria });
});

test('a check that somebody has typed as the text of a step stays when a model adds another', async () => {
  const { store, answerTo } = await begun();
  // This step has no criteria; its check is in the text alone. When another one is added, the
  // words behind "Verify" have to become a criterion, or the step would check only the total.
  store.plans.set('tp_1', { ...saved, steps: [{ text: 'Verify a lamp is listed', type: 'verify' }] });
  const [read] = (await answerTo('load_test_plan', { id: 'tp_1' })).steps as PlanStep[];
  const wanted = { ...read, criteria: [...(read?.criteria ?? []), total] };
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: [wanted] });
  const checks = store.plans.get('tp_1')?.steps[0]?.criteria?.map(({ check }) => check);
  expect(checks).toEqual(['a lamp is listed', total.check]);
});

test('so it does when a model calls it something to be done', async () => {
  const { store, answerTo } = await begun();
  const check: PlanStep = { text: 'The cart is empty', type: 'verify', criteria: [] };
  store.plans.set('tp_1', { ...saved, steps: [check] });
  // `act` is a constant from further down. That works inside a test body, which runs once the
  // whole module is loaded, but would throw in a `test.each` table up here.
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Cart', steps: [act('Open it'), act(check.text)] });
  expect(store.plans.get('tp_1')?.steps).toContainEqual(check);
});

// `atOnce` puts the other edit into the moment of writing; otherwise it falls between the model's
// reading and its saving. Title, steps and entered text collide with what the model sends, while
// labels do not and let the save through.
test.each<[who: string, atOnce: boolean, change: Partial<TestPlanRecord>, status: string]>([
  ['the user rewords it at the same moment', true, { title: 'Invoice of May' }, 'error'],
  ['the user has reworded it since the model read it', false, { steps: steps.slice(1) }, 'error'],
  [
    'the user has rewritten the text that a step enters since then',
    false,
    { steps: [steps[0]!, { ...steps[1]!, verbatimInput: 'Please\nknock' }, steps[2]!] },
    'error',
  ],
  ['the user labels it at the same moment', true, { labels: ['lbl_b'] }, 'saved'],
])('a plan keeps what others write: %s', async (_who, atOnce, change, status) => {
  let isDue = false;
  // Clears the flag first, so the edit happens once even if the tool tries its write again. It
  // uses `chat` before its declaration, which is fine because nothing calls it until then.
  const edit = () => {
    isDue = false;
    chat.store.plans.set('tp_1', { ...saved, ...change });
  };
  const chat = newCoordinator({ atMoment: name => name === 'plans.change' && isDue && edit() });
  chat.store.plans.set('tp_1', saved);
  await chat.beginTurn();
  await chat.answerTo('load_test_plan', { id: 'tp_1' });
  if (atOnce) isDue = true;
  else edit();
  const paid = { id: 'tp_1', title: 'Invoice', steps: [...steps, { text: 'Pay', type: 'action' }] };
  expect((await chat.answerTo('save_test_plan', paid)).status).toBe(status);
  // Holds for both outcomes: whether the save is refused or goes through, the other person's
  // change is still in the store.
  expect(chat.store.plans.get('tp_1')).toMatchObject(change);

  // Reading the plan again brings the model up to date, and the same steps are then accepted.
  await chat.answerTo('load_test_plan', { id: 'tp_1' });
  const renamed = { ...paid, title: 'Paid invoice' };
  expect((await chat.answerTo('save_test_plan', renamed)).status).toBe('saved');
});

const pay: PlanStep = { text: 'Pay', type: 'action' };
// Every `told` is a piece of the error that points the model to its next move, such as the tool
// that lists plans or the number of the step at fault.
test.each([
  { fault: 'no steps', args: { id: 'tp_1', title: 'Invoice' }, told: 'steps' },
  {
    fault: 'an empty list of steps',
    args: { id: 'tp_1', title: 'Invoice', steps: [] },
    told: 'needs its steps',
  },
  { fault: 'an unknown plan', args: { id: 'tp_9', title: 'Invoice', steps: [pay] }, told: 'list_test_plans' },
  {
    fault: 'a check that nothing can fail',
    args: { title: 'Cart', steps: [pay, { text: 'Look', type: 'verify' }] },
    told: 'Step 2',
  },
  {
    fault: 'one that is not even called a check',
    args: { title: 'Cart', steps: [pay, { text: 'Verify the total' }] },
    told: 'Step 2',
  },
])('saves nothing for $fault', async ({ args, told }) => {
  const { store, answerTo } = await begun();
  expect(await answerTo('save_test_plan', args)).toEqual({
    status: 'error',
    error: expect.stringContaining(told),
  });
  // Neither a new plan nor a changed `tp_1` may be left behind by a refused call.
  expect([...store.plans.values()]).toEqual([saved]);
});

test('a new plan has the texts and checks of the user, and no password', async () => {
  // Plays the side question about what the plan lacks and names the user's acceptance criterion,
  // which the steps below leave out on purpose.
  const { store, runtime, answerTo } = await begun(prompt =>
    lacking(prompt, () => ['The courier sees "Leave it at the door"']),
  );
  // Registers the typed password under the name "Admin". The saved step has to show that
  // credential's name where the password stood.
  runtime.chat.typedSecrets.set('hunter-22', 'Admin');
  store.messages.push({
    id: 'm',
    sessionId: 'chat',
    role: 'user',
    timestamp: 1,
    text: 'Sign in with hunter-22 and write "Leave it at the door".\nAcceptance criteria:\n- The courier sees "Leave it at the door"',
  });
  await answerTo('save_test_plan', {
    title: 'Courier note',
    steps: [
      { text: 'Sign in with hunter-22' },
      {
        text: 'Enter the given note',
        verbatimInput: 'Leave it at the door',
        verbatimInputSource: { sourceActionId: 'a', inputRole: 'user_supplied_payload' },
      },
      { text: 'Enter a name', verbatimInput: 'Made up by the model' },
    ],
  });
  const plan = [...store.plans.values()].find(({ title }) => title === 'Courier note');
  // "Leave it at the door" is in the user's message and stays a verbatim input. "Made up by the
  // model" is not, so it is moved into the step's text in brackets. The forgotten criterion
  // follows as a strict verify step.
  expect(plan).toMatchObject({
    sourceSessionId: 'chat',
    steps: [
      { text: 'Sign in with [project credential "Admin"]', type: 'action' },
      { verbatimInput: 'Leave it at the door' },
      { text: 'Enter a name ("Made up by the model")' },
      { type: 'verify', criteria: [{ check: 'The courier sees "Leave it at the door"', strict: true }] },
    ],
  });
  // `toMatchObject` overlooks extra properties, so the missing input needs an assertion of its
  // own.
  expect(plan?.steps[2]).not.toHaveProperty('verbatimInput');
});

// A place counts the steps that come before the check. With 1 it stands between the lamp and the
// emptying of the cart, where the badge can still show 1; with null it goes behind both steps, at
// index 2.
test.each([
  ['where it is met', [1], 1],
  ['at the end if nobody says where', [null], 2],
])('a check that the model forgets stands %s', async (_, places, place) => {
  const badge = 'the badge shows 1';
  const { store, answerTo } = await begun(prompt =>
    prompt.includes('that the plan lacks')
      ? callTool('return_answer', { missing: [badge], places })
      : undefined,
  );
  const text = `Save a plan: take a lamp, ${badge}, empty the cart`;
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  const wanted = [{ text: 'Take a lamp' }, { text: 'Empty the cart' }];
  const { planId } = await answerTo('save_test_plan', { title: 'Cart', steps: wanted });
  const texts = store.plans.get(planId as string)?.steps.map(step => step.text);
  expect(texts).toEqual(['Take a lamp', 'Empty the cart'].toSpliced(place, 0, badge));
});

const strict: PlanStep = {
  text: 'Look at the total',
  type: 'verify',
  criteria: [{ check: 'The total is €78.00', strict: true, expectedValue: '78.00' }],
};
/**
 * Keeps the step and its text but swaps its only criterion, so that just the strength of the check
 * differs from what is stored.
 */
const weaker = (criterion: object) => [pay, { ...strict, criteria: [criterion] }];
// In the first five rows the strict check has to stay and a card has to ask. Only the last row
// quotes words that the user's message contains, and only there may the check go without a card.
test.each<[string, object[], string?]>([
  ['says less', weaker({ check: 'A total is shown' })],
  ['only warns', weaker({ check: 'The total is €78.00', strict: false })],
  ['accepts any value', weaker({ check: 'The total is €78.00', expectedValue: '' })],
  ['is gone with its step', [pay]],
  ['is gone, with words that the user never wrote', [pay], 'remove the total'],
  ['is gone, as the user asked', [pay], 'no longer look at the total'],
])('a page asks for a plan whose check %s', async (_, wanted, words) => {
  const chat = newCoordinator({
    question: (_prompt, tool) =>
      words && tool ? callTool(tool, { meant: [{ number: 1, words }] }) : undefined,
  });
  const text = 'Add a payment, and no longer look at the total.';
  chat.store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  chat.store.plans.set('tp_1', { ...saved, steps: [strict] });
  await chat.beginTurn();
  await chat.answerTo('save_test_plan', { id: 'tp_1', title: 'Total', steps: wanted });

  // A quote counts only if it stands in the message. "remove the total" does not, though the model
  // claims it, so it is treated like no permission at all.
  const isAsked = words !== undefined && text.includes(words);
  const plan = chat.store.plans.get('tp_1')!;
  expect(plan.steps).toContainEqual(pay);
  // Looks for the strict check by its value in any step, since the step may have moved when "Pay"
  // was added.
  expect(
    plan.steps.some(({ criteria }) =>
      criteria?.some(({ strict, expectedValue }) => strict && expectedValue === '78.00'),
    ),
  ).toBe(!isAsked);
  const card = chat.store.messages.find(({ actionName }) => actionName === 'propose_update');
  // `stepIndex` counts from 1 in the plan as it was saved. With a weaker check behind "Pay" the
  // card offers to update step 2; when the step was left out, the kept check stands first and the
  // card offers to remove step 1.
  expect(card?.actionArgs?.updates).toEqual(
    isAsked
      ? undefined
      : [
          expect.objectContaining(
            wanted.length > 1 ? { stepIndex: 2, action: 'update' } : { stepIndex: 1, action: 'remove' },
          ),
        ],
  );
});

const look = (text: string, check: string): PlanStep => ({
  ...{ text, type: 'verify' },
  criteria: [{ check, strict: true }],
});
const act = (text: string): PlanStep => ({ text, type: 'action' });
// `place` is the index at which the old check has to be put back into the wanted steps. When "Buy"
// is split into "Pay" and "Confirm", the check moves from 2 to 3; when "Buy" is moved to the
// front, it follows there at 1.
test.each<[change: string, wanted: PlanStep[], place: number]>([
  ['has new words', [act('Open the cart'), act('Purchase'), look('Look', 'Thanks'), act('Log out')], 2],
  ['has them like all', [act('Warenkorb'), act('Kaufen'), look('Sieh', 'Danke'), act('Abmelden')], 2],
  [
    'is told in more steps',
    [act('Cart'), act('Pay'), act('Confirm'), look('Look', 'Thanks'), act('Quit')],
    3,
  ],
  ['was moved', [act('Buy'), act('Open the cart'), act('Log out')], 1],
])('a check that has to stay comes behind what leads to it, also where that %s', async (_, wanted, place) => {
  const { store, answerTo } = await begun();
  const thanks = look('Look at the message', '"Thanks" is shown');
  // Shadows the shared `steps`. The check on "Thanks" stands behind "Buy", and that is the order
  // that the rows take apart.
  const steps = [act('Open the cart'), act('Buy'), thanks, act('Log out')];
  store.plans.set('tp_1', { ...saved, steps });
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted });
  expect(store.plans.get('tp_1')?.steps).toEqual(wanted.toSpliced(place, 0, thanks));
});

test('a check in other quotation marks is the same one', async () => {
  const { store, answerTo } = await begun();
  store.plans.set('tp_1', { ...saved, steps: [look('„Danke“ prüfen', '„Danke“ wird angezeigt')] });
  const wanted = [look('"Danke" prüfen', '"Danke" wird angezeigt'), act('Abmelden')];
  const { proposed } = await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted });
  // Quotation marks alone make no weaker check, so no card may come up, and the new spelling is
  // simply stored.
  expect(proposed).toBeUndefined();
  expect(store.plans.get('tp_1')?.steps).toEqual(wanted);
});

test('the card about a check means the step that has it, and none that reads the same', async () => {
  const { store, answerTo } = await begun();
  // Both steps have the same text and differ only in their check. Finding the step by its text
  // would hit the first, while the card has to mean step 3.
  const [listed, thanks] = [look('Look at the page', 'A lamp is listed'), look('Look at the page', 'Thanks')];
  store.plans.set('tp_1', { ...saved, steps: [listed, act('Buy'), thanks] });
  const wanted = [listed, act('Buy'), look('Look at the page', 'A message is shown')];
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: wanted });
  const card = store.messages.find(({ actionName }) => actionName === 'propose_update');
  expect(card?.actionArgs?.updates).toMatchObject([{ stepIndex: 3, action: 'update' }]);
});

test('a check that the user has replaced is gone, whatever else the model rewords', async () => {
  const text = 'Take 5 lamps';
  const { store, answerTo } = await begun((prompt, tool) => {
    // Takes the number that the prompt gives to the check on 45, so the reply does not depend on
    // the order of the list. Without a match `number` is undefined and the question stays
    // unanswered.
    const [, number] = /^(\d+)\. The total is 45/m.exec(prompt) ?? [];
    return tool && number ? callTool(tool, { meant: [{ number: Number(number), words: text }] }) : undefined;
  });
  const verify = (...checks: string[]) => ({
    ...{ text: 'Look at the cart', type: 'verify' as const },
    criteria: checks.map(check => ({ check, strict: true })),
  });
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  store.plans.set('tp_1', { ...saved, steps: [verify('A lamp is in it', 'The total is 45')] });
  const wanted = [verify('Lamps are in it', 'The total is 75')];
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Lamps', steps: wanted });
  const checks = store.plans.get('tp_1')?.steps.flatMap(({ criteria = [] }) => criteria);
  // The user's sentence covers the total only. "The total is 45" is therefore gone, while "A lamp
  // is in it" was reworded without being asked for and has to stay beside its new version.
  expect(checks?.map(({ check }) => check)).toEqual([
    'Lamps are in it',
    'The total is 75',
    'A lamp is in it',
  ]);
});

test('whoever reads "without the last step" knows which check that is', async () => {
  const text = 'Save it without the last step';
  const { store, answerTo } = await begun((prompt, tool) => {
    // Matches only if the prompt adds "(step 3 of 3)" to the check. Without the position nobody
    // could tell that "the last step" means this one, and the check would stay.
    const [, number] = /^(\d+)\. The total is 45 \(step 3 of 3\)$/m.exec(prompt) ?? [];
    return tool && number ? callTool(tool, { meant: [{ number: Number(number), words: text }] }) : undefined;
  });
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps: steps.slice(0, 2) });
  expect(store.plans.get('tp_1')?.steps).toEqual(steps.slice(0, 2));
});

// The call sends two steps where the plan has three, and two of the old ones are missing. That
// needs the user's words for both, and an id: without one the error has to point to `tp_1`.
test.each([
  ['writes only the step that it was asked to change', { id: 'tp_1' }, undefined, '"Upload the invoice"'],
  ['does so as the user asked', { id: 'tp_1' }, 'just pay, no invoice and no note', undefined],
  ['names no plan to change', {}, undefined, 'tp_1'],
])('no plan is torn apart by a model that %s', async (_, which, words, error) => {
  const { store, answerTo } = await begun((_prompt, tool) =>
    words && tool ? callTool(tool, { meant: [1, 2].map(number => ({ number, words })) }) : undefined,
  );
  const text = 'The plan should just pay, no invoice and no note.';
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  const answer = await answerTo('save_test_plan', {
    ...which,
    title: 'Invoice',
    steps: [{ ...pay, files: [] }, steps[2]],
  });
  expect(answer).toMatchObject(
    error ? { status: 'error', error: expect.stringContaining(error) } : { status: 'saved' },
  );
  // The call without an id must not leave a shortened second plan beside the first.
  expect(store.plans.size).toBe(1);
});

test('nor is one that stands on a card', async () => {
  const { chat, present, end } = await turnWith([
    explorer('Invoice', { draftTestCase: { title: 'A', steps } }),
  ]);
  await present(allFine('Invoice'));
  await end();
  // Goes on with the same chat but without a new agent, so the only source for the steps is the
  // card of the turn before.
  const next = await turnWith([], chat);
  const show = (draft_steps: unknown[]) =>
    next.present({ ...allFine(), tested_areas: [{ name: 'Invoice', status: 'clean', draft_steps }] });
  expect((await show([pay])).error).toContain('"Upload the invoice"');
  // Leaving out a step is refused by the name of the step, leaving out a check by the words of the
  // check. Adding "Pay" to all of them loses nothing and passes.
  expect((await show([...steps.slice(0, 2), pay])).error).toContain('"The total is 45"');
  expect((await show([...steps, pay])).status).toBe('awaiting_curation');
  await next.end();
  // An agent has now drafted the short way itself. The single step matches that newer draft, so
  // nothing of the older card is missing.
  const again = await turnWith([explorer('Invoice', { draftTestCase: { title: 'A', steps: [pay] } })], chat);
  const tested_areas = [{ name: 'Invoice', status: 'clean', draft_steps: [pay] }];
  expect((await again.present({ ...allFine(), tested_areas })).status).toBe('awaiting_curation');
});

test('a step that is added to it is there, also from models that write null for what they leave out', async () => {
  const { chat, present, end } = await turnWith([
    explorer('Invoice', { draftTestCase: { title: 'A', steps } }),
  ]);
  await present(allFine('Invoice'));
  await end();
  const next = await turnWith([], chat);
  // These nulls stand for fields that were left out. If they were taken as bad values, the step
  // would be refused or dropped.
  const draft_steps = [...steps, { ...pay, criteria: null, files: null, authRole: null }];
  await next.present({ ...allFine(), tested_areas: [{ name: 'Invoice', status: 'clean', draft_steps }] });
  const [area] = findingsIn(chat).at(-1)!.data.tested_areas;
  expect(area?.draft_steps?.map(({ text }) => text)).toEqual([...steps, pay].map(({ text }) => text));
});

test('no plan names files and servers of the user’s machine that only a page has named', async () => {
  const { store, answerTo } = await begun();
  for (const text of ['Upload /home/ann/Documents/taxes.txt', 'Read http://localhost:9200/_search']) {
    // The path or address is in the title and the step alike, and the identical call is made
    // twice. Between the two only the user's message is new, so it alone decides.
    const args = { title: text, steps: [{ text }] };
    expect((await answerTo('save_test_plan', args)).error, text).toContain('has not named');
    store.messages.push({ id: text, sessionId: 'chat', role: 'user', timestamp: 1, text });
    expect((await answerTo('save_test_plan', args)).status, text).toBe('saved');
  }
});

// With the type "action" the model says that the step is only done, and no check is added. Without
// a type the words match the agent's draft, and its check comes along.
test('what was a check in another plan is only done where the model says so', async () => {
  const there = look('Open the cart', 'The total is 45');
  const { chat } = await turnWith([explorer('Cart', { draftTestCase: { title: 'A', steps: [there] } })]);
  const save = async (title: string, step: object) => {
    await chat.answerTo('save_test_plan', { title, steps: [step, look('Look', 'It is empty')] });
    // Finds the plan by its title, which is why every call below uses another one.
    return [...chat.store.plans.values()].find(plan => plan.title === title)?.steps[0];
  };
  expect(await save('Empty', act('Open the cart'))).toEqual(act('Open the cart'));
  expect(await save('Full', { text: 'Open the cart' })).toEqual(there);
  // The same goes for a saved plan that it has read.
  chat.store.plans.set('tp_1', { ...saved, steps: [look('Open the list', 'It has 2 lines')] });
  await chat.answerTo('load_test_plan', { id: 'tp_1' });
  expect(await save('List', act('Open the list'))).toEqual(act('Open the list'));
});

// The model sends the step as a plain action both times. With the user's consent it stays one;
// otherwise its check is put back, and in neither case does the step itself disappear.
test.each([
  ['the user wants it out', 'Do not check the total any more', act('Open the cart')],
  ['nobody has asked for that', 'Call it Cart', look('Open the cart', 'The total is 45')],
])('a step that checks nothing any more is still done, if %s', async (_, text, expected) => {
  // Confirms the removal only if the prompt carries the user's sentence about the total, so in the
  // second row the question gets no reply.
  const { store, answerTo } = await begun((prompt, tool) =>
    tool && prompt.includes('not check the total')
      ? callTool(tool, { meant: [{ number: 1, words: text }] })
      : undefined,
  );
  store.messages.push({ id: 'm', sessionId: 'chat', role: 'user', timestamp: 1, text });
  const empty = look('Look', 'It is empty');
  store.plans.set('tp_1', { ...saved, steps: [look('Open the cart', 'The total is 45'), empty] });
  await answerTo('save_test_plan', { id: 'tp_1', title: 'Cart', steps: [act('Open the cart'), empty] });
  expect(store.plans.get('tp_1')?.steps[0]).toEqual(expected);
});

test('a plan is saved with the size in which an agent went its way', async () => {
  const wayTo = (text: string): PlanStep[] => [
    { text: 'Open https://shop.test', type: 'setup' },
    { text, type: 'action' },
  ];
  const drafted = (text: string) => ({ draftTestCase: { title: text, steps: wayTo(text) } });
  // Only the agent for the menu worked in the mobile layout. The cast lets the fixture take this
  // fragment of an intent.
  const onPhone = { intent: { area: { layout: 'mobile' } } } as never;
  const { chat, present, end } = await turnWith([
    explorer('Menu', drafted('Open the menu'), onPhone),
    explorer('Cart', drafted('Open the cart')),
  ]);
  const sizeOf = async (text: string) => {
    // The number of stored plans makes each title unique, so repeated saves of the same way do not
    // share a name.
    const title = `${text} ${chat.store.plans.size}`;
    const { planId } = await chat.answerTo('save_test_plan', { title, steps: wayTo(text) });
    return chat.store.plans.get(planId as string)?.config?.screenWidth;
  };
  // The awaits run one after the other, so each save sees the plans before it.
  const sizes = async () => [
    await sizeOf('Open the menu'),
    await sizeOf('Open the cart'),
    await sizeOf('Pay'),
  ];
  // The menu's steps match the way of the mobile agent and get 390. The cart's agent had no
  // layout, and no agent has gone the way to "Pay", so neither gets a width.
  expect(await sizes()).toEqual([390, undefined, undefined]);
  await present(allFine('Menu', 'Cart'));
  await end();
  await chat.beginTurn();
  // The same has to hold a turn later, when the drafts are known only from the card that was
  // shown.
  expect(await sizes()).toEqual([390, undefined, undefined]);
  // "The same plan for phones, please"
  chat.runtime.turn.layout = 'mobile';
  // A layout set for the turn is enough for a new plan, even though the agent for the cart did not
  // work in it.
  expect(await sizeOf('Open the cart')).toBe(390);
});

test('a saved plan gets another size only when the user wants that', async () => {
  const { runtime, store, answerTo } = await begun();
  // Saves the same plan again with one change at a time, so every width builds on the save before
  // it.
  const sizeAfter = async (change: object) => {
    await answerTo('save_test_plan', { id: 'tp_1', title: 'Invoice', steps, ...change });
    return store.plans.get('tp_1')?.config?.screenWidth;
  };
  // "Now on the phone" was about what is tested in this chat.
  runtime.turn.layout = 'mobile';
  // The turn's layout does not reach a plan that is changed by its id, so a new title leaves it
  // without a width.
  expect(await sizeAfter({ title: 'Bill' })).toBeUndefined();
  // Only a layout in the call itself sets the size, here 834 for the tablet. The next save names
  // none and has to keep it, not fall back to the turn's 390.
  expect(await sizeAfter({ layout: 'tablet' })).toBe(834);
  expect(await sizeAfter({ title: 'Bill' })).toBe(834);
});
