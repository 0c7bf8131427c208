/*
 * Drives an agent through a real browser session on the shop site of the test stand. One session
 * serves the whole test: the initial state is resolved first, then each action works on the page
 * that the one before it left behind. The outcomes are read in three places: the response, the
 * chat message and the events collected by the fixture.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../tests/stand/browserService.ts';
import type { ToolCallResult } from '../contracts/loop.ts';
import { startAgent } from './agent.fixture.ts';
import { resolveInitialBrowserState } from './initialBrowserState.ts';

const stand = openAgentBrowser();

const controlIn = ({ observation }: ToolCallResult, control: string): string => refOf(observation!, control);

test('an agent acts on the shop, and its password stays between it and the page', async () => {
  const { sessionId } = stand.openSession();
  const { service: computerUseService, site } = stand;
  const agent = startAgent({ browser: computerUseService, sessionId });
  const { act } = agent;
  const { contextText } = await resolveInitialBrowserState({
    computerUseService,
    sessionId,
    config: { model: 'test:model', screenWidth: 1280, screenHeight: 720 },
    sourceText: `Please test ${site.url}/sign-in.`,
    memoryItems: [],
    isFirstMessage: true,
    sourceLabel: 'message',
    logPrefix: 'ExplorerRuntime',
  });
  expect(contextText).toContain(`Current URL: ${site.url}/sign-in`);

  const typed = await act('type_text_at', {
    label: 'Password',
    text: 'not-my-password',
    intent: 'Type not-my-password',
  });
  expect(typed.response).toMatchObject({ status: 'ok', inputType: 'password' });
  // The password stands in both `text` and `intent`, so this also covers the words with which the
  // step is described.
  expect(JSON.stringify([typed.message, agent.events, agent.sinkEvents])).not.toContain('not-my-password');

  // The ref for the click is taken from the observation of this navigation, so the two steps
  // cannot change places.
  const searched = await act('navigate', { url: `${site.url}/?q=mug` });
  const opened = await act('click_at', { ref: controlIn(searched, 'link') });
  expect(opened).toMatchObject({
    observation: { metadata: { effectObserved: true } },
    message: { hasScreenshot: true },
  });

  // A ref that cannot be found does not throw: the error comes back in the response, and the
  // message marks the step as failed.
  const missed = await act('click_at', { ref: 'e99999' });
  expect(missed.response.error).toBeTruthy();
  expect(missed.message?.actionArgs?.status).toBe('error');
});
