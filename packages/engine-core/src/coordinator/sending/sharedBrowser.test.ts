/*
 * Checks what an agent leaves behind in the browser that a chat's agents share: who is signed in,
 * which place is open and what the project keeps for later runs. The cases build a coordinator
 * over a fake browser with a few methods replaced, script the lead's calls for explorers and then
 * send user messages, so that keepSignIn of one agent comes before prepareBrowser of the next. Who
 * is signed in is remembered per chat, so messages that depend on each other have to go through
 * the same one.
 */
import { expect, test } from 'vitest';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import { fakeBrowser } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, say, TESTED } from '../coordinator.fixture.ts';

// The last column counts the clean-ups that the change of the account causes. Another login or a
// missing account makes the remembered sign-in outdated, while a new password for the same login
// leaves the session usable.
test.each([
  ['is somebody else by now', { secret: 'kettle', login: 'bob' }, 1],
  ['was deleted', undefined, 1],
  ['got a new password', { secret: 'otter', login: 'ann' }, 0],
])('a chat whose account %s goes on in a fresh browser: %s', async (_, account, times) => {
  const cleaned: string[] = [];
  const computerUseService = {
    ...fakeBrowser([], async () => {}),
    // Stands in for the reset in prepareBrowser, which cleans up the session when
    // isOfFormerAccount finds the sign-in outdated.
    cleanupSession: async (id: string) => void cleaned.push(id),
  };
  const type = { label: 'Password', credentialName: 'Buyer', intent: 'Enter the password' };
  const chat = newCoordinator({
    question: prompt => (prompt.startsWith('Classify') ? say('QA_RECORDS') : undefined),
    deps: { computerUseService },
    explorer: () => [callTool('type_project_credential_at', type), ...TESTED],
  });
  const test = async () => {
    chat.script(
      callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test it' }),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.store.session, 'Test the cart as Buyer');
  };
  chat.store.credentials.set('Buyer', { secret: 'kettle', login: 'ann' });
  await test();
  // The first run may have cleaned up as well, so only what comes after this mark is compared.
  const before = cleaned.length;
  if (account) chat.store.credentials.set('Buyer', account);
  else chat.store.credentials.delete('Buyer');
  await test();
  expect(cleaned.slice(before)).toEqual(Array.from({ length: times }, () => 'chat:child-browser'));
});

// In the second row the agent signs in with the stored account and then types a password of its
// own. Whose session it is can no longer be told from the credential, so the next agent must not
// be told a name.
test.each([
  ['signed in', [], true],
  ['registered after that', [callTool('type_text_at', { label: 'Password', text: 'kettle-7' })], false],
])('an agent hears as whom it begins, where the one before has %s', async (_, registering, isTold) => {
  const computerUseService = {
    ...fakeBrowser([], async () => {}),
    // An answer, whatever is in it, means to hasBrowser that the browser is open. Only then does
    // the second agent get the remembered account instead of the one for a new browser.
    getStorageState: async () => ({ cookies: [], origins: [] }),
  };
  const type = { label: 'Password', credentialName: 'Buyer', intent: 'Enter the password' };
  const chat = newCoordinator({
    question: prompt => (prompt.startsWith('Classify') ? say('QA_RECORDS') : undefined),
    deps: { computerUseService },
    explorer: () => [callTool('type_project_credential_at', type), ...registering, ...TESTED],
  });
  chat.store.credentials.set('Buyer', { secret: 'kettle', login: 'ann' });
  for (const text of ['Test the cart', 'Test the orders']) {
    chat.script(callTool('spawn_agent', { type: 'explorer', label: text, prompt: text }), say('Done.'));
    await chat.runtime.sendMessage(chat.store.session, text);
  }
  expect(JSON.stringify(chat.requests).includes('yours is signed in as')).toBe(isTold);
});

// A profile is saved only if everybody involved is one account. Row one has Buyer alone and saves
// it; row two has Admin and Buyer; row three types Buyer, but the kept profile adds Admin, so
// nothing is saved.
test.each([
  ['signs in', ['Buyer'], undefined, ['Buyer']],
  ['signs in as an admin, who gives a new user the stored password', ['Admin', 'Buyer'], undefined, []],
  ['does so in a browser that was signed in already', ['Buyer'], 'Admin', []],
])('later runs get the browser of an agent that %s', async (_, names, keptAs, accounts) => {
  const kept: (string | undefined)[] = [];
  const state = { cookies: [{ name: 'session', value: '1' }], origins: [] };
  const computerUseService = {
    ...fakeBrowser([], async () => {}),
    getStorageState: async () => state as never,
    // The account in here joins the typed ones in keepSignIn when the agent's own dependencies
    // name nobody.
    getProjectProfile: async () => (keptAs ? ({ ...state, account: keptAs, login: keptAs } as never) : null),
    saveProjectProfile: async (_project: string, { account }: { account?: string }) =>
      void kept.push(account),
  };
  const typing = names.map(credentialName =>
    callTool('type_project_credential_at', {
      label: 'Password',
      credentialName,
      intent: 'Enter the password',
    }),
  );
  const chat = newCoordinator({
    question: prompt => (prompt.startsWith('Classify') ? say('QA_RECORDS') : undefined),
    deps: { computerUseService },
    explorer: () => [...typing, ...TESTED],
  });
  chat.store.session.config.persistBrowserProfile = true;
  for (const name of ['Admin', 'Buyer']) chat.store.credentials.set(name, { secret: `kettle ${name}` });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Users', prompt: 'Test it' }), say('Done.'));
  await chat.runtime.sendMessage(chat.store.session, 'Test the users');
  expect(kept).toEqual(accounts);
});

// The shared browser remembers the place of its last agent. An address is needed only when the
// next agent belongs to another place; otherwise it goes on with the page as it is.
test('after a test in two places, each agent begins in its own one, whatever page was left open', async () => {
  const [live, staging] = ['https://www.kite-shop.com', 'https://staging.kite-shop.com'];
  const actions: BrowserActionRequest[] = [];
  const computerUseService = {
    ...fakeBrowser(actions, async () => {}),
    getStorageState: async () => ({ cookies: [], origins: [] }),
  };
  let places = 'TEST_AT_0 TEST_AT_1';
  const chat = newCoordinator({
    config: { initialUrl: live },
    question: prompt =>
      prompt.includes('exactly one token') ? say(`QA_TASK_CONTINUATION ${places}`) : undefined,
    deps: { computerUseService },
    explorer: () => TESTED.slice(2),
  });
  const begun = async (text: string, ...scopes: (string | undefined)[]) => {
    // Emptied in place, because the fake browser goes on writing to this same array.
    actions.length = 0;
    // Without a scope the key is left out altogether, since spreading undefined adds nothing.
    const agents = scopes.map(scope => ({ label: `${text} ${scope}`, ...(scope && { scope: [scope] }) }));
    chat.script(
      ...agents.map(agent => callTool('spawn_agent', { type: 'explorer', prompt: 'Test it', ...agent })),
      say('Done.'),
    );
    await chat.runtime.sendMessage(chat.session, text);
    // Keeps one entry for each action that begins a turn: its address, or "as it is" where it has
    // none.
    return actions.flatMap(({ args }) => (args.beginsTurn ? (args.url ?? 'as it is') : []));
  };
  expect(await begun(`Compare the cart with ${staging}`, live, staging)).toEqual([live, staging]);
  places = 'TEST_AT_0';
  // The agent before was at staging, so this one has to be brought back to the live address. The
  // one after it finds the browser there already and gets no address.
  expect(await begun('Now the search', undefined)).toEqual([live]);
  expect(await begun('And the orders', undefined)).toEqual(['as it is']);
  places = 'TEST_AT_0 TEST_AT_1 FIXED';
  expect(await begun('It is fixed', staging)).toEqual([staging]);
});
