// What the user reads when nobody could look around the whole app: how far it came, and how to go on.
import type { DiscoveredArea, ExplorerResult } from '../../contracts/explorer.ts';

export function buildDiscoveryStoppedSummary(targetUrl: string, result: ExplorerResult): string {
  const { issues, summary, discoveredAreas = [] } = result;
  const observed = discoveredAreas.filter(({ unverified }) => !unverified);
  const visited = discoveredAreas.filter(({ unverified }) => unverified);
  const collected = `${observed.length} page(s) and ${issues.length} finding(s)`;
  const isEmpty = observed.length + issues.length === 0;
  return [
    ...describeEnd(targetUrl, result, collected),
    ...list('Observed pages before stop:', observed.map(formatDiscoveryStoppedArea)),
    ...list('Visited (page content not captured):', visited.map(formatDiscoveryStoppedArea)),
    ...list(
      'Observed findings before stop:',
      issues.map(({ title, description }) => title || description),
    ),
    ...(isEmpty ? ['No complete pages or findings were observed before the stop.'] : []),
    ...(!isEmpty && summary && result.status !== 'error' ? ['', `Discovery summary: ${summary}`] : []),
  ].join('\n');
}

function describeEnd(targetUrl: string, result: ExplorerResult, collected: string): string[] {
  const partial = `Discovery mapped ${targetUrl} with partial coverage`;
  switch (result.status) {
    case 'interrupted':
      return [
        `Discovery stopped while mapping ${targetUrl}`,
        `User stopped the run before completion after collecting ${collected}.`,
      ];
    case 'blocked':
      return [
        partial,
        `Exploration auto-stopped after looping on a repeated screen, having collected ${collected}.`,
        ...describeLoop(result),
      ];
    default:
      return [
        partial,
        `Exploration broke off after collecting ${collected}: ${result.summary}`,
        'Reply "continue" to go on.',
      ];
  }
}

const describeLoop = ({ agentInteractionBlock, attemptedActions = [] }: ExplorerResult): string[] => [
  ...(agentInteractionBlock
    ? [
        `Note: the agent could not trigger the interaction on ${agentInteractionBlock.target} — its repeated clicks did not actuate an interactive control, so this is an agent-side interaction limitation, not a confirmed page freeze.`,
      ]
    : []),
  ...list('Attempted actions before auto-stop:', attemptedActions),
  ...list('Unverified scope remains:', [
    'Controls that did not move beyond the current screen were left unverified.',
    'If this app is behind authentication or onboarding gates, sign in / add credentials and rerun with a focused scope.',
    'If controls are expected to stay on this screen (filters/modals), run a narrower task and re-check those controls one by one.',
  ]),
];

const list = (heading: string, entries: readonly string[]): string[] =>
  entries.length > 0 ? [heading, ...entries.map(entry => `- ${entry}`)] : [];

const formatDiscoveryStoppedArea = ({ name, url, description }: DiscoveredArea): string =>
  [[name, url].filter(Boolean).join(' - '), description].filter(Boolean).join(': ');
