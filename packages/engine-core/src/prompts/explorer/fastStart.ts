import { OBSERVATION_RULES } from './observationRules.ts';
import type { ExplorerSession } from './session.ts';

/** The rules of an agent that is to begin at once, in place of all sections about its work. */
export function buildFastStartRules({ platform, isDiscoveryRun }: ExplorerSession): string {
  const url = platform === 'web' ? 'URL or scope. Never guess hidden URLs.' : 'scope.';
  return [
    'Rules:',
    `- Stay within the requested ${url}`,
    '- Report a real bug with `report_issue` before you finish.',
    '- Finish with `assistant_v2_report`, not with plain text.',
    ...(isDiscoveryRun ? [] : TESTING_RULES),
    '',
    '',
  ].join('\n');
}

const TESTING_RULES = [
  '- Blocked by authentication or a CAPTCHA: call `exploration_blocked`. When your task needs a code that only the user has: call `ask_user`.',
  OBSERVATION_RULES,
  '- Prefer the happy path first, then one high-value edge case if relevant.',
  '- Try an unresponsive element twice before you report it.',
];
