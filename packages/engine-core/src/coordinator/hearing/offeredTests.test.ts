/*
 * Plays a chat with scripted replies of the lead agent and checks which config reaches the
 * browser: the screen size and the logged-out flag. A round scripts one spawn and one findings
 * card, sends a message, then reads the recorded browser actions. Rounds of a test share one
 * session, so they also show whether a setting outlasts its own message.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { allFine, findingsIn } from '../findings/card.fixture.ts';
import { OFFERED_TESTS } from './offeredTests.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const present = callTool('present_checkpoint', { type: 'findings', title: 'Cart', data: allFine('Cart') });
const sendOut = (more = {}) =>
  callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart', ...more });

test('only the agent that is to see the app as on a phone has such a view, from its first page on', async () => {
  const chat = newCoordinator({
    config: { screenWidth: 1440, screenHeight: 900, layoutPreset: 'big_laptop' },
    question: prompt => (prompt.includes('Classify') ? say('QA_SPECIFIC') : undefined),
  });
  const test = async (text: string, spawn: ReturnType<typeof sendOut>) => {
    // The list goes on over the rounds. Without this, the 1440×900 of the first would stand beside
    // the 390×844 of the second.
    chat.browserActions.length = 0;
    chat.script(spawn, present);
    await chat.runtime.sendMessage(chat.session, text);
    const { tested_areas } = findingsIn(chat).at(-1)!.data;
    const sizes = chat.browserActions.map(({ config }) => `${config.screenWidth}×${config.screenHeight}`);
    return { sizes: [...new Set(sizes)], layouts: tested_areas.map(({ layout }) => layout) };
  };
  const usual = { sizes: ['1440×900'], layouts: [undefined] };
  expect(await test('Test the cart', sendOut())).toEqual(usual);
  // Whatever the lead agent makes of the offer.
  const phone = { sizes: ['390×844'], layouts: ['mobile'] };
  // The spawn names no layout here, so the phone size can come only from the words of the message.
  expect(await test(OFFERED_TESTS.phoneView, sendOut())).toEqual(phone);
  expect(await test('Test the cart once more', sendOut())).toEqual(usual);
  // In the user's own words.
  const tablet = { sizes: ['834×1112'], layouts: ['tablet'] };
  expect(await test('And now on an iPad', sendOut({ layout: 'tablet' }))).toEqual(tablet);
});

test('who has seen the app as a guest and then picks the saved login sees it signed in', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('Classify') ? say('QA_TASK_SPECIFIC AS_GUEST') : undefined),
  });
  const isLoggedOut: unknown[] = [];
  // The classification answers AS_GUEST in both rounds, so the false of the second has to come
  // from the offer.
  for (const text of ['Test the cart as a guest', OFFERED_TESTS.savedLogin]) {
    chat.script(sendOut(), present);
    await chat.runtime.sendMessage(chat.session, text);
    isLoggedOut.push(chat.browserActions.at(-1)?.config.forceLoggedOut);
  }
  expect(isLoggedOut).toEqual([true, false]);
});
