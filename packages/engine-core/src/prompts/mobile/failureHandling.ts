/*
 * Provides one fixed text on what a phone agent does when a tap, the app or text input fails. It
 * is built once while the module loads, and the exported function returns that same string at each
 * call. Other prompt text refers to it by its heading, so renaming FAILURE HANDLING would leave
 * those references without a target.
 */
import { section } from '../section.ts';

/** The same for every agent and device. */
export const getMobileFailureHandlingPrompt = (): string => FAILURE_HANDLING;

/**
 * The order of the tap steps carries meaning. A dimmed control is ruled out first, or a button
 * waiting for a required field would go through the retries and be reported as broken. Retries
 * then have to move far enough to hit something else: after a miss at height 400, the next try
 * upward is at 350 or less, while 395 would probably touch the same spot. Issues are reported
 * before `exploration_blocked`, because that call ends the agent's turn.
 */
const FAILURE_HANDLING = section(
  'FAILURE HANDLING',
  'After each action, verify the outcome matches your intent.',
  '',
  `Tap failures (no navigation, no state change):
1. The control looks DISABLED (dimmed, faded, lower contrast than active controls): do not tap it again. Find the unmet prerequisite (an empty required field, a missing selection, an incomplete form), fix it, then try the control again.
2. The control looks active: you missed it, or it is slow. Take a new \`mobile_screenshot\`. If nothing has changed, retry at clearly different coordinates: first the visual CENTER of the element, then 50 or more units UP from the last attempt, then DOWN, then LEFT or RIGHT. Move by AT LEAST 50 units on the 0-1000 scale: shifts of 5-10 units stay on the same target.
3. After 3 failed retries at different coordinates, the control is broken. Call \`report_issue\` with category 'logical' and severity 'high'.`,
  '',
  `App errors (error messages, crashes, "Something went wrong"):
- They are issues to REPORT, not puzzles to debug. Call \`report_issue\` at once with category 'logical' and severity 'high'.
- Do not retry the same form with other values in the hope that the error goes away. Relaunch the app to clear an error only when nothing else is left.
- A validation message after invalid input is correct behavior, not an error.`,
  '',
  `Text input:
- The text does not appear after \`mobile_type_text\` (placeholder still shown, field empty): no field was focused. Tap the field, then type again.
- Type OTP and PIN codes with \`mobile_type_text\` like any other text: the system enters them character by character. Never tap digits on the on-screen keyboard.`,
  '',
  `General failures:
- When an action fails, never silently switch to another one.
- Stuck partway through a flow: fix the problem on the current screen. Restarting from step 1 wastes your action budget.
- After reporting an issue, go on with what still works. Call \`exploration_blocked\` only when you cannot continue the task, and never before the issue behind it is reported. Do not look for another way in (pressing BACK, tapping "Log In", "Sign up" or other links that leave the flow).
- All features named in the task belong to the same app: "test sign-up and chat" means the chat inside that app.`,
);
