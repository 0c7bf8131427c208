/*
 * Checks the text that agents get about earlier turns, down to exact lines, because the wording
 * and its order are the result. Journal entries and app maps are built by small helpers and passed
 * to the renderers directly. The tests cover a single turn, the limits on long histories, and the
 * choice between findings and the plain journal.
 */
import type { AppMap, JournalEntry, JournalFindings } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  buildJournalRecallBlock,
  buildPersistedRecallContext,
  renderJournalEntries,
} from './recallContext.ts';

/**
 * Without `findings` the field stays undefined, while `{}` gives findings that are present but
 * empty. The timestamp of 0 makes the date read "earlier", which keeps the expected text free of
 * locale and time zone.
 */
const entry = (goal: string, findings?: Partial<JournalFindings>): JournalEntry => ({
  id: goal,
  projectId: 'shop',
  sessionId: 's1',
  turnIndex: 2,
  timestamp: 0,
  goal,
  lane: '',
  coverage: [{ area: 'Cart', tested: ['add', 'remove'] }],
  entityStatesReached: [],
  skipped: [],
  appMapDelta: { surfacesAdded: 0, entitiesAdded: 0, flowsAdded: 0, statesUpdated: 0 },
  proposals: ['Test returns'],
  findings: findings && { summary: '', scenarios: [], issues: [], areas: [], ...findings },
});

const mapOf = (...names: string[]): AppMap => ({
  surfaces: names.map(name => ({ id: name, name, url: '/', kind: 'page', auth_required: false })),
  entities: [],
  flows: [],
});

const step = (text: string) => ({
  type: 'verify' as const,
  text,
  criteria: [{ check: 'It works', strict: true }],
});

test('a turn is told by what it found, and else by what it covered', () => {
  const findings: Partial<JournalFindings> = {
    summary: 'Nobody can pay.',
    verdict: 'do_not_ship',
    scenarios: ['Pay by card'],
    issues: [{ title: 'Nobody can pay', severity: 'high' }],
  };
  // The first entry has findings, so its coverage is not told; the second has none and falls back
  // to it. With no rationale the verdict stands without brackets.
  expect(renderJournalEntries([entry('Test the cart', findings), entry('Look around')])).toBe(
    `Turn 2 (earlier): Goal="Test the cart" Lane=
  Result: Nobody can pay.
  Verdict: do_not_ship
  Scenarios tested: Pay by card
  Issues: [high] Nobody can pay
  Proposals: Test returns
Turn 2 (earlier): Goal="Look around" Lane=
  Coverage: Cart: add, remove
  Proposals: Test returns`,
  );
});

test('only the latest run with findings is told step by step, within limits', () => {
  // Three steps above the limit of 20, which gives the "+3 more steps" line.
  const steps = Array.from({ length: 23 }, (_, index) => step(`Step ${index + 1}`));
  const context = buildPersistedRecallContext(
    [
      entry('Nothing found', {}),
      entry('Latest', { summary: 'Fine', steps }),
      entry('Older', { summary: 'Fine', steps }),
    ],
    mapOf(...Array.from({ length: 30 }, (_, index) => `Page ${index}`), ''),
  );
  // Of 31 surfaces the nameless last one is dropped, and 25 of the other 30 are shown. "Nothing
  // found" has empty findings and is no task, so it is left out and "Latest" becomes the first
  // run.
  const lines = context?.split('\n') ?? [];
  expect(lines.filter(line => line.startsWith('- Page'))).toHaveLength(25);
  expect(lines.filter(line => line.includes('Goal:'))).toEqual([
    '- earlier — Goal: "Latest"',
    '- earlier — Goal: "Older"',
  ]);
  // Both runs carry 23 steps, so any number above 20 would mean that the older one was told step
  // by step too.
  expect(lines.filter(line => line.includes('[verify]'))).toHaveLength(20);
  expect(lines).toContain('    20. [verify] Step 20 → verify: It works');
  expect(lines).toContain('    (+3 more steps)');
});

test('turns without findings are recalled when there is nothing better', () => {
  // A surface without a name counts as nothing known.
  expect(buildPersistedRecallContext([], mapOf(''))).toBeNull();
  expect(buildJournalRecallBlock([], null)).toBeNull();
  const turn = entry('Look around');
  const journal = `Prior sessions (project journal):\n${renderJournalEntries([turn])}`;
  expect(buildJournalRecallBlock([turn], null)).toBe(journal);
  expect(buildJournalRecallBlock([turn], mapOf('Home'))).toBe(
    `Known application surfaces (from prior sessions):\n- Home (/)\n\n${journal}`,
  );
  // Once one entry has findings, the turn without them is dropped and no journal is added.
  const found = [turn, entry('Test the cart', { summary: 'Fine' })];
  expect(buildJournalRecallBlock(found, null)).toBe(buildPersistedRecallContext(found, null));
});
