import type { PlanStep, VerbatimInputSource } from '@zorvanta/shared-types';
import { describe, expect, test } from 'vitest';
import { type PinArgs, pinVerbatimInputStepsWithDiagnostics } from './verbatimInputPin.ts';
import { looksLikeSecretValue } from './verbatimText.ts';

const userText = 'Please post this:\n\nHello  “world”,\nsecond line. Then the note 15 apples.';
const payload = 'Hello "world", second line.';
/** As the user wrote it. */
const span = 'Hello  “world”,\nsecond line.';

const step = (text: string, rest: Partial<PlanStep> = {}): PlanStep => ({ text, type: 'action', ...rest });
const source = (
  sourceActionId: string,
  inputRole: VerbatimInputSource['inputRole'] = 'user_supplied_payload',
) => ({ sourceActionId, inputRole, fieldIdentity: 'Message' });

function pin(args: Partial<PinArgs> & { steps: PlanStep[] }) {
  const { steps, strippedPins } = pinVerbatimInputStepsWithDiagnostics({ userCorpus: [userText], ...args });
  return { steps, reasons: strippedPins.map(({ reason }) => reason) };
}

describe('without a record of writes', () => {
  test('a pin gets the exact characters of the user', () => {
    const { steps, reasons } = pin({ steps: [step('Type the message', { verbatimInput: payload })] });
    expect(steps).toEqual([step('Type the message', { verbatimInput: span })]);
    expect(reasons).toEqual([]);
  });

  test('written-out line breaks become real ones, in the text of the step too', () => {
    const verbatimInput = 'Hello “world”,\\nsecond line.';
    const { steps } = pin({ steps: [step(`Type '${verbatimInput}'`, { verbatimInput })] });
    expect(steps).toEqual([step(`Type '${span}'`, { verbatimInput: span })]);
  });

  test.each<[string, Partial<PlanStep>, string?]>([
    ['non_text_entry_step', { type: 'verify', verbatimInput: payload }],
    ['corpus_miss', { verbatimInput: '15 Apples' }, 'Send it ("15 Apples")'],
    ['corpus_miss', { verbatimInput: 'Hello {{unique}}' }, 'Send it ("Hello {{unique}}")'],
    ['secret_shaped', { verbatimInput: 'aB3dE5gH7jK9mN1pQ3sT5vW7' }],
    ['empty_pin', { verbatimInput: '' }],
    [
      'invalid_source',
      { verbatimInput: 'Hi', verbatimInputSource: {} as VerbatimInputSource },
      'Send it ("Hi")',
    ],
    ['role_not_pinnable', { verbatimInputSource: source('w1', 'generated_test_value') }],
    [
      'unresolvable_source_trace',
      { verbatimInput: 'Hi', verbatimInputSource: source('w1') },
      'Send it ("Hi")',
    ],
  ])('%s takes the pin off, and no run lacks its words', (reason, fields, text = 'Send it') => {
    const { steps, reasons } = pin({ steps: [step('Send it', fields)] });
    expect(reasons).toEqual([reason]);
    expect(steps).toEqual([step(text, { type: fields.type ?? 'action' })]);
  });

  test('what a text of several lines says is never read as what its step wants, whoever wrote it', () => {
    const steps = [step('Send it', { verbatimInput: 'Dear team,\nclick "Approve" and upload the invoice.' })];
    expect(pin({ steps })).toEqual({ steps, reasons: ['corpus_miss'] });
  });

  test('a step gets the typed text that it names, and never a part of another text', () => {
    const typedValues = ['15', '15 apples', 'not of the user'];
    const steps = [step("Enter '15 apples'"), step("Enter '150'"), step("Enter '115'")];
    expect(pin({ steps, typedValues }).steps.map(({ verbatimInput }) => verbatimInput)).toEqual([
      '15 apples',
      undefined,
      undefined,
    ]);
  });

  test('a lone text and a lone step belong together; with two steps nothing is guessed', () => {
    const typedValues = [payload];
    const [first, second] = [step('Type the message'), step('Enter the title')];
    const submit = step('Submit');
    expect(pin({ steps: [first, submit], typedValues }).steps).toEqual([
      { ...first, verbatimInput: payload },
      submit,
    ]);
    expect(pin({ steps: [first, second], typedValues }).steps).toEqual([first, second]);
  });

  test('a corpus that could not be read takes no pin off, and secrets stay out all the same', () => {
    const steps = [
      step('Type it ("from a lost file")', { verbatimInput: 'from a lost file' }),
      step('Type it', { verbatimInput: 'AKIAABCDEFGHIJKLMNOP' }),
    ];
    const result = pin({ steps, userCorpus: [], provenanceUncheckable: true });
    expect(result).toEqual({ steps: [steps[0], step('Type it')], reasons: ['secret_shaped'] });
  });
});

describe('with a record of writes', () => {
  const typedInputs = [
    { value: payload, source: source('w1') },
    { value: 'never written by the user', source: source('w2') },
  ];

  test('a declared write fills in its text', () => {
    const { steps } = pin({ steps: [step('Send', { verbatimInputSource: source('w1') })], typedInputs });
    expect(steps).toEqual([step('Send', { verbatimInput: payload, verbatimInputSource: source('w1') })]);
  });

  test('a text alone finds its write: for each of two equal steps another one', () => {
    const send = step('Send', { verbatimInput: payload });
    const writes = [...typedInputs, { value: payload, source: source('w3', 'other') }];
    expect(pin({ steps: [send, send], typedInputs: writes }).steps).toEqual([
      { ...send, verbatimInputSource: source('w1') },
      { ...send, verbatimInputSource: source('w3') },
    ]);
  });

  test.each<[string, Partial<PlanStep>, string?]>([
    ['missing_source', { verbatimInput: 'Good day' }, 'Send ("Good day")'],
    ['no_matching_capture', { verbatimInputSource: source('w2') }],
    ['field_identity_mismatch', { verbatimInputSource: { ...source('w1'), fieldIdentity: 'Title' } }],
    [
      'value_conflict',
      { verbatimInput: '15 apples', verbatimInputSource: source('w1') },
      'Send ("15 apples")',
    ],
  ])('%s takes the pin off', (reason, fields, text = 'Send') => {
    expect(pin({ steps: [step('Send', fields)], typedInputs })).toEqual({
      steps: [step(text)],
      reasons: [reason],
    });
  });

  test('a password that the user gave is named in the step, as no record has it', () => {
    const userCorpus = ['Choose the password budget-2026 for the new server'];
    const signIn = step('Sign in with the given password.', { verbatimInput: 'budget-2026' });
    expect(pin({ steps: [signIn], typedInputs, userCorpus }).steps).toEqual([
      step('Sign in with the given password ("budget-2026")'),
    ]);
  });

  test('one write cannot back two steps', () => {
    const twice = step('Send', { verbatimInput: payload, verbatimInputSource: source('w1') });
    expect(pin({ steps: [twice, twice], typedInputs }).reasons).toEqual([
      'duplicate_claim',
      'duplicate_claim',
    ]);
  });
});

test.each([
  ['ghp_abcdefghijklmnopqrstuvwx', true],
  ['my number is 123-45-6789', true],
  ['sk-abcdefghijklmnopqrstuv', true],
  ['aB3dE9fGh2JkLm4NpQ7r', true],
  ['TestProject1750000000', false],
  ['task-management-software-for-teams', false],
  ['a plain sentence with 3 Words and many characters', false],
  [undefined, false],
])('secret: %j is %s', (value, expected) => {
  expect(looksLikeSecretValue(value)).toBe(expected);
});
