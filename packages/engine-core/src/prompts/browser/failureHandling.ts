/*
 * Assembles the long prompt section on failures: waiting, missed clicks, controls that do not
 * react, application errors, dead pages and form elements. `getFailureHandlingPrompt` puts
 * constant text blocks in order, drops those that need a screenshot when the agent has none, and
 * takes the form rules from `formElementRules`. One block, the advice on wait timeouts, is
 * computed for each call because it depends on a feature flag as well as on the view.
 */
import { clickEffectSignalEnforced } from '../../featureFlags.ts';
import { section } from '../section.ts';
import { formElementRules } from './formElements.ts';

/**
 * Left out, the flag counts as false, so callers get the wording for agents with screenshots
 * unless they ask for the other.
 */
interface FailureHandlingOptions {
  /** The agent gets no screenshots, so it neither sees where a click went nor clicks by coordinates. */
  snapshotOnly?: boolean;
}

/** How to tell a slow page, a missed click and a broken control apart, and how to operate form elements. */
export function getFailureHandlingPrompt(
  platform?: string,
  { snapshotOnly = false }: FailureHandlingOptions = {},
): string {
  // Two blocks are left out by passing false in their place: missed clicks, which compares the red
  // circle with the target, and text selection, which is noticed by its blue highlight and asks
  // for a screenshot. The order goes from waiting to reporting, so that a slow page is ruled out
  // before a control is called broken.
  return section(
    'FAILURE HANDLING',
    'After each action, verify the outcome matches your intent.',
    '',
    'TIMING & WAITING',
    WRITE_IN_FLIGHT,
    `- ${WAIT_TIMEOUT_GUIDANCE({ snapshotOnly })}`,
    '',
    !snapshotOnly && MISSED_CLICKS,
    UNRESPONSIVE_CONTROLS,
    '',
    APPLICATION_ERRORS,
    '',
    NAVIGATION_FAILURES,
    '',
    'General failures:',
    !snapshotOnly && TEXT_SELECTION,
    GENERAL_FAILURES,
    '',
    'FORM ELEMENT INTERACTIONS',
    formElementRules(platform),
  );
}

/** The click effect is known only where it is enforced; without it, advice to click again could do harm. */
export function WAIT_TIMEOUT_GUIDANCE({ snapshotOnly = false }: FailureHandlingOptions = {}): string {
  const view = snapshotOnly ? 'page snapshot' : 'screenshot';
  // The flag is read at every call, so the wording can differ between two calls. Where it is on,
  // the agent may repeat the action once, as a control can be painted before it reacts; where it
  // is off, it must not repeat the click and the wait. The caller adds the leading dash of the
  // list.
  return clickEffectSignalEnforced()
    ? `If wait_for_element times out, do not blindly repeat the same wait. Inspect the ${view} first. If the wait was checking the result of an action you just performed, that action may not have taken effect: a control can be painted before it is interactive, for example on a page still hydrating after navigation. Re-perform the action ONCE and re-observe. Otherwise the page likely loaded with different text: proceed, or report_issue if blocked.`
    : `If wait_for_element times out, do NOT retry the same click+wait. The page likely loaded with different text. Inspect the ${view} and proceed, or report_issue if blocked.`;
}

/**
 * Comes before all advice to click again, since a second click during a pending write achieves
 * nothing and uses up retries.
 */
const WRITE_IN_FLIGHT = `- Do not click again while the page loads or a previous click is still writing to the server. Signs of a write in flight: \`pendingRequests\` in the last tool result holds a URL of the app; status is ok, but \`url\` and page are unchanged; a spinner or progress bar.
- Then call \`wait_for_element\` on the expected next screen, or \`wait\` 2 seconds, and observe again. Re-clicking the same button while a write is in flight is a no-op for the user and burns retry budget.`;

/**
 * The example follows the rule: from y 24 to y 40 is 16 units down, within the 15 to 30 asked for,
 * and x stays at 481 because only the height was off. The text ends in a line break of its own,
 * which goes away with the block for agents without screenshots.
 */
const MISSED_CLICKS = `Click/tap failures:
- A click by coordinates without the expected result may have missed. Compare the red circle with the real position of the target. Circle above the target: increase y. Circle left of it: increase x. Retry with DIFFERENT coordinates, 15-30 units toward the target's center.
- Example: the click at (481, 24) landed above the button. Right: retry at (481, 40). Wrong: (481, 24) again.
`;

/**
 * The steps run from harmless to broken. A disabled control or a form held back by the browser is
 * expected behavior, so it is ruled out first; a report follows only after a wait and one more
 * try.
 */
const UNRESPONSIVE_CONTROLS = `Form submission verification:
- After clicking Submit, Send or Save, always check that the page state changed: success message, redirect, loading spinner, confirmation dialog, toast or a reset form. The absence of error is NOT proof of success.
- When this or any other control seems to do nothing:
  1. Look at \`clickTarget\` in the result. If \`disabled\`, \`nativeDisabled\`, \`ariaDisabled\` or \`inert\` is true, the click was expected to do nothing: satisfy the listed \`unmetRequiredFields\` or other prerequisites. It is broken only if it stays disabled once it has all that it needs. If \`isHeldBack\` is true, the browser did not send the form because of these fields and says so in a bubble that you cannot see: this is correct, too.
  2. Wait 2-3 seconds and observe again. Text listed under "[Between screenshots]" in the page snapshot appeared and vanished in the meantime: it counts as feedback.
  3. Still no change: use the control ONE more time.
  4. Still none: the control is broken. Call \`report_issue\` with category logical and severity high.`;

/**
 * Here the application did answer, with an error, so the extra try granted to a silent control
 * does not apply.
 */
const APPLICATION_ERRORS = `Application errors:
- Application errors are issues to REPORT, not puzzles to debug. On an error after valid input, an "Error, try again" or a server error, call \`report_issue\` at once with category logical and severity high.
- Do not retry the form with other values, refresh the page to clear the error, or visit other pages to see whether the error is app-wide.
- A validation message after invalid input is correct behavior, not an error.`;

/**
 * The category depends on who is at fault: the app for its own dead link, the environment for a
 * site that cannot be reached.
 */
const NAVIGATION_FAILURES = `Navigation failures (404, error pages):
- Call \`report_issue\`: category logical when the app itself links to the missing page, environment when the site or an outside service cannot be reached.
- Do not attempt alternative navigation to find the page. Never guess URLs or paths such as "/admin", "/api" or "/dashboard": open only what the page links to or the user gave you.`;

const TEXT_SELECTION =
  '- Unexpected text selection (blue highlights over headings, labels or body text): an earlier action hit the wrong element. Press Escape with `key_combination` and take a fresh `screenshot`. Type nothing before that: typing would replace the selected text.';

const GENERAL_FAILURES = `- Verify each prerequisite before you build on it, e.g. the login before an admin area.
- When an action fails, never silently switch to another one.
- After reporting an issue, go on with what still works. Call \`exploration_blocked\` only when you cannot continue the task, and never before the issue behind it is reported.`;

/**
 * Built once while the module loads, for an agent with screenshots and without a given platform.
 * It has to stay below the text constants, which cannot be read before their own lines have run.
 * The feature flag is also read at that moment, so a later change of it does not show here; call
 * the function where that matters.
 */
export const FAILURE_HANDLING_PROMPT = getFailureHandlingPrompt();
