/*
 * States the agent's purpose in one section, naming browser or mobile tools by platform. A
 * discovery run returns early with a single mapping line, so it is offered no testing, question or
 * test-plan work.
 */
import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

export function buildGoalSection({ platform, isDiscoveryRun }: ExplorerSession): string {
  const tools = platform === 'web' ? 'browser tools' : 'mobile device tools';
  if (isDiscoveryRun) return section('GOAL', `Map the app under test via ${tools}.`);
  return section(
    'GOAL',
    `Assist with QA tasks via ${tools}:`,
    '- Exploration or verification: interact with the controls, test edge cases, report findings and draft a test plan.',
    '- Questions: explore if needed, then answer.',
    '- Test-plan requests: create or modify the draft.',
  );
}
