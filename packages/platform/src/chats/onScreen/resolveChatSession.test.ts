/*
 * Checks which address wins when the stored config of a chat is matched with that of its project.
 */
import { expect, test } from 'vitest';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { syncSessionConfig } from './resolveChatSession.ts';

const SHOP = 'https://shop.test';
const STAGING = 'https://staging.shop.test';

// The columns after the title are `replacedUrl`, the project's address and the expected result. In
// the first row `replacedUrl` equals the project's address, so the chat keeps STAGING; in the
// second they differ, and in the third there is none.
test.each([
  ['the address that the user named in it', SHOP, SHOP, STAGING],
  ["the project's new address, once that has changed", SHOP, 'https://new.test', 'https://new.test'],
  ["the project's address, where the user named none", undefined, SHOP, SHOP],
])('a chat that is opened again tests %s', (_, replacedUrl, defaultUrl, tested) => {
  const chat = { ...DEFAULT_SESSION_CONFIG, initialUrl: STAGING, replacedUrl };
  const base = { ...DEFAULT_SESSION_CONFIG, initialUrl: defaultUrl };
  expect(syncSessionConfig(chat, base, { defaultUrl, targetType: 'web' }).initialUrl).toBe(tested);
});
