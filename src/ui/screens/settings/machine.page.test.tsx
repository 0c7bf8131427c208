/*
 * Renders the storage, updates and account sections in a browser and works them as a user would.
 * The first two tests put a stub in the place of the global `desktopAPI`, while the account test
 * sets atoms and uses the project data of the started platform. The platform starts once for all
 * tests, so whatever a test writes to `appStore` is still there for the next one.
 */
import {
  appStore,
  authConfigAtom,
  authStateAtom,
  getPlatform,
  runsUnderWayAtom,
  type SignInService,
  signInServiceAtom,
  signOutAndDelete,
  startPlatform,
  toastsAtom,
  upsertProjectAction,
} from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { AuthConfig, AuthUser } from '@zorvanta/shared/records';
import { Provider as StoreProvider } from 'jotai';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { AccountSection } from './AccountSection.tsx';
import { StorageSection } from './StorageSection.tsx';
import { UpdatesSection } from './UpdatesSection.tsx';

beforeAll(async () => {
  await startPlatform();
});
// Takes back the `desktopAPI` stubs, but not the atoms that a test has set.
afterEach(() => vi.unstubAllGlobals());

const button = (name: string) => page.getByRole('button', { name });

test('pictures are cleared for every project, and a setting that was not saved stays as it was', async () => {
  // `getStats` reads this variable at each call, so once `clearProject` has set it to 0, the next
  // measurement finds nothing stored. It starts equal to the limit, hence "5.0 GB / 5.0 GB".
  let used = 5 * 1024 ** 3;
  const settings = { limitBytes: used, autoCleanupEnabled: true };
  const updateSettings = vi.fn(async updates => ({ ...settings, ...updates }));
  const clearProject = vi.fn(async (_id: string) => {
    used = 0;
  });
  const getStats = async () => ({ totalSizeBytes: used, projects: [{ projectId: 'a' }, { projectId: 'b' }] });
  vi.stubGlobal('desktopAPI', {
    imageStorage: { getStats, getSettings: async () => settings, updateSettings, clearProject },
  });
  await render(<StorageSection />);
  await expect.element(page.getByText('5.0 GB / 5.0 GB')).toBeVisible();
  const cleanup = page.getByRole('switch', { name: 'Auto-cleanup' });
  // Fails one call. The second click reaches the normal implementation, which answers with the
  // merged settings, so the same switch shows both outcomes.
  updateSettings.mockRejectedValueOnce(new Error('The disk is full'));
  await cleanup.click();
  await expect.poll(() => appStore.get(toastsAtom).at(-1)?.message).toContain('The disk is full');
  await expect.element(cleanup).toBeChecked();
  await cleanup.click();
  await expect.element(cleanup).not.toBeChecked();

  await button('Clear All Images').click();
  await button('Clear All').click();
  await expect.element(page.getByText('No images stored yet.')).toBeVisible();
  // One call for each project that `getStats` names, in its order.
  expect(clearProject.mock.calls).toEqual([['a'], ['b']]);
});

test('an update is followed until it is ready, and its restart ends no agent without a question', async () => {
  // Filled with the callbacks that the section subscribes, under the name of the subscribing
  // method. Calling one plays the part of the updater.
  const listeners: Partial<Record<string, (news?: unknown) => void>> = {};
  const install = vi.fn(async () => true);
  // Any name other than `install` and `getInfo` is answered with a subscribing function, whose
  // result removes the listener again.
  const updater = new Proxy({} as DesktopAPI['updater'], {
    get(_updater, name: string) {
      if (name === 'install') return install;
      if (name === 'getInfo') return async () => ({ updateInfo: null });
      return (listener: () => void) => {
        listeners[name] = listener;
        return () => delete listeners[name];
      };
    },
  });
  vi.stubGlobal('desktopAPI', { updater, app: { isPackaged: async () => true } });
  const screen = await render(<UpdatesSection releaseServer="https://releases.test" />);
  await expect.element(button('Check for Updates')).toBeVisible();
  listeners.onUpdateAvailable?.({ version: '2.0.0' });
  // 41.6 is to be shown rounded, as 42%.
  listeners.onDownloadProgress?.({ percent: 41.6 });
  await expect.element(page.getByText('42%')).toBeVisible();
  listeners.onUpdateDownloaded?.({ version: '2.0.0' });

  appStore.set(runsUnderWayAtom, { run: 'plan' });
  await button('Restart to Update').click();
  const question = page.getByRole('dialog');
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect(install).not.toHaveBeenCalled();
  // With no run left, the same button installs without the dialog.
  appStore.set(runsUnderWayAtom, {});
  await button('Restart to Update').click();
  await expect.poll(() => install.mock.calls.length).toBe(1);

  // Without a release server the section disappears, and an empty `listeners` shows that it has
  // unsubscribed from everything.
  await screen.rerender(<UpdatesSection />);
  await expect.element(page.getByText('Updates')).not.toBeInTheDocument();
  expect(listeners).toEqual({});
});

test('signing out says what would be lost, also when that is not known, and a no deletes nothing', async () => {
  const user = { id: 'u', email: 'anna@example.com' };
  appStore.set(authConfigAtom, { webApiUrl: 'https://service.test', authDisabled: false } as AuthConfig);
  appStore.set(authStateAtom, {
    status: 'authenticated',
    user: user as AuthUser,
    expiresAt: null,
    error: null,
  });
  appStore.set(signInServiceAtom, { signOut: work => work() } as SignInService);
  await appStore.set(upsertProjectAction, {
    id: 'p1',
    name: 'A',
    defaultUrl: null,
    createdAt: 1,
    updatedAt: 1,
  });
  await render(
    <StoreProvider store={appStore}>
      <AccountSection />
    </StoreProvider>,
  );
  await button('Sign out').click();
  const question = page.getByText(/will be deleted from this device/);
  await expect.element(question).toBeVisible();
  // The sign-in is renewed every now and then.
  appStore.set(authStateAtom, state => ({ ...state, status: 'refreshing' }));
  await expect.element(question).toBeVisible();
  await button('Cancel').click();

  // The next opening of a database throws, so what would be lost cannot be found out and the
  // wording has to change.
  vi.spyOn(IDBFactory.prototype, 'open').mockImplementationOnce(() => {
    throw new Error('locked');
  });
  await button('Sign out').click();
  await expect.element(page.getByText(/There may be changes/)).toBeVisible();
  await button('Cancel').click();
  expect(await getPlatform().data.projects.get('p1')).not.toBeNull();

  // The counterpart to the check above: the same lookup gives null once the deletion has really
  // run.
  await signOutAndDelete();
  expect(await getPlatform().data.projects.get('p1')).toBeNull();
});
