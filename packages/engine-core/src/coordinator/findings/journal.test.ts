/*
 * Checks what a turn leaves in the journal, from the pure builders up to a stored entry. The same
 * `findings` serve twice: they are compared field by field, then placed on a turn that
 * `writeJournalEntry` stores through the coordinator fixture. There a scripted model either
 * proposes actions or throws, and the entry has to be stored in both cases.
 */
import type { JournalEntry } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { callTool, newCoordinator } from '../coordinator.fixture.ts';
import { buildJournalFindings, extractTestProposals, writeJournalEntry } from './journal.ts';

/**
 * Leaves out what the builder has to fill in or translate: the criterion has no `strict`, and
 * there are neither `areas` nor a `rationale`.
 */
const findings = buildJournalFindings({
  summary: 'The total of the cart is wrong.',
  verdict: 'ship_with_known_risks',
  issues: [{ title: 'Shipping is added twice', severity: 'high' }],
  draftSteps: [
    { type: 'setup', text: 'Open the shop' },
    { type: 'verify', text: 'Look at the total', criteria: [{ check: 'It is 45', expectedValue: '45' }] },
  ],
  coverage: [{ area: 'Cart', tested: ['Totals of two products'] }],
});

test('what a later chat needs to know of the findings, and to run them again', () => {
  // The setup step stays in `steps` but is no scenario, and tested coverage comes before the
  // drafted steps. `areas` stays empty although the coverage names Cart, as only the `areas`
  // passed in count.
  expect(findings).toEqual({
    summary: 'The total of the cart is wrong.',
    verdict: 'conditional_ship',
    scenarios: ['Totals of two products', 'Look at the total'],
    issues: [{ title: 'Shipping is added twice', severity: 'high' }],
    areas: [],
    steps: [
      { type: 'setup', text: 'Open the shop' },
      {
        type: 'verify',
        text: 'Look at the total',
        criteria: [{ check: 'It is 45', strict: true, expectedValue: '45' }],
      },
    ],
  });
  // The first is a question and drops out. The other two differ by a trailing space, so that
  // trimming makes them one.
  const suggestions = ['Is that meant?', 'Try an empty cart', 'Try an empty cart '].map((text, index) => ({
    text,
    type: index === 0 ? ('ask' as const) : ('test' as const),
  }));
  expect(extractTestProposals(suggestions)).toEqual(['Try an empty cart']);
});

const proposal = (groundedIn: string, prompt: string) => ({
  label: 'Check that shipping is added only once now',
  why: 'Reported yesterday',
  prompt,
  kind: 'reverify_finding',
  groundedIn,
});

// Only the first proposal is kept: it quotes the title of an issue, and neither the quotation
// marks nor the full stop may spoil the match. The bare word "cart" is not enough, though the
// summary contains it.
test.each<{ model: string; written?: object[]; kept: string[] }>([
  {
    model: 'that makes up half of it',
    written: [
      proposal('"Shipping is added twice."', 'Check the shipping costs'),
      proposal('The coupon fails', 'Check coupons'),
      proposal('cart', 'Check the cart'),
      { label: 'Half an answer' },
    ],
    kept: ['Check the shipping costs'],
  },
  { model: 'that fails', kept: [] },
])('the turn is kept with its findings by a model $model', async ({ written, kept }) => {
  const { runtime, session, store, beginTurn } = newCoordinator({
    question: (_prompt, tool) => {
      if (!written) throw new Error('No credit left');
      return callTool(tool!, { actions: written });
    },
  });
  const end = await beginTurn();
  // Set by hand in place of a real test run. The goal contains the typed secret on purpose.
  Object.assign(runtime.turn, { goal: 'Test the cart as hunter-22', lane: 'explorer_direct', findings });
  runtime.chat.typedSecrets.set('hunter-22', 'Admin');
  await writeJournalEntry(runtime, session);
  await end();
  const [entry] = store.journal as [JournalEntry];
  expect(entry).toMatchObject({ goal: 'Test the cart as [project credential "Admin"]', findings });
  // `smartActions` is missing from the entry when nothing was kept, hence the fallback to an empty
  // list.
  expect((entry.smartActions ?? []).map(({ prompt }) => prompt)).toEqual(kept);
});
