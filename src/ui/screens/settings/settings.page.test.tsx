/*
 * Drives the settings through the application's routes, in a memory router around the shared
 * `appStore` and a platform that is started once. Agents are replayed, so a chat can run to its
 * end without a model. One test renders `KeyForm` alone, to see in what order it saves. Keys,
 * atoms and projects outlive a test, which is why keys are cleared before each one and why some
 * tests set the sign-in atoms they depend on.
 */
import {
  appStore,
  authConfigAtom,
  authStateAtom,
  chatRepo,
  getPlatform,
  llmAccessService,
  loadProjectsAction,
  type PlatformContextValue,
  PlatformProvider,
  projectsAtom,
  recordsOwnerAtom,
  startPlatform,
  syncStatusAtom,
} from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, type InitialEntry } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { installReplayAgents } from '../../../../tests/stand/replay/replayAgent.ts';
import '../../kit/base.css';
import { accessibilityFaults } from '../../kit/accessibilityFaults.fixture.ts';
import { AppRoutes } from '../../loadedRoutes.fixture.ts';
import { KeyForm } from './KeyForm.tsx';
import { KEY_PROVIDERS } from './keyProviders.ts';

/**
 * Assigned in `beforeAll`, so `show` can be called from within a test but not while the file is
 * loading.
 */
let platform: PlatformContextValue;
const router = (visited: InitialEntry[]) => createMemoryRouter(AppRoutes, { initialEntries: visited });

/**
 * The last address is the one shown, as a memory router starts at the end of its entries. Those
 * before it are the history that going back walks through.
 */
const show = (...visited: InitialEntry[]) =>
  render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...platform}>
        <RouterProvider router={router(visited)} />
      </PlatformProvider>
    </StoreProvider>,
  );

beforeAll(async () => {
  platform = await startPlatform();
  await appStore.set(loadProjectsAction);
  installReplayAgents({ stepMs: 5, needsKey: true });
});
// Several tests store a Google key in the same service. Without the clearing, a later test would
// find "Remove Key" where it looks for "Add Gemini Key".
beforeEach(async () => {
  await page.viewport(1200, 800);
  await llmAccessService.clearProviderApiKey('google');
});

const button = (name: string) => page.getByRole('button', { name });

test('a message that waits for a key leaves by itself once there is one', async () => {
  document.title = 'Zorvanta';
  await show('/');
  await userEvent.type(page.getByRole('textbox'), 'example.com{Enter}');
  await page.getByText('Specific task').click();
  await userEvent.keyboard('Look at the search');
  await button('Start testing').click();
  await expect.element(page.getByText('Look at the search')).toBeVisible();
  // Without a key the message is shown, but no run may have begun.
  await expect.element(page.getByText('is working')).not.toBeInTheDocument();

  await button('Setup Access').click();
  await button('Add Gemini Key').click();
  await userEvent.keyboard('sk-not-googles{Enter}');
  await expect
    .element(page.getByRole('alert').getByText('start with "AIza"', { exact: false }))
    .toBeVisible();
  // The refused key must not have reached the store, not even beside the error message.
  expect(await llmAccessService.getAllApiKeys()).toEqual({});
  expect(await accessibilityFaults()).toEqual([]);
  await userEvent.clear(page.getByLabelText('Gemini API Key'));
  // The blanks around the key belong to the test: '  AIza-mine ' has to be stored as 'AIza-mine'.
  await userEvent.keyboard('  AIza-mine {Enter}');
  // Where it waits, and nobody has to look for the way back.
  await expect.element(page.getByText('The search works.')).toBeVisible();
  expect(await llmAccessService.getAllApiKeys()).toEqual({ google: 'AIza-mine' });
  const [project] = appStore.get(projectsAtom);
  const chats = await chatRepo.listSessions(project!.id);
  const messages = await Promise.all(chats.map(({ id }) => chatRepo.listMessages(id)));
  // Counts over all chats of the project. Sending the waiting message a second time, or into a new
  // chat, would make it two.
  expect(messages.flat().filter(({ role }) => role === 'user')).toHaveLength(1);
});

test('who goes back while the key is being saved is led no further', async () => {
  // Resolved by hand, which holds the form in "Saving..." for as long as the test needs to go
  // back.
  const saving = Promise.withResolvers<void>();
  vi.spyOn(llmAccessService, 'setProviderApiKey').mockReturnValueOnce(saving.promise);
  await show('/', '/projects/new', { pathname: '/settings', state: { isWorkWaiting: true } });
  await button('Add Gemini Key').click();
  await userEvent.keyboard('AIza-mine{Enter}');
  await expect.element(button('Saving...')).toBeVisible();
  // A direct DOM click is dispatched at once, without the waiting that a locator's click does.
  (button('Back').element() as HTMLElement).click();
  // The history is '/', '/projects/new', '/settings'. Going back has led to '/projects/new', and
  // if the finished save went back as well, the user would land on '/'.
  saving.resolve();
  // Of the page before the settings. The start page has a link of that name, or none.
  await expect.element(button('Advanced config')).toBeVisible();
});

test('while the user’s sign-in has ended by itself, nobody sees or removes their key', async () => {
  await llmAccessService.setProviderApiKey('google', 'AIza-mine');
  // Kept to be put back at the end, since the tests below share the store. `as const` makes it a
  // tuple, so each entry keeps its own type.
  const before = [appStore.get(authConfigAtom), appStore.get(authStateAtom)] as const;
  appStore.set(authConfigAtom, { webApiUrl: '', authDisabled: false });
  appStore.set(recordsOwnerAtom, 'u-anna');
  await show('/settings');
  await expect.element(button('Remove Key')).toBeVisible();
  // The sign-in ends while the page is open, and the records still have an owner. The key is
  // stored all the while and merely has to vanish from view.
  appStore.set(authStateAtom, { status: 'unauthenticated', user: null, expiresAt: null, error: null });
  await expect.element(button('Remove Key')).not.toBeInTheDocument();
  // Proves that the page is still drawn, so the button is not missing just because everything is.
  await expect.element(page.getByRole('heading', { name: 'Notifications' })).toBeVisible();
  appStore.set(authConfigAtom, before[0]);
  appStore.set(authStateAtom, before[1]);
  appStore.set(recordsOwnerAtom, null);
});

test('removing a key asks first, and a failure keeps the question open', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await llmAccessService.setProviderApiKey('google', 'AIza-mine');
  await show('/settings');
  await button('Remove Key').click();
  // Applies to the first confirmation alone. The second one goes through to the real method and
  // removes the key.
  vi.spyOn(llmAccessService, 'clearProviderApiKey').mockRejectedValueOnce(new Error('locked'));
  // The page and the dialog both have a button called "Remove Key", so the search is confined to
  // the dialog.
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Remove Key' }).click();
  await expect.element(dialog.getByRole('alert')).toBeVisible();
  expect(await llmAccessService.hasApiKey()).toBe(true);

  await dialog.getByRole('button', { name: 'Remove Key' }).click();
  await expect.element(button('Add Gemini Key')).toBeVisible();
  expect(await llmAccessService.hasApiKey()).toBe(false);
});

test('a key that cannot be stored leaves the old one with its own address', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(llmAccessService, 'getOpenaiBaseUrl').mockResolvedValue('https://old.test/v1');
  vi.spyOn(llmAccessService, 'setProviderApiKey').mockRejectedValueOnce(new Error('locked'));
  const setAddress = vi.spyOn(llmAccessService, 'setOpenaiBaseUrl').mockResolvedValue();
  const provider = KEY_PROVIDERS.find(({ id }) => id === 'openai')!;
  await render(<KeyForm provider={provider} isStored onClose={() => {}} onSaved={() => {}} />);
  const address = page.getByTestId('openai-base-url-input');
  await expect.element(address).toHaveValue('https://old.test/v1');
  await userEvent.fill(address, 'https://new.test/v1');
  await userEvent.fill(page.getByLabelText('OpenAI API Key'), 'new');
  await button('Save Key').click();
  await expect.element(page.getByText(/Failed to save API key/)).toBeVisible();
  // Looks at the last write only. The new address may have been written before the key failed, but
  // the old one has to be what remains.
  expect(setAddress.mock.lastCall).toEqual(['https://old.test/v1']);
});

test('the model of a project is chosen in its settings', async () => {
  const now = Date.now();
  const project = { id: 'p1', name: 'Shop', defaultUrl: 'https://shop.test', createdAt: now, updatedAt: now };
  // The project goes into the stored data and into the list atom, as the list is not read again
  // here.
  await getPlatform().data.projects.upsert(project);
  appStore.set(projectsAtom, [project]);
  const screen = await show('/projects/p1/settings');
  await page.getByTestId('model-picker-select').click();
  // The missing key is pointed out, yet the model can be chosen and saved.
  await expect.element(page.getByText('Requires Anthropic API key')).toBeVisible();
  await page.getByText('Claude Sonnet 4.6').click();
  await page.getByTestId('assistant-settings-save').click();
  await expect.element(page.getByText('Settings saved', { exact: false })).toBeVisible();
  expect(await accessibilityFaults()).toEqual([]);
  // The second `show` builds a new router and new components, so the model it displays cannot come
  // from the state of the first page.
  await screen.unmount();
  await show('/projects/p1/settings');
  await expect.element(page.getByTestId('model-picker-select')).toHaveTextContent('Claude Sonnet 4.6');
});

// The cases fix which state wins. Online, pending changes hide the failed ones: 3 and 2 give
// "Syncing 3...". Offline, both are added up, 3 + 2 = 5, unless nothing is pending, when the
// failures are named by themselves.
test.each([
  [{ isOnline: true, pendingCount: 3, failedCount: 2 }, 'Syncing 3...'],
  [{ isOnline: false, pendingCount: 0, failedCount: 2 }, '2 failed to sync'],
  [{ isOnline: false, pendingCount: 3, failedCount: 2 }, 'Offline — 5 queued'],
  [{ isOnline: true, pendingCount: 0, failedCount: 0 }, 'Connected'],
  [{ isOnline: false, pendingCount: 0, failedCount: 0 }, 'Offline'],
])('the state of the sync, %j, is told as "%s"', async (counts, words) => {
  appStore.set(authConfigAtom, { webApiUrl: 'https://service.test', authDisabled: true });
  appStore.set(syncStatusAtom, status => ({ ...status, ...counts }));
  await show('/settings');
  // Matched exactly, because "Offline" is also the beginning of "Offline — 5 queued".
  await expect.element(page.getByText(words, { exact: true })).toBeVisible();
});

test('without a web service the settings speak of none', async () => {
  appStore.set(authConfigAtom, { webApiUrl: '', authDisabled: true });
  await show('/settings');
  await expect.element(page.getByRole('heading', { name: 'Storage' })).toBeVisible();
  // `query` looks once and does not wait, so it would find nothing on an undrawn page either. The
  // heading awaited above rules that out.
  expect(page.getByText(/offline|sync|authentication/i).query()).toBeNull();
});
