/*
 * Checks that a plan survives being shown as plain text, edited by hand and read back. Most tests
 * render steps with `renderStepsText`, change a few characters as a user would, and give the text
 * together with the old steps to `matchEditedSteps`, which returns the new steps. What the text
 * does not show, such as files, grounding or roles, has to come from the old steps, and must go
 * once the words no longer bear it out. Others start from text that was written elsewhere, or test
 * the guessed step type, pasted text and the report on arrows.
 */
import type { CriterionGrounding, PlanCriterion, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { matchEditedSteps } from './editedSteps.ts';
import { readArrows } from './exactValues.ts';
import { inferStepType, insertedText, parseStepsText, renderStepsText } from './stepsText.ts';

/**
 * Leaves out `criteria` altogether, while `verify` sets a list even when it is empty. `toEqual`
 * tells these two apart.
 */
const action = (text: string, more?: Partial<PlanStep>): PlanStep => ({ text, type: 'action', ...more });
const verify = (text: string, ...criteria: NonNullable<PlanStep['criteria']>): PlanStep => ({
  text,
  type: 'verify',
  criteria,
});

/**
 * Nearly each text here could be mistaken for markup or lost on the way: brackets in front,
 * numbers and bullets of its own, both kinds of line ends, outer blanks, no words at all, and a
 * check that begins with the sign for a warning. Two pairs share their words and differ only in
 * what a run enters or uploads.
 */
const PLAN: PlanStep[] = [
  {
    text: "Log in as 'admin'",
    type: 'setup',
    authRole: 'login',
    credentialRole: 'Admin',
  },
  action('[Save] is enabled'),
  action('[Verify] the address', { verbatimInput: 'a\nb' }),
  action('Fill in the form:\n1. Name\n• E-mail\n\n   - twice indented\r\nand send it', {
    fileAssets: [{ storedPath: 'a/b', originalName: 'cv.pdf' }],
  }),
  action('2.5 kg'),
  action(''),
  action('  Wait  ', { criteria: [{ check: 'Hidden' }] }),
  action('Separated\u2028by a strange mark'),
  action('Click "Buy"'),
  action('Click "Buy"', { verbatimInput: 'second' }),
  action('Upload the photo'),
  action('Upload the photo', { fileAssets: [{ storedPath: 'c', originalName: 'IMG_1.png' }] }),
  verify(
    'Verify the basket',
    { check: 'The total is right', expectedValue: '€5', factKind: 'value' },
    { check: '○ is a circle\n2. and this is no step', strict: false },
    { check: '' },
  ),
  { text: 'Is it there?', type: 'verify' },
];

/**
 * It has a blank line, a bullet and a line starting with "1.", all of which must stay part of the
 * entered text and not become steps or checks.
 */
const PROMPT = 'A page for cats:\n\n- click "Sign up"\n1. keep it small';

test('a text that nobody changed gives the very same steps', () => {
  const steps = matchEditedSteps(renderStepsText(PLAN), PLAN);
  expect(steps).toEqual(PLAN);
  // And one change touches nothing else.
  const changed = renderStepsText(PLAN).replace('The total', 'The whole total');
  // Compares by identity, not by content: untouched steps must be the very objects of the old
  // plan. `saveSteps` relies on the same idea when it looks for the steps that were written anew.
  expect(matchEditedSteps(changed, PLAN).filter((step, index) => step !== PLAN[index])).toHaveLength(1);
});

test('each step keeps what the text does not show when its words change', () => {
  const long = PLAN[3]!;
  // Replaces the first match only, in a text of one step, and reads it back against that same
  // step.
  const edit = (old: PlanStep, from: string, to: string) =>
    matchEditedSteps(renderStepsText([old]).replace(from, to), [old])[0];
  // Once a step is edited, its Windows line end becomes a plain one, while the list inside it and
  // its file stay.
  expect(edit(long, 'send it', 'send all')).toEqual({
    ...long,
    text: 'Fill in the form:\n1. Name\n• E-mail\n\n   - twice indented\nand send all',
  });
  // The word in brackets belonged to the old text, so it is still text after an edit and sets no
  // type.
  expect(edit(PLAN[2]!, 'address', 'whole address')?.text).toBe('[Verify] the whole address');
  // What a run would type or look for has to follow the words.
  const typing = action('Type Ann into Name', { verbatimInput: 'Ann' });
  expect(edit(typing, 'into Name', 'into First name')).toMatchObject({ verbatimInput: 'Ann' });
  expect(edit(typing, 'Ann', 'Bob')).toEqual(action('Type Bob into Name'));
  // "Anna" contains "Ann" but does not say it as a whole word, so the old input must go here too.
  expect(edit(typing, 'Ann', 'Anna')).toEqual(action('Type Anna into Name'));
  // The role goes with the name that stood for it, while the step remains a sign-in.
  expect(edit(PLAN[0]!, 'admin', 'editor')).toEqual({
    text: "Log in as 'editor'",
    type: 'setup',
    authRole: 'login',
  });
});

// `from` and `to` are one edit of the rendered text, and `changed` is what differs in the step
// afterwards. A short text in place of the long one moves into the words of the step, in brackets
// and quotes, and taking the arrow and its text out leaves nothing to enter.
test.each<[string, RegExp | string, string, Partial<PlanStep>]>([
  ['other words leave it', 'given', 'whole', { text: 'Enter the whole prompt', verbatimInput: PROMPT }],
  ['quite other words leave it', 'the given prompt', 'it', { text: 'Enter it', verbatimInput: PROMPT }],
  ['one word of it', 'Sign up', 'Log in', { verbatimInput: PROMPT.replace('Sign up', 'Log in') }],
  ['all of it', /→.*small/s, '→ A page\nfor dogs', { verbatimInput: 'A page\nfor dogs' }],
  [
    'all of the step',
    /Enter.*small/s,
    'Type this\n→ A page\nfor dogs',
    { text: 'Type this', verbatimInput: 'A page\nfor dogs' },
  ],
  ['a short one', /→.*small/s, '→ Dogs', { text: 'Enter the given prompt ("Dogs")', verbatimInput: 'Dogs' }],
  ['none', /\n *→.*small/s, '', { verbatimInput: undefined }],
])('a long text that a step enters is edited below it: %s', (_, from, to, changed) => {
  const text = 'Enter the given prompt';
  // The steps on either side show that the entered text neither swallows the next step nor spills
  // into it.
  const plan = [action('Open it'), action(text, { verbatimInput: PROMPT }), action('Click "Go"')];
  const edited = renderStepsText(plan).replace(from, to);
  expect(matchEditedSteps(edited, plan)).toEqual([plan[0], { ...plan[1], ...changed }, plan[2]]);
});

/**
 * These pieces end with a line break so that they can be joined in any order. Their numbers are
 * not adjusted, so a moved piece also shows that order counts and not the number.
 */
const CV = '1. Upload the CV\n   File: cv.pdf\n';
const PHOTO = '2. Upload the photo\n   File: me.png\n   File: back.png\n';
const SEND = '3. Send it';

// Each inner list has the files expected for one step. Files follow the line below a step, not the
// step's old place: a moved or repeated step takes its file along, and without the line the file
// is gone. Capitals do not matter, as "ME.png" finds "me.png". A name in double braces belongs to
// the project and attaches nothing.
test.each<[edit: string, written: string, files: string[][]]>([
  ['nothing', CV + PHOTO + SEND, [['cv.pdf'], ['me.png', 'back.png'], []]],
  ['other words above it', CV.replace('Upload the CV', 'Hänge ihn an') + SEND, [['cv.pdf'], []]],
  ['both moved', PHOTO + CV + SEND, [['me.png', 'back.png'], ['cv.pdf'], []]],
  ['the line taken out', `1. Upload the CV\n${SEND}`, [[], []]],
  ['only its name taken out', CV.replace('cv.pdf', '') + SEND, [[], []]],
  ['one of two taken out', PHOTO.replace('   File: me.png\n', '') + SEND, [['back.png'], []]],
  ['another step in its place', `1. Upload a picture of your cat\n${SEND}`, [[], []]],
  ['a new step that only names it', `${CV}2. Upload cv.pdf once more\n${SEND}`, [['cv.pdf'], ['cv.pdf'], []]],
  ['the same step twice', CV + PHOTO + CV, [['cv.pdf'], ['me.png', 'back.png'], ['cv.pdf']]],
  ['the file of another step', CV.replace('cv.pdf', 'ME.png'), [['me.png']]],
  ['a file that the plan does not have', CV.replace('cv.pdf', 'cat{1}.png'), [['cat{1}.png?']]],
  ['a line in the margin', '1. Open it\nfile: cv.pdf', [['cv.pdf']]],
  ['a file of the project', '1. Upload it\n   File: {{cat.png}}', [[]]],
  ['checks below it', `${CV}   • It is listed\n${SEND}`, [['cv.pdf'], [], []]],
  ['a check of that name', '1. Verify the list\n   • File: cv.pdf is in it', [[]]],
  ['words without a number', '1.\n   File: cv.pdf', [['cv.pdf']]],
])('a step has the files that stand below it: %s', (_edit, written, files) => {
  const file = (originalName: string) => ({ storedPath: originalName, originalName });
  const edited = matchEditedSteps(written, [
    action('Upload the CV', { fileAssets: [file('cv.pdf')] }),
    action('Upload the photo', { fileAssets: [file('me.png'), file('back.png')] }),
    action('Send it'),
  ]);
  // A file without a stored path gets a question mark, which shows that its name was read but
  // matches no file of the plan.
  const names = edited.map(({ fileAssets = [] }) =>
    fileAssets.map(({ storedPath, originalName }) => storedPath || `${originalName}?`),
  );
  expect(names).toEqual(files);
});

test('files of the project stand in the text alone, and a text that reads like a file stays one', () => {
  const cat = { storedPath: 'pf_1', originalName: 'cat.png' };
  // In the second step both the words and the entered text have a line that looks like a file.
  // Neither may turn into an attachment, even after the words are edited.
  const plan = [
    action('Upload {{cat.png}}', { fileAssets: [cat] }),
    action('Fill it in:\nFile: none', { verbatimInput: 'Dear Ann\nFile: letter.pdf' }),
  ];
  const text = renderStepsText(plan);
  // The braces in the words already name the file, and a line below would name it twice.
  expect(text).not.toContain('File: cat.png');
  expect(matchEditedSteps(text.replace('Upload', 'Now upload').replace('Fill', 'Write'), plan)).toEqual([
    { ...plan[0], text: 'Now upload {{cat.png}}' },
    { ...plan[1], text: 'Write it in:\nFile: none' },
  ]);
});

test.each(['Sign in as bob', 'Sign in ("Admin 2")'])(
  'a sign-in names its account, and in other words it has the one that these mean: %s',
  written => {
    const plan: PlanStep[] = [{ text: 'Sign in', type: 'setup', authRole: 'login', credentialRole: 'Admin' }];
    const text = renderStepsText(plan);
    // The words do not say which account is meant, so the role is added in brackets. Reading the
    // text back takes it out again, or the next line would fail.
    expect(text).toBe('1. Sign in ("Admin")');
    expect(matchEditedSteps(text, plan)).toEqual(plan);
    // "Admin 2" begins like the old role but is another name. It stays in the words, and the old
    // role is not carried over.
    expect(matchEditedSteps(`1. ${written}`, plan)).toEqual([
      { text: written, type: 'setup', authRole: 'login' },
    ]);
  },
);

test('a repeated step enters the same text again, whatever that says', () => {
  // The entered text has the word "check" and a second line, either of which could be misread as a
  // check or as a step.
  const plan = [action('Enter the given text', { verbatimInput: 'Please "check"\nit' }), action('Send it')];
  const twice = [...plan, plan[0]!];
  // The old plan has this step once and the text has it twice. Both must get the same input, so
  // one old step may serve several new ones.
  expect(matchEditedSteps(renderStepsText(twice), plan)).toEqual(twice);
  const changed = renderStepsText(twice).replace('3. Enter the', '3. Now type the');
  expect(matchEditedSteps(changed, plan).map(({ type }) => type)).toEqual(['action', 'action', 'action']);
});

// `at` is the selection that gets replaced; the two patterns that only look behind match nothing
// and merely set the cursor. "2. two" inside a pasted list stays entered text and leaves 2 steps,
// while "2. Wait" on a new line behind the last one starts a third.
test.each<[what: string, at: RegExp, added: string, entered: string, steps: number]>([
  ['a list in place of all', /Dear.*Ann/s, 'Hi\r\n\r\n- one\n2. two\n', 'Hi\n\n- one\n2. two', 2],
  ['a new line within it', /(?<=Dear)/, '\n', 'Dear\n\nAnn', 2],
  ['its own lines', /Dear.*Ann/s, 'Ann\n      Dear', 'Ann\nDear', 2],
  ['a new step behind it', /(?<=Ann)/, '\n2. Wait', 'Dear\nAnn', 3],
])('what is added to a text that a step enters: %s', (_, at, added, entered, steps) => {
  const plan = [action('Enter the given text', { verbatimInput: 'Dear\nAnn' }), action('Send it')];
  const text = renderStepsText(plan);
  const [{ index, 0: old }] = [at.exec(text)!];
  const [before, after] = [text.slice(0, index), text.slice(index + old.length)];
  // `insertedText` also gets what stands before and behind the cursor, since the same characters
  // mean different things inside an entered text and after it.
  const edited = matchEditedSteps(before + insertedText(added, before, after) + after, plan);
  expect(edited[0]).toEqual({ ...plan[0], verbatimInput: entered });
  expect(edited).toHaveLength(steps);
});

test('of steps that read the same, the one that is taken out is gone with all that it knows', () => {
  // The grounding is not shown in the text, so both looks render alike and differ only in what
  // they know.
  const look = (value: string): PlanStep =>
    verify('Look at the total', { check: 'It is right', grounding: { value } as CriterionGrounding });
  const plan = [action('Buy one'), look('€5'), action('Buy another'), look('€10')];
  // Takes out the first look with its check line and leaves the numbers 1, 3 and 4.
  const text = renderStepsText(plan).replace(/2\. Look.*\n.*\n/, '');
  // The look that is left must be the one for €10, known by standing behind "Buy another". Taking
  // the first step with the same words would check the wrong total.
  expect(matchEditedSteps(text, plan)).toEqual([plan[0], plan[2], plan[3]]);
});

test.each([
  ['an amount of its own', 'The total is €5', 'The total is €6', { check: 'The total is €6' }],
  [
    'other words',
    'The total is €5',
    'The whole total is €5',
    { check: 'The whole total is €5', expectedValue: '€5' },
  ],
  [
    'words beside the value',
    'It is right → €5',
    'It is exact → €5',
    { check: 'It is exact', expectedValue: '€5' },
  ],
  ['the value', 'It is right → €5', 'It is right → €6', { check: 'It is right', expectedValue: '€6' }],
  ['a longer amount', 'The total is €5', 'The total is €50', { check: 'The total is €50' }],
  ['away with the value', 'It is right → €5', 'It is right', { check: 'It is right' }],
])('a changed check: %s', (_, from, to, result) => {
  // A row with an arrow has a check whose words do not say the value, so the text must show both.
  // In the other rows the words already say €5.
  const [check = '', named] = from.split(' → ');
  const old = verify('Verify it', { check, expectedValue: '€5', matchType: 'literal', factKind: 'value' });
  expect(renderStepsText([old])).toContain(named ? from : check);
  const text = renderStepsText([old]).replace(from, to);
  // A changed check comes back strict and without its old match type and fact kind. The value
  // stays as long as the words still say it or the arrow still gives it: "€50" does not say "€5",
  // so there it goes.
  expect(matchEditedSteps(text, [old])[0]?.criteria).toEqual([{ strict: true, ...result }]);
});

const TOTAL = { check: 'The total is €5', strict: true, expectedValue: '€5' };
// In the second row the step was its own check. A check added below must not replace it, so its
// words become the first check, without "Verify". The third row adds a value to a check that is
// shown on the line of its step.
test.each<[what: string, old: PlanStep, from: string, to: string, edited: PlanStep]>([
  ['quite other words above it', verify('Look', TOTAL), '1. Look', '1. Cart', verify('Cart', TOTAL)],
  [
    'another check below a step that was one itself',
    { text: 'Verify the lamp is listed', type: 'verify' },
    'listed',
    'listed\n- Tax is shown',
    verify(
      'Verify the lamp is listed',
      { check: 'the lamp is listed', strict: true },
      { check: 'Tax is shown', strict: true },
    ),
  ],
  [
    'a value below a check that its step repeats',
    verify('Tax', { check: 'Tax', strict: true }),
    '• Tax',
    '• Tax\n   → €1',
    verify('Tax', { check: 'Tax', strict: true, expectedValue: '€1' }),
  ],
])('no check gets lost when somebody writes %s', (_, old, from, to, edited) => {
  expect(matchEditedSteps(renderStepsText([old]).replace(from, to), [old])).toEqual([edited]);
});

// The step and its check are compared loosely: "Verify that the total is €5." says no more than
// "The total is €5". Editing the one visible line therefore changes both.
test.each<[old: PlanStep, shown: string, written: string, ...now: PlanCriterion[]]>([
  [verify('The total is €5', TOTAL), '• The total is €5', '• The total is €6', { check: 'The total is €6' }],
  [verify('Verify that the total is €5.', TOTAL), '• The total is €5', '• Open it', { check: 'Open it' }],
  [
    verify('Tax', { check: 'Tax', expectedValue: '€1' }),
    '• Tax → €1',
    '• Tax → €2\n• Paid',
    { check: 'Tax', expectedValue: '€2' },
    { check: 'Paid' },
  ],
])('a check that its step only repeats stands there once: %o', (old, shown, written, ...now) => {
  expect(renderStepsText([old])).toBe(`1. ${shown}`);
  const criteria = now.map(check => ({ ...check, strict: true }));
  // The new words of the first check become those of the step. The bullet keeps it a check even
  // when it reads like an action, as with "Open it".
  expect(matchEditedSteps(`1. ${written}`, [old])).toEqual([verify(now[0]!.check, ...criteria)]);
});

test('an arrow that a check has had all along is no mark', () => {
  const old = verify('Verify it', { check: 'Menu → Save is there' }, { check: 'It is green' });
  const text = renderStepsText([old]).replace('is there', 'has gone').replace('green', 'red');
  // Both checks were edited, yet the first is not split at its arrow into a check and a value,
  // because the old check had the arrow in its words.
  expect(matchEditedSteps(text, [old])[0]?.criteria).toEqual([
    { check: 'Menu → Save has gone', strict: true },
    { check: 'It is red', strict: true },
  ]);
});

// The first arrow outside quotation marks parts the check from its value, and later ones belong to
// the value: "Home → Tea" stays whole. An arrow with nothing behind it, or inside quotes, is part
// of the words.
test.each([
  ['on the same line', '3. Look\n- The total → €9', { check: 'The total', expectedValue: '€9' }],
  ['on a line of its own', '3. Look\n- The total\n→ €9', { check: 'The total', expectedValue: '€9' }],
  ['far to the right', '3. Look\n   - The total\n         → €9', { check: 'The total', expectedValue: '€9' }],
  ['without blanks', '3. Look\n- The total→€9', { check: 'The total', expectedValue: '€9' }],
  ['with signs of any keyboard', '3. Look\n- The total\n-> €9', { check: 'The total', expectedValue: '€9' }],
  ['with two signs', '3. Look\n- The total => €9', { check: 'The total', expectedValue: '€9' }],
  ['with a mark of its own', '3. Look\n- The total\n- → €9', { check: 'The total', expectedValue: '€9' }],
  ['right below the step', '3. Verify the total\n→ €9', { check: 'the total', expectedValue: '€9' }],
  ['in the step itself', '3. Verify the total -> €9', { check: 'the total', expectedValue: '€9' }],
  [
    'with arrows in it',
    '3. Look\n- The path\n→ Home → Tea',
    { check: 'The path', expectedValue: 'Home → Tea' },
  ],
  [
    'beside quoted arrows',
    '3. Look\n- "Go →" leads → Home',
    { check: '"Go →" leads', expectedValue: 'Home' },
  ],
  ['none: the arrow is quoted', '3. Look\n- "Go →" is shown', { check: '"Go →" is shown' }],
  ['none: nothing follows', '3. Look\n- Read more →', { check: 'Read more →' }],
])('an exact value %s', (_, text, criterion) => {
  const steps = matchEditedSteps(text, []);
  expect(steps[0]?.criteria).toEqual([{ strict: true, ...criterion }]);
  // It is still the same when other words of it are changed later.
  const again = matchEditedSteps(renderStepsText(steps).replace(/• /, '• Here: '), steps);
  // The value must survive a second round with the words changed, whichever way it was first
  // written.
  expect(again[0]?.criteria).toEqual([{ strict: true, ...criterion, check: `Here: ${criterion.check}` }]);
});

test('several exact values below one check are all compared', () => {
  const values = (text: string) =>
    matchEditedSteps(text, [])[0]?.criteria?.map(({ check, expectedValue }) => [check, expectedValue]);
  // A check holds one expected value, so two values below it make two checks with the same words.
  const both = [
    ['the prices', '€5'],
    ['the prices', '€6'],
  ];
  expect(values('1. Look\n- the prices\n→ €5\n→ €6')).toEqual(both);
  expect(values('1. Verify the prices\n→ €5\n→ €6')).toEqual(both);
  expect(values('1. Verify the prices\n→ €5\n- There are two')).toEqual([
    both[0],
    ['There are two', undefined],
  ]);
});

test('an action that becomes a look takes the value below it', () => {
  // The new words decide that this is a look, although the old step was an action. Were the old
  // type kept, the arrow line would not become a value.
  const steps = matchEditedSteps('1. Verify the total price\n→ €9', [action('Open the total price')]);
  expect(steps[0]).toMatchObject({ type: 'verify', criteria: [{ expectedValue: '€9' }] });
});

test('the editor tells how it has read each new arrow', () => {
  // Both arrows of this step were there before, one as the mark of a value and one within the
  // words, so neither may be reported as new.
  const old = verify('Verify it', { check: 'It is right', expectedValue: '€5' }, { check: 'A → B' });
  const text = `${renderStepsText([old])}
2. Open Settings → Profile
3. Click "Buy"
→ €9
4. Verify the profile
- Settings → Profile is shown
- "Go →" is shown`;
  // Steps count from 1. An arrow line below an action gives no value and is marked as such, and a
  // quoted arrow is listed without one. "Settings" shows why the report is useful: the path was
  // split, and its rest is taken for the exact value.
  expect(readArrows(matchEditedSteps(text, [old]), [old])).toEqual([
    { step: 3, words: 'Click "Buy"\n→ €9', isOfAction: true },
    { step: 4, words: 'Settings', value: 'Profile is shown' },
    { step: 4, words: '"Go →" is shown' },
  ]);
});

test('steps can be moved, removed, and written as people write', () => {
  const [login, save] = PLAN;
  // Numbers only mark where a step begins: 7 may come before 3, "3.Log" needs no blank, "10)"
  // works too, and a number with nothing behind it gives no step. "2.5 kg" is no number of a step,
  // so it continues the check above it.
  const text = [
    'Start here',
    '7. [Save] is enabled',
    "3.Log in as 'admin'",
    '',
    '4.',
    '8. [setup] Prepare it',
    'in two lines',
    '9. The basket',
    '- is full',
    'of tea',
    '  ○ is green',
    '2.5 kg of it',
    '10) [Done] Confirm it',
    '11.- Pay',
  ].join('\r\n');
  // "[setup]" names a type and is taken out, while "[Done]" names none and stays in the words. The
  // hollow circle makes a check that only warns.
  expect(matchEditedSteps(text, PLAN.slice(0, 2))).toEqual([
    action('Start here'),
    save,
    login,
    { text: 'Prepare it\nin two lines', type: 'setup' },
    verify(
      'The basket',
      { check: 'is full\nof tea', strict: true },
      { check: 'is green\n2.5 kg of it', strict: false },
    ),
    { text: '[Done] Confirm it', type: 'verify', criteria: [] },
    action('- Pay'),
  ]);
  expect(parseStepsText(' \n')).toEqual([]);
});

// How a second line is read depends on the rest of the list. Without numbers or marks it has to be
// indented to continue a step; with numbers on lines of their own it need not be.
test.each([
  ['no numbers', 'Open the cart\nTake the first lamp,\n  the big one\nVerify the total\n- It is €5'],
  [
    'each number on a line of its own',
    '1.\nOpen the cart\n2.\nTake the first lamp,\nthe big one\n3.\nVerify the total\n•\nIt is €5',
  ],
  [
    'marks in place of numbers',
    '- Open the cart\n- Take the first lamp,\n  the big one\n- Verify the total\n  - It is €5',
  ],
])('a list from elsewhere with %s is a plan as well', (_, text) => {
  expect(matchEditedSteps(text, [])).toEqual([
    { text: 'Open the cart', type: 'setup' },
    action('Take the first lamp,\nthe big one'),
    verify('Verify the total', { check: 'It is €5', strict: true }),
  ]);
});

// Words that name something on the page do not count as orders, with quotes or, as in "Click Check
// out", without them. Outside the name they do, as in "and check the total".
test.each([
  ['Click "Please confirm"', 'action'],
  ['Click Check out', 'action'],
  ['Open „Check-in“', 'setup'],
  ['Click "Save" and check the total', 'verify'],
  ['"Check your mail" is shown', 'verify'],
])('a name is no order to check anything: %s', (text, type) => {
  expect(inferStepType(text)).toBe(type);
});

test('a look that becomes a click is still followed by its check', () => {
  const plan = [verify('Look at the message', { check: '"Thanks" is shown', strict: true })];
  const text = renderStepsText(plan).replace('Look at the message', 'Click "Buy"');
  // An action has no place for the check, so the check becomes a step of its own behind the click.
  expect(matchEditedSteps(text, plan).map(({ type }) => type)).toEqual(['action', 'verify']);
});

test('checks below something that is to be done come behind it, and it is still done', () => {
  // Three steps become five: the click and the opening each hand their check to a new step behind
  // them, while "The total" is nothing to be done and keeps its own.
  const text =
    '1. Click "Buy"\n   • "Thanks" is shown\n2. Open the cart\n   • It is empty\n3. The total\n   • It is €5';
  // `toMatchObject` compares the listed properties alone, so strictness and the old input are left
  // open here, but the number of steps has to be exact.
  expect(matchEditedSteps(text, [action('Click "Buy"', { verbatimInput: 'Ann' })])).toMatchObject([
    action('Click "Buy"'),
    verify('"Thanks" is shown', { check: '"Thanks" is shown' }),
    { text: 'Open the cart', type: 'setup' },
    verify('It is empty', { check: 'It is empty' }),
    verify('The total', { check: 'It is €5' }),
  ]);
});
