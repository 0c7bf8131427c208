// What a judge is asked about an agent's recent actions.
import type { LoopBreakerDifferential } from '../contracts/guards.ts';
import type { SupervisorActionEntry } from '../contracts/loop.ts';
import { isMobileAction } from '../tools/mobileTools.ts';

/** Judges take what they read for what they see: a browser neither splashes nor restarts. */
const PHONE_RULES = [
  '- Mobile apps, React Native ones above all, often show loading or splash screens for 10-30+ seconds at start-up. Screens that show "Loading...", splash images or blank white screens early in a session are normal. Never BLOCK an agent that is still in that phase.',
  '- Restarting or launching the app (mobile_restart_app, mobile_launch_app) in the first few actions is a reasonable recovery.',
];
/**
 * Sent in each session, after the phone rules if there are any. Two of them speak of marks that
 * describeAction writes into the table, "SKIPPED" and "drainMs", so a change of wording there has
 * to be made here as well.
 */
const RULES = [
  "- Observation actions (screenshots, waits) are checks on the app's state, not failed attempts.",
  '- Actions on different Target values are exploration and forward progress, not repetition. So are odd input, undoing, reloading and other options than the first, which find the defects that the ordinary way does not show.',
  '- A row marked SKIPPED was answered without touching the page. It is evidence neither of progress nor of a stuck app. Do not count skipped rows either way.',
  '- If multiple consecutive actions show drainMs > 2000, the backend is likely slow — suggest `wait` or `exploration_blocked`, not continue.',
  '- Only BLOCK when the agent has taken multiple substantive interactions on the SAME target that clearly failed or produced no progress.',
];

/**
 * Sent only when at least one entry of the log names a tab, since the Tab column is otherwise
 * empty.
 */
const TAB_CONTEXT =
  'Tab context: switch_tab and close_tab manage tabs. Switching to tab2 to check a newly opened page is normal. An agent making many unrelated interactions on tab2 without returning to tab1 may be off-task — consider REDIRECT.';

/**
 * The words offered here have to be those that supervisorAnswer.ts reads, and it reads them only
 * at the very start of an answer. A judge who begins with an explanation has given no verdict:
 * that counts as "continue" in an ordinary evaluation and keeps the stop before a hard one.
 * "abort" is not offered, because it is SameGoalAbortTracker that makes it out of repeated
 * redirects.
 */
const ANSWER_FORM = `Respond with exactly one line — one of:
CONTINUE — agent is on track
REDIRECT <corrective instruction> — agent is off track, provide a specific correction
BLOCK <reason> — agent is hopelessly stuck, stop the session
WRAP_UP <instruction> — agent has done all of its task and only the report is missing`;

/** For sessions whose browser has an extension. */
export const EXTENSION_HINT =
  'The agent is testing a web app with a browser extension, for example a wallet. When the extension shows an unlock or login screen, the agent should enter the password. Never suggest "Forgot password", "Import wallet" or resetting the wallet: it is already set up and only needs to be unlocked.';

/**
 * Puts the sections together with a blank line between them. An optional section is spread from an
 * empty array when it does not apply, so it leaves no gap. The answer form comes last here, but
 * the loop breaker appends its differential check and the telemetry instruction behind it.
 */
export function buildSupervisorPrompt(
  actionLog: readonly SupervisorActionEntry[],
  taskDescription: string,
  hints?: string,
): string {
  // One phone action anywhere in the log is enough. An empty log counts as a browser session and
  // gets no phone rules.
  const isOnPhone = actionLog.some(({ action }) => isMobileAction(action));
  return [
    'You are a QA supervisor monitoring an automated testing agent.',
    `Task: ${taskDescription}`,
    `Recent actions (last ${actionLog.length}):\n${actionTable(actionLog)}`,
    'Evaluate whether the agent is making progress toward the task.',
    ['Important context:', ...(isOnPhone ? PHONE_RULES : []), ...RULES].join('\n'),
    ...(actionLog.some(({ activeTab }) => activeTab) ? [TAB_CONTEXT] : []),
    ...(hints ? [hints] : []),
    ANSWER_FORM,
  ].join('\n\n');
}

/**
 * Lays the log out as a Markdown table, oldest or newest first just as the caller ordered it. An
 * empty log leaves the heading and its divider without rows.
 */
function actionTable(actionLog: readonly SupervisorActionEntry[]): string {
  // The number is the place within this log, starting at 1, and not the step of the run. The cells
  // must keep the order of the headings below; a field that is undefined still takes up its cell,
  // so the later ones do not move to the left.
  const rows = actionLog.map((entry, index) =>
    tableRow([
      String(index + 1),
      describeAction(entry),
      entry.activeTab,
      entry.target,
      entry.intent,
      entry.screen,
    ]),
  );
  // A new column needs a heading, a divider and a cell in each row, all at the same place.
  return [
    '| # | Action | Tab | Target | Intent | Screen |',
    '|---|--------|-----|--------|--------|--------|',
    ...rows,
  ].join('\n');
}

/**
 * Fills the Action cell: the name first, then the drain time, then how the call ended. An entry
 * for click_at with a drainMs of 2400 and no outcome reads "click_at drainMs=2400".
 */
function describeAction(entry: SupervisorActionEntry): string {
  const { action, drainMs = 0, outcome, skipped, skippedReason } = entry;
  // A missing or zero time is left out. Any other is shown, also below the 2000 that the rule on
  // slow backends asks for, and the judge does the comparing.
  const drained = drainMs > 0 ? ` drainMs=${drainMs}` : '';
  // The outcome is shown only for calls that were not skipped. For a skipped one the mark below
  // takes its place, even if the entry carries an outcome.
  if (!skipped) return action + drained + (outcome ? ` [${outcome}]` : '');
  // The reason is optional. run_complete with the reason verify_evidence_required reads
  // "run_complete [SKIPPED — never dispatched: verify_evidence_required]", and without a reason
  // the colon goes too.
  return `${action}${drained} [SKIPPED — never dispatched${skippedReason ? `: ${skippedReason}` : ''}]`;
}

/** Agents write intents freely: a line break or a bar in one would shift the judge's columns. */
function tableRow(cells: (string | undefined)[]): string {
  // Each run of whitespace, line breaks included, becomes one space, and each bar gets a
  // backslash. "Open A | B", a line break and "menu" thus become "Open A \| B menu", which stays
  // in one cell.
  const texts = cells.map((cell = '') => cell.replaceAll(/\s+/g, ' ').replaceAll('|', '\\|'));
  return `| ${texts.join(' | ')} |`;
}

/** Progress never changes a verdict by itself, so the judge is told to keep the two apart. */
export const PROGRESS_TELEMETRY_INSTRUCTION = `After the verdict line, add a second line for progress telemetry only (it must NOT change your verdict). When the task defines countable units and the screenshot lets you count them, output a single JSON object:
{"unit": "<the countable thing>", "done": <how many are complete now>, "total": <the target, or null>, "delta_evidence": "<what on the screen shows the count>"}
Otherwise output the literal: null`;

/** For a judge who has granted an extension before and now has to name what came of it. */
export function buildDifferentialCheckText({ priorProgress }: LoopBreakerDifferential): string {
  // The earlier record goes back to the judge as JSON with the field names that the telemetry
  // instruction asks for, so the old "done" can be held directly against the new one.
  const before = priorProgress
    ? `At the previous consult the tracked task-unit progress was: ${JSON.stringify(priorProgress)}.`
    : 'No countable task-unit progress was extractable at the previous consult.';
  // FIRST and SECOND rely on runModel, which puts the earlier screenshot before the current one;
  // swapping them there would make the judge read progress backwards. Asking for BLOCK when
  // nothing has moved fits the parser, where any word but "continue" keeps the stop.
  return `DIFFERENTIAL CHECK — you already granted this step at least one extension and are being consulted AGAIN. Two screenshots are attached: the FIRST shows the state at the previous consult, the SECOND shows the state now.
${before}
Compare then and now, together with the actions taken between them, and answer CONTINUE ONLY if you can name a CONCRETE task-unit delta: a specific new unit completed since the previous consult (for example, the board went from 12 to 15 sticky notes). In the progress JSON, done must be the current count and delta_evidence must name what changed since the previous screenshot.
If nothing concrete advanced (the two screenshots are effectively identical, a spinner is still spinning, there is no specific newly completed unit), answer BLOCK.`;
}
