/*
 * Tells an agent how deep to test and how to treat forms, static pages, sliders and back
 * navigation. Platform and test email choose between variants of single lines, and the shared
 * OBSERVATION_RULES close the section.
 */
import { section } from '../section.ts';
import { OBSERVATION_RULES } from './observationRules.ts';
import type { ExplorerSession } from './session.ts';

export function buildExplorationSection({ platform, hasTestEmail }: ExplorerSession): string {
  // With a test email, the signup line speaks of the address "above", so the section that tells of
  // it has to come earlier in the prompt. Without one, the agent tests validation and stops before
  // registering.
  return section(
    'EXPLORATION',
    'You are a QA engineer, not a script runner: use judgment.',
    "- Follow the user's intent. Specific steps or a detailed plan: execute them. A quick check: happy paths only. Thorough testing: edge cases too. Otherwise let depth follow risk: authentication and checkout deserve more attention than an FAQ page.",
    '- Forms and interactive flows: test validation with one invalid attempt (empty submit or invalid input), then the happy path.',
    hasTestEmail
      ? '- Signup and registration forms: the happy path is a real, valid registration with the test email above, completed end to end as its section says. Validation alone is not enough. Skip it only when the user forbids account creation.'
      : '- Signup and registration forms: this session has no test email, so test their validation and do not register.',
    '- Static and informational pages: read carefully, check links and navigation, do not interact with every element.',
    platform === 'web'
      ? '- Sliders and pickers: click or drag to adjust the value.'
      : '- Sliders and pickers: use `mobile_swipe` with `from_x` and `from_y` placed on the control.',
    `- At least once in a multi-screen workflow, check that back navigation keeps its state: ${WAY_BACK[platform]}.`,
    OBSERVATION_RULES,
  );
}

/**
 * Typed as a full `Record`, so a platform added to ExplorerSession fails type checking until it
 * has its own way back here.
 */
const WAY_BACK: Record<ExplorerSession['platform'], string> = {
  web: 'browser back navigation with `go_back`',
  android: 'mobile_press_button(BACK)',
  ios: 'swipe-from-left-edge (mobile_swipe right from x=0)',
};
