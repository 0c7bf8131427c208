/*
 * Checks how a conversation's first look at the browser is chosen and worded: by navigating to an
 * address from the message or the memory, or by a screenshot of the page as it stands. A helper
 * runs the resolver on a fake browser and hands back the requested action, its address and the
 * text for the agent. The texts are mostly compared whole, because agents take them apart by
 * lines.
 */
import { expect, test } from 'vitest';
import { getPlatformInfo } from '../ground/hostPlatform.ts';
import { fakeBrowser } from './agent.fixture.ts';
import { type InitialBrowserStateOptions, resolveInitialBrowserState } from './initialBrowserState.ts';

/**
 * Built from the machine that runs the tests, so the expected texts hold on any system.
 */
const OS = `OS: ${getPlatformInfo().osName}`;

/**
 * `options` replaces single inputs of the resolver, and `page` adds to what the fake browser
 * answers, whose address ends in a slash unless a test says otherwise.
 */
async function start(options: Partial<InitialBrowserStateOptions>, page = {}) {
  const { browser, requests } = fakeBrowser({ url: 'https://shop.test/', ...page });
  const { contextText } = await resolveInitialBrowserState({
    computerUseService: browser,
    sessionId: 'session-1',
    config: { model: 'test:model', screenWidth: 1280, screenHeight: 720 },
    projectId: 'project-1',
    sourceText: '',
    memoryItems: [],
    isFirstMessage: true,
    sourceLabel: 'message',
    logPrefix: 'ExplorerRuntime',
    ...options,
  });
  // Holds for both ways: opening an address already shows the page, so no second look may follow.
  expect(requests).toHaveLength(1);
  expect(requests[0]?.config.projectId).toBe('project-1');
  expect(requests[0]?.args.beginsTurn).toBe(true);
  return { asked: [requests[0]?.action, requests[0]?.args.url], contextText };
}

test('the first message opens the address that it names, and shows the page', async () => {
  // The bracket and the full stop must not become part of the address. The browser then answers
  // with a slash at the end, and as the comparison is by exact text, that counts as a redirect.
  const { asked, contextText } = await start(
    { sourceText: 'Test (https://shop.test).' },
    { aiSnapshot: '- main' },
  );
  expect(asked).toEqual(['navigate', 'https://shop.test']);
  expect(contextText).toBe(
    `[Auto-navigated to: https://shop.test (from message)]\n[Redirected to: https://shop.test/]\n${OS}\nPage snapshot:\n- main\n`,
  );
});

test('what fails while the app opens is told, also where the page shows nothing of it', async () => {
  const events = { pageErrors: [{ name: 'TypeError', message: 'cart is undefined' }] };
  const { contextText } = await start({}, { metadata: { note: 'It was slow.', events } });
  expect(contextText).toContain(`\nNote: It was slow.\nEvents: ${JSON.stringify(events)}`);
});

test('without an address in the message the memory gives it, and without any the page stays', async () => {
  // This address has the slash already, so it equals the one the browser reports and the text says
  // "Current URL" instead of a redirect.
  const memoryItems = [{ text: 'Likes tea' }, { text: 'The shop: https://shop.test/' }];
  const { asked, contextText } = await start({ memoryItems });
  expect(asked).toEqual(['navigate', 'https://shop.test/']);
  expect(contextText).toBe(
    `[Auto-navigated to: https://shop.test/ (from memory)]\nCurrent URL: https://shop.test/\n${OS}`,
  );
  const plain = { asked: ['screenshot', undefined], contextText: `Current URL: https://shop.test/\n${OS}` };
  expect(await start({})).toEqual(plain);
  // The same memory is passed over once the conversation is under way, or the user's page would be
  // left in the middle of the work.
  expect(await start({ memoryItems, isFirstMessage: false })).toEqual(plain);
  // It may be about any other site.
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  // The address differs from about:blank, so the memory is not asked, and the page of the
  // configured app stays open.
  const app = { ...config, initialUrl: 'http://localhost:3000' };
  expect(await start({ memoryItems, config: app })).toEqual(plain);
});

test('a session with an extension leaves it to the agent where to begin', async () => {
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720, extensionPath: '/wallet' };
  const { asked, contextText } = await start({ config, sourceText: 'https://shop.test/' });
  expect(asked[0]).toBe('screenshot');
  // A dot does not match a line break, so each `.*\n` stands for the rest of one line. The pattern
  // thus fixes the order of the three extension lines and the address after them.
  expect(contextText).toMatch(
    /^\[Extension session .*\n\[Target URL: https:\/\/shop\.test\/ .*\n\[Decide: .*\nCurrent URL: /,
  );
});
