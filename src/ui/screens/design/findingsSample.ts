/*
 * Builds the data of a findings checkpoint for each verdict that the sandbox offers. The list of
 * verdicts is the source of both the buttons and the type, and that type selects the rationale and
 * decides whether issues are reported. The issues and steps are shared between the results, so
 * changing them in one place would change them for every verdict.
 */
import type { FindingsCheckpointData, FindingsIssue, TestedArea } from '@zorvanta/engine-core';

export const VERDICTS = [
  { value: 'ship', label: 'No blockers' },
  { value: 'ship_with_known_risks', label: 'Needs attention' },
  { value: 'do_not_ship', label: 'Blockers found' },
] as const;

type Recommendation = (typeof VERDICTS)[number]['value'];

/**
 * The Record type asks for a text per verdict, so a new entry in VERDICTS does not compile until
 * it has one here.
 */
const RATIONALES: Record<Recommendation, string> = {
  ship: 'All tested flows work as expected — no blocking issues found.',
  ship_with_known_risks:
    'The core pages load, but two server errors and a broken link block key application flows.',
  do_not_ship:
    'The online application flow is fully blocked: the form page returns a 500 and the instructions link 404s.',
};

/**
 * Each way to reproduce an issue starts on the home page, so callers give only the steps after
 * that.
 */
const issue = (
  id: string,
  severity: FindingsIssue['severity'],
  title: string,
  description: string,
  ...steps: string[]
): FindingsIssue => ({
  ...{ id, severity, title, description, hasScreenshot: false },
  repro_steps: ['Open the home page', ...steps],
});

/**
 * The last two share title and description and differ in id, severity and steps, so only the id
 * tells them apart reliably.
 */
const ISSUES = [
  issue(
    'iss-1',
    'high',
    'Broken link: "Інструкція" (Instructions)',
    'The link on the page for applicants leads to a page that does not exist.',
    'Click "Заявникам" (For applicants)',
    'Click "Інструкція" (Instructions)',
    'The page says "404"',
  ),
  issue(
    'iss-2',
    'medium',
    'Server error: the application form',
    'The page of the form answers with an error of the server.',
    'Click "Подати заяву" (Apply)',
    'The page says "500"',
  ),
  issue(
    'iss-3',
    'low',
    'Server error: the application form',
    'The page of the form answers with an error of the server.',
    'Open the menu',
    'Click "Подати заяву" (Apply)',
    'The page says "500"',
  ),
];

/**
 * The order matters, as one area takes only the first six: one setup, two actions and three
 * checks, ending with the only step that has criteria. The other area takes all nine.
 */
const STEPS: NonNullable<TestedArea['draft_steps']> = [
  { type: 'setup', text: 'Open the home page' },
  { type: 'action', text: 'Click "Заявникам" (For applicants)' },
  { type: 'action', text: 'Go back to the home page' },
  { type: 'verify', text: 'The search field is there' },
  { type: 'verify', text: 'The footer names an address' },
  {
    type: 'verify',
    text: 'The button says "Подати заяву" (Apply)',
    criteria: [{ check: 'Label text matches exactly', strict: true }],
  },
  { type: 'action', text: 'Search for "status"' },
  { type: 'verify', text: 'At least one result is listed' },
  { type: 'verify', text: 'Each result has a title' },
];

/**
 * Only "ship" reports no issues. The two other verdicts report the same three and differ in
 * recommendation and rationale; the tested areas and the gaps are the same for all.
 */
export const findingsSample = (recommendation: Recommendation): FindingsCheckpointData => ({
  reported_issues: recommendation === 'ship' ? [] : ISSUES,
  tested_areas: [
    {
      name: 'Smoke: Discovery',
      status: 'partial',
      draft_steps: STEPS.slice(0, 6),
      coverage_not_tested: ['Application form submission', 'Status tracking with a real application ID'],
    },
    { name: 'Home Page', status: 'clean', draft_steps: STEPS },
  ],
  verdict: {
    recommendation,
    rationale: RATIONALES[recommendation],
    not_tested: [{ area: 'Checkout / payment', reason: 'Requires a signed-in account.' }],
  },
});
