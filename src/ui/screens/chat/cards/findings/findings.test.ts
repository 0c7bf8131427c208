/*
 * Checks the logic behind the findings card without drawing anything: the verdict that remains
 * after issues were dismissed or resolved, the proposals for the next test, the evidence chips and
 * the binding of short words. Small builders supply complete data, and a case overrides just what
 * it is about. Dismissed and resolved issues are told to shownVerdict by functions, so no store is
 * needed.
 */
import { type FindingsCheckpointData, type FindingsIssue, shownVerdict } from '@zorvanta/engine-core';
import type { ChatMessage, ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { describe, expect, test } from 'vitest';
import { bindShortWords } from '../../../../kit/bindShortWords.ts';
import { buildEvidenceChips } from './evidenceChips.ts';
import { buildNextSteps, readCircumstances } from './nextSteps.ts';

const issue = (fields: Partial<FindingsIssue> = {}): FindingsIssue => ({
  id: 'i1',
  title: 'The total is wrong',
  description: '',
  severity: 'high',
  hasScreenshot: false,
  repro_steps: [],
  ...fields,
});

/**
 * Has two issues of high severity unless told otherwise. The fields are spread last and not merged
 * deeply: a verdict given there replaces the whole one, which is why such cases name the
 * recommendation twice.
 */
const findings = (
  recommendation: FindingsCheckpointData['verdict']['recommendation'],
  fields: Partial<FindingsCheckpointData> = {},
): FindingsCheckpointData => ({
  verdict: { recommendation, rationale: 'Because.', not_tested: [] },
  tested_areas: [{ name: 'Cart', status: 'issues_found' }],
  reported_issues: [issue(), issue({ id: 'i2' })],
  ...fields,
});

/**
 * Lacks a recommendation, so it makes a full verdict only when spread beside one.
 */
const notTested = { rationale: 'Because.', not_tested: [{ area: 'Account', reason: 'No password' }] };

// Dismissing the issues clears a verdict only where nothing else is in doubt. An untested area,
// one tested in part, or an issue with verification_unsatisfied leaves it inconclusive. With no
// issue reported there was nothing to dismiss, so do_not_ship stands.
describe('a verdict after all issues were dismissed', () => {
  test.each([
    ['turns to the good', findings('do_not_ship'), 'ship'],
    ['stays unclear', findings('inconclusive'), 'inconclusive'],
    [
      'becomes unclear with an untested area',
      findings('do_not_ship', { verdict: { recommendation: 'do_not_ship', ...notTested } }),
      'inconclusive',
    ],
    [
      'becomes unclear with an area that no agent got through',
      findings('conditional_ship', { tested_areas: [{ name: 'Cart', status: 'partial' }] }),
      'inconclusive',
    ],
    [
      'becomes unclear when an issue doubted the test itself',
      findings('do_not_ship', { reported_issues: [issue({ risk_path: 'verification_unsatisfied' })] }),
      'inconclusive',
    ],
    ['stays as it is without any issue', findings('do_not_ship', { reported_issues: [] }), 'do_not_ship'],
  ])('%s', (_, data, expected) => {
    expect(shownVerdict(data, () => true).recommendation).toBe(expected);
  });

  const WORDS = 'All reported issues were dismissed. Nobody can pay.';
  test.each([
    ['needs attention', {}, 'conditional_ship'],
    ['holds the release back', { is_held_back: true } as const, 'do_not_ship'],
  ])('with another reason against a release it %s', (_, more, recommendation) => {
    // The other concern outlives the dismissals: its sentence follows the fixed one in the
    // rationale, and is_held_back makes the difference between conditional_ship and do_not_ship.
    const verdict = { ...findings('do_not_ship').verdict, other_concerns: 'Nobody can pay.', ...more };
    const shown = shownVerdict(findings('do_not_ship', { verdict }), () => true);
    expect(shown).toMatchObject({ recommendation, rationale: WORDS });
  });
});

describe('a verdict after one of two issues was dismissed', () => {
  const typo = issue({ id: 'i2', title: 'Typo', severity: 'low' });
  test.each([
    ['the severe one', 'i1', 'conditional_ship', 'An issue was found: Typo.'],
    ['the small one', 'i2', 'do_not_ship', 'A blocking issue was found: The total is wrong.'],
  ])('stands on the other one alone: %s', (_, dismissed, recommendation, rationale) => {
    const data = findings('do_not_ship', { reported_issues: [issue(), typo] });
    // The severity of what is left decides. Without i1 there is just the low typo, which gives
    // conditional_ship; without i2 the high one still blocks.
    const shown = shownVerdict(data, ({ id }) => id === dismissed);
    expect(shown).toMatchObject({ recommendation, rationale });
  });

  test('is no worse for an earlier one than beside a clean test', () => {
    // Its severity is high by default, and still it gives conditional_ship once i1 is dismissed,
    // because it is carried over from before.
    const old = issue({ id: 'i2', title: 'Nobody can pay', carriedForward: true });
    const data = findings('do_not_ship', { reported_issues: [issue(), old] });
    expect(shownVerdict(data, ({ id }) => id === 'i1')).toMatchObject({
      recommendation: 'conditional_ship',
      rationale: expect.stringMatching(/^Still open from earlier, .*: Nobody can pay\.$/),
    });
  });

  test.each([
    ['the severe one', ['i1'], 'An issue was found: Typo. Resolved since: The total is wrong.'],
    [
      'both',
      ['i1', 'i2'],
      'Resolved since: The total is wrong (and 1 more). The rest was tested before that.',
    ],
  ])('needs attention once %s was resolved, as nobody has tested the app since', (_, resolved, rationale) => {
    const data = findings('do_not_ship', { reported_issues: [issue(), typo] });
    // Nothing is dismissed here; the third argument names the resolved issues. Even with both
    // resolved the result is conditional_ship, whereas dismissing them all can lead to ship.
    const shown = shownVerdict(
      data,
      () => false,
      ({ id }) => resolved.includes(id),
    );
    expect(shown).toMatchObject({ recommendation: 'conditional_ship', rationale });
  });

  test('is the same as long as none was', () => {
    const data = findings('do_not_ship');
    // toBe asks for the very same object, so an untouched verdict has to be handed back and not
    // rebuilt.
    expect(shownVerdict(data, () => false)).toBe(data.verdict);
  });
});

const message = (id: string, actionArgs: Record<string, unknown>): ChatMessage => ({
  id,
  sessionId: 'chat',
  role: 'model',
  timestamp: 0,
  actionName: 'present_checkpoint',
  actionArgs,
});
/**
 * The text doubles as the id, so a conversation must not contain the same text twice.
 */
const said = (text: string): ChatMessage => ({
  id: text,
  sessionId: 'chat',
  role: 'user',
  timestamp: 0,
  text,
});

describe('what to test next', () => {
  // Cart is the tested area, which leaves Search and Orders from the scope. The request stands
  // before the card and "mobile" after it: what is said after the card must not count, or the
  // mobile proposal would be missing from the first case.
  const stepsAfter = (request: string, data: Partial<FindingsCheckpointData>, config?: SessionConfig) => {
    const areas = ['Cart', 'Search', 'Orders'].map(name => ({ name, url: 'https://shop.test/' }));
    const card = message('card', { type: 'findings', title: '', data: findings('ship', data) });
    const messages = [
      said('Test the shop'),
      message('scope', { type: 'scope', title: '', data: { areas } }),
      said(request),
      card,
      said('mobile'),
    ];
    const session = config ? ({ config } as ChatSession) : null;
    const { data: shown } = card.actionArgs as unknown as { data: FindingsCheckpointData };
    return buildNextSteps(shown, readCircumstances(card, messages, session, false)).map(({ label }) => label);
  };
  const OTHERS = 'Test other areas: Search, Orders';
  const MOBILE = 'Test same on mobile resolution';

  // In the last case the question is no test, and Search is already among the other areas, so both
  // suggestions drop out. The one on the responsive menu takes the place of the mobile proposal.
  test.each<[string, Partial<FindingsCheckpointData>, string[]]>([
    ['Go', {}, [OTHERS, MOBILE]],
    ['Go, at 390 px', {}, [OTHERS]],
    ['Test the login', {}, [OTHERS, MOBILE, 'Test with your own test account']],
    [
      'Go',
      { has_auth_surface: true, hasExistingCredentials: true },
      [OTHERS, MOBILE, 'Re-run signed in with the saved login'],
    ],
    ['Go', { has_auth_surface: true, hasExistingCredentials: true, was_signed_in: true }, [OTHERS, MOBILE]],
    [
      'Go',
      {
        suggestions: [
          { type: 'ask', text: 'Is the price final?' },
          { type: 'test', text: 'Test the Search area next' },
          { type: 'test', text: 'Test the responsive menu' },
        ],
      },
      [OTHERS, 'Test the responsive menu'],
    ],
  ])('after "%s" with %j', (request, data, expected) => {
    expect(stepsAfter(request, data)).toEqual(expected);
  });

  test('a phone needs no test of another width', () => {
    expect(stepsAfter('Go', {}, { platform: 'mobile' } as SessionConfig)).toEqual([OTHERS]);
  });
});

test('evidence shows each failed request and error once', () => {
  // The statuses stand on both sides of the limits: 200 and 399 count as accepted, 199 and 400 as
  // refused. Both "Oops" errors become one chip.
  const write = (status: number) => ({ method: 'POST', url: '/cart', status, durationMs: 5 });
  const events = {
    recentWrites: [199, 200, 399, 400].map(write),
    consoleErrors: [{ text: 'Oops' }, { text: 'Oops' }],
  };
  const chips = buildEvidenceChips({
    capturedAt: 0,
    actions: [{ timestamp: 0, toolName: 'click_at', events }],
  });
  expect(chips.map(({ detail }) => detail)).toEqual(['199 · 5ms', '400 · 5ms', 'Oops']);
});

test('short words stay with the word after them', () => {
  // A no-break space follows each short word, even "in" right after a bracket. "dear" is long
  // enough to keep its ordinary space.
  expect(bindShortWords('a b c dear (in time)')).toBe('a\u00a0b\u00a0c\u00a0dear (in\u00a0time)');
});
