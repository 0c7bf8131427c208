import { appStore, toastsAtom } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { UpdateInstallPrompt } from './UpdateInstallPrompt.tsx';

afterEach(() => vi.unstubAllGlobals());

test('an installation that the host began and gave up is told to whoever waits for the restart', async () => {
  const listeners: Partial<Record<string, (news: unknown) => void>> = {};
  const updater = new Proxy({} as DesktopAPI['updater'], {
    get(_updater, name: string) {
      if (name === 'install') return async () => true;
      if (name === 'getInfo') return async () => ({ updateInfo: null });
      return (listener: (news: unknown) => void) => {
        listeners[name] = listener;
        return () => {};
      };
    },
  });
  vi.stubGlobal('desktopAPI', { updater });
  await render(<UpdateInstallPrompt />);
  const told = () => appStore.get(toastsAtom).map(({ message }) => message);
  // A check in the background is nobody's wish.
  listeners.onUpdateError?.('No connection');
  listeners.onUpdateDownloaded?.({ version: '2.0.0' });
  await page.getByRole('button', { name: 'Install now' }).click();
  expect(told()).toEqual([]);
  listeners.onUpdateError?.('The package is damaged.');
  await expect.poll(told).toEqual(['The update could not be installed: The package is damaged.']);
});
