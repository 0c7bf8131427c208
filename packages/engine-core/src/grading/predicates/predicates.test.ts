/*
 * Checks the evaluator on one fixed pair of pages, and then the whole path from an assertion to
 * the action for a step. The table calls `evaluate` with the real `compareTyped`, so its typed
 * outcomes rest on that module too. The later tests go through `runPredicateBasisVerify` with a
 * mocked compiler and, where a judgement is given, a mocked classifier. Outcomes are compared as
 * short strings that include the reason, because many different causes end in the same
 * "inconclusive".
 */
import { expect, test, vi } from 'vitest';
import type { ConceptClassification, Frame, Frames, PredicateForm } from '../../contracts/grading.ts';
import { compareTyped } from '../values/compareTyped.ts';
import { evaluate } from './evaluate.ts';
import { appendPredicateBasisNote, runPredicateBasisVerify, verifyStepAction } from './verify.ts';

const frame = (text: string[], rest: Partial<Frame> = {}): Frame => ({
  objects: [],
  text,
  labels: [],
  counts: {},
  ...rest,
});

/**
 * Some texts collide: three on the page after hold "total", and two buttons begin with "Save" but
 * differ in state. "Blue shirt" is on the page before alone and "Old total" on the page after
 * alone, which serves the two directions of a transition.
 */
const FRAMES: Frames = {
  before: frame(['Country: Germany', 'Blue shirt'], { counts: { row: 2 } }),
  after: frame(['Country: France', 'Total: 54', 'Subtotal: 50', 'Old total', 'Orders over $50 ship free'], {
    counts: { row: 5 },
    elementStates: [
      { role: 'button', name: 'Save order', disabled: false, expanded: false },
      { role: 'button', name: 'Save draft', disabled: true },
      { role: 'checkbox', name: 'All rows', checked: 'mixed' },
      { role: 'textbox', name: 'E-mail', value: ' A@b.c ' },
    ],
  }),
};

/**
 * Asks for "rows" where the frames count under "row", so the plural has to be matched as well.
 */
const rows = (when: 'before' | 'after') => ({ kind: 'count-of', kindTokens: ['rows'], when }) as const;
const number = (value: number) => ({ kind: 'literal-number', value }) as const;
const text = (value: string) => ({ kind: 'literal-string', value }) as const;
const valueAt = (ref: string) => ({ kind: 'value-at', ref, when: 'after' }) as const;
/**
 * 5 rows after less 2 before, which makes 3.
 */
const added = { kind: 'arith', op: '-', left: rows('after'), right: rows('before') } as const;
/**
 * With `cmp` as a plain string the object does not fit the form's type by itself, hence the cast.
 */
const country = (cmp: string, name: string) =>
  ({
    op: 'comparison',
    cmp,
    left: valueAt('country'),
    right: text(name),
    tolerance: 'typed',
    matchType: 'country',
  }) as PredicateForm;
const total = (ref: string, value: string): PredicateForm => ({
  op: 'comparison',
  cmp: '==',
  left: valueAt(ref),
  right: text(value),
  tolerance: 'typed',
  matchType: 'number',
});
const state = (
  ref: string,
  dimension: 'enabled' | 'checked' | 'expanded' | 'value',
  expected: boolean | string,
) => ({ op: 'element-state', observation: { ref, dimension, when: 'after' }, expected }) as PredicateForm;

test.each<[string, PredicateForm, string]>([
  [
    'rows added',
    { op: 'comparison', cmp: '==', left: added, right: number(3) },
    'would_pass comparison_satisfied',
  ],
  [
    'too few rows',
    { op: 'comparison', cmp: '>', left: rows('after'), right: number(5) },
    'would_fail comparison_violated',
  ],
  [
    'unknown operator',
    { op: 'comparison', cmp: '~' as '==', left: number(1), right: number(2) },
    'inconclusive operator_not_supported',
  ],
  ['the right country', country('==', 'France'), 'would_pass typed_match'],
  ['another country', country('==', 'Germany'), 'would_fail typed_mismatch'],
  ['any country but this', country('!=', 'Germany'), 'would_pass typed_mismatch'],
  ['this country, not wanted', country('!=', 'FR'), 'would_fail typed_match'],
  ['countries in order', country('>', 'Germany'), 'inconclusive operator_not_supported'],
  ['several totals', total('total', '54'), 'inconclusive typed_ambiguous_scope'],
  ['no such value', total('discount', '54'), 'inconclusive typed_operand_unresolved'],
  ['only a part of a word', total('otal', '54'), 'inconclusive typed_operand_unresolved'],
  ['a number that is not its own', total('orders', '3'), 'inconclusive typed_abstain'],
  [
    'it went',
    { op: 'transition', mode: 'disappeared', ref: 'Blue shirt' },
    'would_pass disappeared_confirmed',
  ],
  [
    'it was never there',
    { op: 'transition', mode: 'disappeared', ref: 'Red hat' },
    'inconclusive disappeared_precondition_unmet',
  ],
  ['it came', { op: 'transition', mode: 'appeared', ref: 'Old total' }, 'would_pass appeared_confirmed'],
  [
    'rows changed',
    { op: 'transition', mode: 'count-changed', kindTokens: ['row'], expected: 5 },
    'would_pass count_changed_confirmed',
  ],
  [
    'rows changed otherwise',
    { op: 'transition', mode: 'count-changed', kindTokens: ['row'], expected: 4 },
    'would_fail count_changed_mismatch',
  ],
  ['it is there', { op: 'presence', observation: { ref: 'France', when: 'after' } }, 'would_pass present'],
  ['enabled', state('Save order', 'enabled', true), 'would_pass element_state_confirmed'],
  ['two buttons', state('Save', 'enabled', true), 'inconclusive element_state_target_ambiguous'],
  [
    'closed, perhaps',
    state('Save order', 'expanded', false),
    'inconclusive element_state_dimension_unresolvable',
  ],
  ['half checked', state('All rows', 'checked', true), 'inconclusive element_state_mixed'],
  ['a field', state('E-mail', 'value', 'a@b.c'), 'would_pass element_state_confirmed'],
  ['another value', state('E-mail', 'value', 'x@b.c'), 'would_fail element_state_contradicted'],
])('%s', (_, form, outcome) => {
  const { verdict, reason } = evaluate(form, FRAMES, { typedComparator: compareTyped });
  expect(`${verdict} ${reason}`).toBe(outcome);
});

test('without the page before, a difference has no value', () => {
  // The same form passes in the table, where both pages are given.
  const form: PredicateForm = { op: 'comparison', cmp: '==', left: added, right: number(3) };
  expect(evaluate(form, { after: FRAMES.after }).reason).toBe('left_operand_unresolved');
});

/**
 * Wants 6 rows where the page after has 5, so it fails whenever it is evaluated.
 */
const fiveRows: PredicateForm = { op: 'comparison', cmp: '==', left: rows('after'), right: number(6) };
/**
 * The semantic tolerance ends the evaluation before an operand is read, so it does not matter that
 * no text in the frames mentions "status".
 */
const meaning = (cmp: '==' | '!='): PredicateForm => ({
  op: 'comparison',
  cmp,
  left: valueAt('status'),
  right: text('Paid'),
  tolerance: 'semantic',
});

/**
 * Sums up band, reason and action in one string. "throws" makes the compiler fail. Without
 * `judged` there is no classifier at all, which is another case than a classifier that abstains.
 */
async function decide(form: PredicateForm | 'throws', judged?: ConceptClassification, domGrounded = true) {
  const classifier = judged && vi.fn(async () => judged);
  const { decision } = await runPredicateBasisVerify({
    assertion: 'Any',
    frames: FRAMES,
    compile: async () => {
      if (form === 'throws') throw new Error('offline');
      return { predicate: form };
    },
    typedComparator: compareTyped,
    classifier,
    bucketOptions: { domGrounded },
  });
  return `${decision!.band} ${decision!.reason} ${verifyStepAction(decision!)}`;
}

test('only what the page itself contradicts fails a step, and nothing passes one', async () => {
  const match = { classification: 'match' } as const;
  expect(await decide(fiveRows)).toBe('verified comparison_violated force-fail');
  // The same form as above, but its counts no longer come from an outline. The bucket is settled
  // before anything is evaluated, so the classifier is not asked either, though it would report a
  // match.
  expect(await decide(fiveRows, match, false)).toBe('inconclusive vision_abstain none');
  expect(await decide(country('==', 'France'))).toBe('verified typed_match none');
  expect(await decide('throws')).toBe('inconclusive compile_error none');
  // Without operands, `holdsCount` throws while the bucket is being worked out.
  // `runPredicateBasisVerify` catches that, and the classifier is not reached.
  const half = { op: 'comparison', cmp: '==' } as PredicateForm;
  expect(await decide(half, match)).toBe('inconclusive malformed_form none');
  expect(await decide({ op: 'abstain', reason: 'vague' })).toBe('inconclusive compiled_abstain none');
});

test('what no rule can decide, a judge may: for a check that wants anything else, the other way round', async () => {
  const match = { classification: 'match' } as const;
  // With no classifier to ask, the evaluator's own reason is kept.
  expect(await decide(meaning('=='))).toBe('inconclusive operator_not_supported none');
  expect(await decide(meaning('=='), match)).toBe('verified concept_confirmed none');
  // The judge reports a match with the concept alone. `classificationFor` turns it into a
  // contradiction for "!=", and that fails the step.
  expect(await decide(meaning('!='), match)).toBe('verified concept_contradicted force-fail');
  expect(await decide(meaning('=='), { classification: 'ambiguous' })).toBe(
    'assessed semantic_ambiguous warn',
  );
  expect(await decide(meaning('=='), { classification: 'abstain', reason: 'classifier_error' })).toBe(
    'inconclusive classifier_error none',
  );
});

test('switched off, not even the check is compiled', async () => {
  // The variable is set after the modules were imported, so the switch has to be read when the
  // function is called.
  vi.stubEnv('ZORVANTA_PREDICATE_BASIS_VERIFY', '0');
  const compile = vi.fn();
  const args = { assertion: 'Any', frames: FRAMES, compile, bucketOptions: { domGrounded: true } };
  expect(await runPredicateBasisVerify(args)).toMatchObject({ disabled: true, decision: null });
  expect(compile).not.toHaveBeenCalled();
});

test('a note says a thing once', () => {
  // Outer blanks are trimmed and one space joins the parts. Adding the sentence again finds it in
  // the note and changes nothing, and without a note no leading space remains.
  const note = appendPredicateBasisNote(' Seen. ', 'It differs.');
  expect(note).toBe('Seen. It differs.');
  expect(appendPredicateBasisNote(note, 'It differs.')).toBe(note);
  expect(appendPredicateBasisNote(undefined, 'It differs.')).toBe('It differs.');
});
