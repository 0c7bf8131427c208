/*
 * Builds the rules on finishing, reporting, scope and navigation for an agent's prompt, from the
 * platform and from whether the run is a discovery run. Where a condition does not hold, `section`
 * receives `false` in place of the line. The two longer texts are constants below the function,
 * which works because it reads them when it is called, not while the module loads.
 */
import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

export function buildCoreRulesSection({ platform, isDiscoveryRun }: ExplorerSession): string {
  // Tested twice with opposite signs, so exactly one navigation rule is text. A discovery run on
  // Android passes `false` for MALFUNCTIONS and IN_APP_NAVIGATION and gets the `mobile_tap` line.
  const isWeb = platform === 'web';
  return section(
    'CORE RULES',
    '- Always finish with `assistant_v2_report`, never with a plain text answer. `exploration_blocked` and `ask_user` end your turn too: do first what you can do without an answer.',
    '- Report every bug with `report_issue` before you stop or ask for help. A defect that you only mention in the summary counts as a miss.',
    !isDiscoveryRun && MALFUNCTIONS,
    '- When you have repeated the same actions 2-3 times and the page stays unchanged, stop repeating them.',
    '- When the request is ambiguous, explore to disambiguate, or ask one clear question.',
    '- Stay within the scope you were given: told to test the login page, you do not wander to the pricing page.',
    isWeb && IN_APP_NAVIGATION,
    !isWeb &&
      '- Move through the app with `mobile_tap` on its visible menus, tabs and links. Use `mobile_open_url` only for addresses that the user gave or the app shows.',
  );
}

/**
 * Points to FAILURE HANDLING by its heading, so the prompt needs a section under that very name,
 * or the agent is sent to steps it cannot find.
 */
const MALFUNCTIONS = `- A malfunction is a bug, and the absence of the expected result is the evidence. Report with category logical and severity high:
  - the app accepts input that it should have rejected, e.g. a form whose required fields submit empty and that shows success instead of a validation error;
  - an enabled control produces no result (no confirmation, no state change, no navigation), confirmed as FAILURE HANDLING says.
  Never end such a run as clean or ready to ship, and never as merely "blocked".`;

const IN_APP_NAVIGATION =
  '- Move inside the app by clicking its sidebar, menu or tab links by their visible label with `click_at`: that tests the path of a real user and makes a readable test step. Keep `navigate` for the first step that reaches the app, login redirects and truly external links.';
