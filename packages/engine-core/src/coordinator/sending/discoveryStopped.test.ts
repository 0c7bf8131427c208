import { expect, test } from 'vitest';
import type { DiscoveredArea, ExplorerResult } from '../../contracts/explorer.ts';
import { buildDiscoveryStoppedSummary } from './discoveryStopped.ts';

const CART: DiscoveredArea = {
  name: 'Cart',
  url: 'https://shop.test/cart',
  description: 'Lists what is bought',
  interactive: [],
  requires_auth: false,
};
const stopped: ExplorerResult = {
  status: 'interrupted',
  summary: 'Half the shop.',
  issues: [],
  discoveredAreas: [
    CART,
    { ...CART, name: '', url: 'https://shop.test/help', description: '', unverified: true },
  ],
};

test.each<[string, Partial<ExplorerResult>, string[]]>([
  [
    'by the user',
    {},
    [
      'Discovery stopped while mapping https://shop.test',
      'User stopped the run before completion after collecting 1 page(s) and 0 finding(s).',
      'Observed pages before stop:',
      '- Cart - https://shop.test/cart: Lists what is bought',
      'Visited (page content not captured):',
      '- https://shop.test/help',
      '',
      'Discovery summary: Half the shop.',
    ],
  ],
  [
    'in circles',
    {
      status: 'blocked',
      discoveredAreas: [],
      attemptedActions: ['Click "Next"'],
      agentInteractionBlock: { target: '"Next"', reason: 'noop-anchor' },
    },
    [
      'Discovery mapped https://shop.test with partial coverage',
      'Exploration auto-stopped after looping on a repeated screen, having collected 0 page(s) and 0 finding(s).',
      expect.stringContaining('could not trigger the interaction on "Next"'),
      'Attempted actions before auto-stop:',
      '- Click "Next"',
      'Unverified scope remains:',
      ...Array(3).fill(expect.stringMatching(/^- /)),
      'No complete pages or findings were observed before the stop.',
    ],
  ],
])('a discovery was stopped %s', (_, how, lines) => {
  const text = buildDiscoveryStoppedSummary('https://shop.test', { ...stopped, ...how });
  expect(text.split('\n')).toEqual(lines);
});
