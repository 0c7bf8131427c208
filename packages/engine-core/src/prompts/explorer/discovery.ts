/*
 * Holds two fixed prompt sections for a run that maps an app: what the agent must leave alone, and
 * the shape in which it lists what it saw. Both are built once, while the module loads, and depend
 * on no session. They belong together: the first asks for `discoveredAreas` in the final report,
 * the second defines the fields of its entries.
 */
import { section } from '../section.ts';

/** A submitted form would use up the one address with which another agent is to register later. */
export const DISCOVERY_MODE_PROMPT = section(
  'DISCOVERY MODE — NO STATE-CHANGING ACTIONS',
  'This run maps the surface of the app. It does not test it.',
  '- Do not submit a signup, login, checkout, contact, subscribe or any other state-changing form, even when you have an email address or credentials for it. Note that the form exists and which fields it has, and move on. A dedicated agent submits it after the user has approved the scope; a submission here would make its registration fail.',
  '- A signup or login gate is a normal result of mapping, not a failure. When it blocks the way to everything else, finish and list it in `discoveredAreas`: do not call `exploration_blocked`, and never submit the form to "see what happens".',
  '- Before you leave a page, call `log_observation` with `purpose="context_only"` and say what the page holds.',
  'For discovery runs, include discoveredAreas in assistant_v2_report with real URLs and page descriptions.',
);

/**
 * One entry stands for one visited page, so a login page that stopped the agent is listed too. The
 * field names are spelled here as the agent is to write them in `assistant_v2_report`.
 */
export const DISCOVERED_AREAS_PROMPT = section(
  'DISCOVERED AREAS',
  '`discoveredAreas` has one entry per visited page:',
  '- `name`: a short area name such as "Pricing" or "Login"',
  '- `url`: the real URL from the browser, not a guess',
  '- `description`: what the page holds',
  '- `interactive`: up to 10 key elements you saw (buttons, form fields, toggles), no navigation links, no footer',
  '- `requires_auth`: whether the page required login',
  'A `draftTestCase` of this run is a smoke plan: it opens the main pages and verifies that they load.',
);
