/*
 * Exercises the applying of proposed changes to a plan's steps, with hasChangedSince as the
 * counterpart that notices later edits. Small builders turn one-word texts into steps and changes,
 * so a table can state plans as strings like "A B C" and compare texts alone. The tests after the
 * table compare whole steps or single fields, because there the point is which checks, typed input
 * and learned values survive a rewording.
 */
import type { CriterionGrounding, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { applyStepProposals, hasChangedSince, type StepChangeProposal } from './proposals.ts';

const step = (text: string): PlanStep => ({ type: 'action', text });
/**
 * Splits at spaces, so each text here is a single word; longer ones go through step directly.
 */
const plan = (texts: string) => texts.split(' ').map(step);
/**
 * Sets the texts that the agent had seen. Without them, places are looked up in the plan as it
 * stands now.
 */
const knew = (texts: string, proposal: StepChangeProposal): StepChangeProposal => ({
  ...proposal,
  stepTexts: texts.split(' '),
});
/**
 * The literal type is needed: a plain string would not fit the action of a change.
 */
const remove = (stepIndex: number) => ({ stepIndex, action: 'remove' }) as const;
const add = (stepIndex: number, ...texts: string[]) =>
  ({ stepIndex, action: 'add', newSteps: texts.map(step) }) as const;
const update = (stepIndex: number, text: string) =>
  ({ stepIndex, action: 'update', newStep: step(text) }) as const;

/**
 * An expected undefined means that the whole proposal is refused. Places count in the plan that
 * the agent knew, whatever the other changes do: in the first case 2 is B, 3 is C, and N comes
 * before A. An add at 10 in a plan of two is clamped to the end.
 */
const CASES: [what: string, now: string, StepChangeProposal, expected: string | undefined][] = [
  [
    'all kinds at once',
    'A B C',
    knew('A B C', { updates: [update(2, 'b'), remove(3), add(1, 'N')] }),
    'N A b',
  ],
  [
    'an added step stays where one is removed',
    'A B C',
    knew('A B C', { updates: [add(2, 'N'), remove(2)] }),
    'A N C',
  ],
  ['an add beyond the end', 'A B', knew('A B', add(10, 'N', 'M')), 'A B N M'],
  ['steps have come since', 'X A Y B', knew('A B', remove(2)), 'X A Y'],
  ['steps have moved since', 'B A', knew('A B', update(1, 'a')), 'B a'],
  ['the step is gone', 'A C', knew('A B C', remove(2)), undefined],
  ['nobody can tell which of the equal steps was meant', 'A A B', knew('A B', remove(1)), undefined],
  ['it says nothing of the texts', 'A B', remove(2), 'A'],
];

// The optional chain skips the join as well, so a refusal stays undefined and differs from an
// emptied plan, which would give an empty string.
test.each(CASES)('a proposal changes the steps that it means: %s', (_what, now, proposal, expected) => {
  expect(
    applyStepProposals(plan(now), proposal)
      ?.map(({ text }) => text)
      .join(' '),
  ).toBe(expected);
});

test('no check hangs on a step that does something, where no run would look at it', () => {
  const look = (check: string): PlanStep => ({
    ...{ type: 'verify', text: check },
    criteria: [{ check, strict: true }],
  });
  const sent = look('It is sent');
  const newStep = { ...step('Click "Send"'), criteria: sent.criteria };
  // The second update still means "It is paid", although the first has turned one step into two.
  // As it becomes an action and brings no criteria, its old check is dropped.
  const updates = [{ ...update(1, ''), newStep }, update(2, 'Log out')];
  expect(applyStepProposals([step('Click "Send"'), look('It is paid')], { updates })).toEqual([
    step('Click "Send"'),
    sent,
    step('Log out'),
  ]);
});

const shows = (check: string) => [{ check }];
test.each<[what: string, text: string, newStep: object, expected: object]>([
  ['words above a check', 'Look', { text: 'Read it' }, { text: 'Read it', criteria: shows('It is €54') }],
  ['words of a check', 'It is €54', { text: 'It is €36' }, { text: 'It is €36' }],
  [
    'a check without words',
    'It is €54',
    { criteria: shows('It is €36') },
    { text: 'It is €36', criteria: shows('It is €36') },
  ],
])('a step that says nothing but its check is changed in one place: %s', (_, text, newStep, expected) => {
  // Only where the text equals the single check do new words discard that check; under "Look" it
  // stays.
  const old: PlanStep = { type: 'verify', text, criteria: shows('It is €54') };
  const proposal = { stepIndex: 1, action: 'update', newStep: newStep as PlanStep } as const;
  expect(applyStepProposals([old], proposal)).toEqual([{ type: 'verify', ...expected }]);
});

test('what the agent does not know of a step stays, and typed words go with the text that named them', () => {
  // The basis is something that the agent never sends back. It is found again by the exact words
  // of the check.
  const stored: PlanStep[] = [
    { type: 'action', text: 'Type "Ann"', verbatimInput: 'Ann', fileAssets: [] },
    { type: 'verify', text: 'Look', criteria: [{ check: 'It is there', basis: 'requirement' } as never] },
  ];
  const criteria = [{ check: 'It is there' }, { check: 'It is green' }];
  const updates = [
    { ...update(1, 'Type "Bob"') },
    { stepIndex: 2, action: 'update' as const, newStep: { type: 'verify' as const, text: 'Look', criteria } },
    { ...add(3), newSteps: [{ ...step('Type it'), verbatimInput: 'Cy' }] },
  ];
  // No texts are given, so places count in the steps passed in. The original steps are what
  // hasChangedSince applies the proposal to once more before comparing.
  const proposal: StepChangeProposal = { updates, originalSteps: stored };
  const changed = applyStepProposals(stored, proposal)!;
  expect(changed).toEqual([
    { type: 'action', text: 'Type "Bob"', fileAssets: [] },
    {
      type: 'verify',
      text: 'Look',
      criteria: [{ check: 'It is there', basis: 'requirement' }, { check: 'It is green' }],
    },
    { type: 'action', text: 'Type it ("Cy")', verbatimInput: 'Cy' },
  ]);
  expect(hasChangedSince(changed, proposal)).toBe(false);
  // Dropping a step stands for an edit made after the proposal was applied.
  expect(hasChangedSince(changed.slice(1), proposal)).toBe(true);
});

// An empty expected value counts as given, since only undefined falls back to the old one; it
// differs from "€5", so the grounding goes.
test.each([
  ['as it was', {}, true],
  ['only as a warning', { strict: false }, true],
  ['without its value', { expectedValue: '' }, false],
])('a check that stays %s keeps what runs have learned for it: %o', (_, change, isKept) => {
  const grounding = { value: '€5' } as CriterionGrounding;
  const check = { check: 'The price is shown', strict: true, expectedValue: '€5' };
  const old: PlanStep = { type: 'verify', text: 'Look', criteria: [{ ...check, grounding }] };
  const newStep: PlanStep = { ...old, criteria: [{ ...check, ...change }] };
  const [step] = applyStepProposals([old], { stepIndex: 1, action: 'update', newStep })!;
  expect(step?.criteria).toEqual([{ ...check, ...change, ...(isKept && { grounding }) }]);
});

// In the first case the old words alone never show the input, so it must be judged by the text
// together with its input; otherwise it would count as still meant and stay.
test.each<[what: string, newStep: Partial<PlanStep>, entered: string | undefined]>([
  ['other words without it', { text: 'Enter "Bye"' }, undefined],
  ['other words with it', { text: 'Enter the whole text', verbatimInput: 'Dear\nAnn' }, 'Dear\nAnn'],
  ['the same words', {}, 'Dear\nAnn'],
])(
  'a long text that a step enters stands beside its words, and goes with them: %s',
  (_, newStep, entered) => {
    const old: PlanStep = { ...step('Enter the given text'), verbatimInput: 'Dear\nAnn' };
    const proposal = { stepIndex: 1, action: 'update', newStep: { ...step(old.text), ...newStep } } as const;
    expect(applyStepProposals([old], proposal)?.[0]?.verbatimInput).toBe(entered);
  },
);
