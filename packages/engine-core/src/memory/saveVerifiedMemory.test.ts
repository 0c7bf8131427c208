/*
 * Drives the verified write from end to end with an in-memory store and a few recorded runs. A
 * write cites a run, is checked against its evidence and the write limits, and is then stored with
 * its proof. The helper `project` gives each test its own store, counters and list of diagnostics,
 * so nothing carries over between tests. The last test checks on its own how the anchor is picked
 * from a criterion.
 */
import type { CriterionResult, ProjectMemoryItem, StepStatus, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { VerifiedMemoryProof } from '../contracts/services.ts';
import { extractAnchor } from './memoryEvidence.ts';
import { createMemoryWritebackState } from './memoryWriteGate.ts';
import { runVerifiedMemoryWrite, type VerifiedMemoryWrite } from './saveVerifiedMemory.ts';

const strict = (check: string, passed: boolean): CriterionResult => ({ check, strict: true, passed });

/** Each step with its status and its graded criteria. */
function runOf(...steps: [StepStatus, ...CriterionResult[]][]): TestPlanV2Run {
  // The run as a whole is marked as passed even when steps in it failed: the evidence gates go by
  // the cited step, not by this status. Steps are numbered from 1, as agents cite them.
  return {
    id: 'run',
    testPlanId: 'plan',
    projectId: 'shop',
    sessionId: 's1',
    status: 'passed',
    createdAt: 1,
    updatedAt: 1,
    stepResults: steps.map(([status, ...criteriaResults], index) => ({
      stepIndex: index + 1,
      status,
      criteriaResults,
    })),
  };
}

/**
 * Step 1 backs a repair and step 2 a bug. Step 3 failed although its strict criterion passed, so
 * it proves neither. Step 4 has a label in Cyrillic letters.
 */
const run = runOf(
  ['passed', strict('The "Save draft" button is shown', true)],
  ['failed', strict('Order ORD-1234 is listed under "Orders"', false), strict('The cart is empty', true)],
  ['failed', strict('The "Pay" button is shown', true)],
  ['passed', strict('Видна кнопка "Сохранить"', true)],
);

function project(runs: Record<string, TestPlanV2Run> = { run }) {
  const stored: { item: ProjectMemoryItem; proof: VerifiedMemoryProof }[] = [];
  const diagnostics: string[] = [];
  const state = createMemoryWritebackState();
  const repos = {
    memoryRepo: {
      // Facts stored earlier are listed again, which is what lets a later write be recognised as a
      // repetition.
      list: async () => stored.map(({ item }) => item),
      upsertVerified: async (item: ProjectMemoryItem, proof: VerifiedMemoryProof) =>
        void stored.push({ item, proof }),
    },
    testPlanV2RunRepo: { get: async (id: string) => runs[id] },
  };
  const save = (write: Partial<VerifiedMemoryWrite>) => {
    // Kind and text are undefined unless a test gives them, and `runId` points to the usual run;
    // whatever is in `write` overrides these.
    const usual = { projectId: 'shop', sessionId: 's1', enabled: true, kind: undefined, text: undefined };
    return runVerifiedMemoryWrite({ ...usual, runId: 'run', ...write }, repos, state, ({ reason }) => {
      diagnostics.push(reason);
    });
  };
  return { save, stored, diagnostics, repos, state };
}

/**
 * The criterion is cited in part and without its quotes, and still has to match. The text holds
 * both what the gate looks for: the anchor "Save draft" and the target.
 */
const repair: Partial<VerifiedMemoryWrite> = {
  kind: 'selector-repair',
  text: 'The former Store button is now called "Save draft"',
  stepIndex: 1,
  criterion: 'Save draft button is shown',
  target: 'Store button',
};
/**
 * The criterion of step 2 holds a code and a quoted label. The code is tried first, so the text
 * needs ORD-1234 and not "Orders".
 */
const oracle: Partial<VerifiedMemoryWrite> = {
  kind: 'regression-oracle',
  text: 'Watch order ORD-1234: it goes missing from the order list',
  stepIndex: 2,
  criterion: 'ORD-1234 is listed',
  target: 'order list',
};
/**
 * Cites no step: the counts are the evidence, and they have to appear in the text as whole words.
 */
const flake: Partial<VerifiedMemoryWrite> = {
  kind: 'flake-counter',
  text: 'Checkout fails on 3 of 9 attempts',
  observedFails: 3,
  observedTotal: 9,
};

test.each([
  ['a repaired label', repair, { stepIndex: 1, anchor: 'Save draft', evidence: 'run-step-passed' }],
  ['a bug to watch for', oracle, { stepIndex: 2, anchor: 'ORD-1234', evidence: 'run-step-failed' }],
  ['a flake', flake, { anchor: '3/9', observed: { fails: 3, total: 9 }, evidence: 'run-distribution' }],
  [
    'a fact in another script',
    { ...repair, text: 'Кнопка записи: Сохранить', stepIndex: 4, criterion: 'Сохранить', target: 'записи' },
    { anchor: 'Сохранить' },
  ],
])('%s that a run proves is stored with its proof', async (_fact, write, gateEvidence) => {
  const { save, stored } = project();
  expect(await save(write)).toMatchObject({ accepted: true, gateEvidence });
  expect(stored).toMatchObject([
    { item: { text: write.text, source: 'agent' }, proof: { runId: 'run', gateEvidence } },
  ]);
});

// Each row spoils one part of a write that would otherwise pass, so the reason shows which check
// caught it. Index 0 is a number and gets past the check for a missing index, but no step has it.
// "The cart is empty" does belong to step 2, but it passed there and so proves no bug. In "13 of
// 9" the count 3 is not found, because only whole words match.
test.each<[Partial<VerifiedMemoryWrite>, string]>([
  [{ ...repair, runId: 'unknown' }, 'cited run does not belong to project shop'],
  [{ ...repair, projectId: 'other' }, 'cited run does not belong to project other'],
  [{ ...repair, stepIndex: undefined }, 'must cite the confirming step_index'],
  [{ ...repair, stepIndex: 0 }, 'run has no step at index 0'],
  [{ ...repair, stepIndex: 2 }, 'cited step 2 is not passed (status=failed)'],
  [{ ...repair, criterion: 'The cart is empty' }, 'does not match a passing strict criterion of step 1'],
  [{ ...repair, text: 'The Store button saves drafts' }, 'does not reference the confirming anchor'],
  [{ ...repair, target: 'Delete' }, 'fact text is not about the claimed target "Delete"'],
  [{ ...oracle, stepIndex: 1 }, 'cited step 1 did not confirm a bug'],
  [{ ...oracle, stepIndex: 3 }, 'a passing run cannot back a regression oracle'],
  [{ ...oracle, criterion: 'The cart is empty' }, 'does not match the failed strict criterion of step 2'],
  [{ ...flake, observedFails: 9 }, 'not a genuine flake'],
  [{ ...flake, observedFails: 3.5 }, 'requires integer'],
  [{ ...flake, text: 'Checkout fails on 13 of 9 attempts' }, 'must state the observed counts (3 and 9)'],
  [{ ...repair, kind: 'rumour' }, 'a valid kind'],
  [{ ...repair, text: ' ' }, 'non-empty text'],
])('a fact without proof is refused: %j', async (write, reason) => {
  const { save, stored, diagnostics } = project();
  const outcome = await save(write);
  expect(outcome).toMatchObject({ accepted: false, reason: 'no-evidence' });
  expect(outcome.response).toContain(reason);
  expect(stored).toEqual([]);
  expect(diagnostics).toEqual(['no-evidence']);
});

// Walks through the limits of three facts for each cited run and eight for each session. The four
// ids lead to the same run object, so only the cited id can keep their counts apart.
test('a project is not flooded with facts', async () => {
  const { save, stored } = project({ run, b: run, c: run, d: run });
  const facts = ['login', 'search', 'payment', 'upload', 'profile', 'wishlist', 'newsletter', 'returns'];
  const runIds = ['run', 'run', 'run', 'b', 'b', 'b', 'c', 'c'];
  // Hyphens are removed, so each text has seven distinct words, four of them its own. Two pages
  // share "3", "of" and "9": 3 / (7 + 7 - 3) is about 0.27, well below the duplicate threshold of
  // 0.5.
  const saveFlake = (page: string, runId?: string) =>
    save({ ...flake, runId, text: `${page} ${page}-form ${page}-button ${page}-page: 3 of 9` });

  expect(await saveFlake('login', 'run')).toMatchObject({ reason: 'written' });
  // The refused repetition must not use up a place: the run still takes two more facts below.
  expect(await saveFlake('login', 'run')).toMatchObject({ reason: 'near-dup' });
  for (const [index, page] of facts.entries()) {
    // By now `run` has its three facts (login, search, payment), so a fourth is refused although
    // the session has room.
    if (index === 3) expect(await saveFlake('cart', 'run')).toMatchObject({ reason: 'capped' });
    if (index > 0) expect(await saveFlake(page, runIds[index])).toMatchObject({ reason: 'written' });
  }
  // Nothing has cited `d` yet, but 3 + 3 + 2 facts fill the session.
  expect(await saveFlake('cart', 'd')).toMatchObject({ reason: 'volume' });
  expect(stored).toHaveLength(8);
});

test('what could not be stored does not count as written', async () => {
  const { save, repos, state } = project();
  // Replaced on the same object that `save` passes on, so the next write meets the failing store.
  repos.memoryRepo.upsertVerified = () => Promise.reject(new Error('disk full'));
  expect((await save(flake)).response).toBe('Could not persist the verified fact: disk full');
  // The session count, the counts by run and the list of texts must all be as in a new state, or a
  // failed write would use up the limits.
  expect(state).toEqual(createMemoryWritebackState());
});

test('a session that may not write facts is told so before anything else', async () => {
  // Kind and text are missing here too, so any other order of checks would give "no-evidence"
  // instead.
  expect(await project().save({ enabled: false })).toMatchObject({ accepted: false, reason: 'disabled' });
});

// An expected value wins over a code, and a code over a quoted label. Apostrophes inside words, as
// in "user's" and "isn't", open no label, while the one in "Don't" does not end it. The value "5"
// is chosen first and then rejected, as an anchor needs at least two letters or digits.
test.each([
  ['Order ORD-1234 shows "Paid"', undefined, 'ORD-1234'],
  ['Order ORD-1234 shows "Paid"', ' 12.50 ', '12.50'],
  ["The user's cart shows 'Don't panic'", undefined, "Don't panic"],
  ["The user's cart isn't empty", undefined, null],
  ['The counter shows a value', '5', null],
])('%j with the value %j is recognised by %j', (check, expectedValue, anchor) => {
  expect(extractAnchor(check, expectedValue)).toBe(anchor);
});
