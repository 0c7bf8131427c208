/*
 * Renders `FirstPage` in a browser for three hosts: none, one that answers and one that fails.
 * Each case sets `window.desktopAPI` before rendering, because the component looks for its host
 * while it renders.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { afterEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { FirstPage } from './FirstPage.tsx';

// Without this, the API of one case would still be there in the next.
afterEach(() => {
  delete window.desktopAPI;
});

function answerWith(getVersion: () => Promise<string>) {
  window.desktopAPI = { app: { getVersion } } as DesktopAPI;
}

test.each([
  { host: () => {}, shows: 'This page runs in an ordinary browser.' },
  { host: () => answerWith(async () => '3.2.1'), shows: 'Version 3.2.1' },
  {
    host: () => answerWith(() => Promise.reject(new Error('Chromium has ended'))),
    shows: 'The application does not answer: Chromium has ended',
  },
])('says "$shows"', async ({ host, shows }) => {
  host();
  const page = await render(<FirstPage />);
  await expect.element(page.getByText(shows, { exact: false })).toBeVisible();
});
