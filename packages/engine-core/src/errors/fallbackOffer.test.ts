import { expect, test } from 'vitest';
import {
  buildAssistantV2FallbackOffer,
  buildCloudCliFallbackCommand,
  classifyAssistantV2Fallback,
} from './fallbackOffer.ts';

test.each([
  ['loopback', 'unreachable_connect', true, undefined],
  ['private', 'unreachable_dns', false, 'target_unreachable_from_engine'],
  ['public', 'unreachable_dns', false, undefined],
  ['public', 'unreachable_tls', false, 'target_unreachable_from_engine'],
  ['public', 'unknown', true, 'provider_region_unsupported'],
  ['public', 'unknown', false, undefined],
] as const)(
  'a %s target that is %s (region refused: %s) gets the offer %s',
  (targetHostKind, engineReachability, providerRegionUnsupported, reason) => {
    const input = {
      targetUrl: 'https://shop.test',
      targetHostKind,
      engineReachability,
      providerRegionUnsupported,
    };
    expect(classifyAssistantV2Fallback(input)?.reason).toBe(reason);
  },
);

test.each([
  ['http://10.0.0.2:3000/a_b-c.html', 'http://10.0.0.2:3000/a_b-c.html'],
  ['https://shop.test/?a=1&b=2#top', '"https://shop.test/?a=1&b=2#top"'],
  ['https://shop.test/$(rm)/`id`/"!\\\n', '"https://shop.test/%24(rm)/%60id%60/%22%21%5C%0A"'],
])('%s is safe to paste into a shell', (targetUrl, word) => {
  expect(buildCloudCliFallbackCommand({ engineUrl: '  ', targetUrl, testPlanId: 'plan_1' })).toBe(
    `zorvanta run --plan-id plan_1 --url ${word}`,
  );
});

test('an offer carries what the chat screen shows', () => {
  const decision = { reason: 'provider_region_unsupported', targetHostKind: 'public' } as const;
  const engineUrl = 'https://engine.test';
  expect(buildAssistantV2FallbackOffer({ decision, engineUrl, targetUrl: 'https://shop.test' })).toEqual({
    ...decision,
    engineUrl,
    targetUrl: 'https://shop.test',
    testPlanId: null,
    cliCommand: 'zorvanta run --engine https://engine.test --url https://shop.test',
    reasonHumanReadable: expect.stringContaining('in the current region'),
  });
});
