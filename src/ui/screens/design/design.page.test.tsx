import { appStore, PlatformProvider, startPlatform } from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { accessibilityFaults } from '../../kit/accessibilityFaults.fixture.ts';
import { AppRoutes } from '../../routes.tsx';

// No control leads to these pages, so nobody else would notice that one of them is broken.
test('each design page shows its sample, and anybody can use it', async () => {
  await page.viewport(1440, 900);
  const router = createMemoryRouter(AppRoutes, { initialEntries: ['/design/results'] });
  await render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...(await startPlatform())}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>,
  );
  for (const [path, words] of [
    ['results', 'All 4 steps passed.'],
    ['findings', 'Broken link: "Інструкція" (Instructions)'],
    ['dashboard', '1 test plan is broken'],
    ['batch-run', '#8 Landing smoke check'],
  ] as const) {
    await router.navigate(`/design/${path}`);
    await expect.element(page.getByText(words, { exact: false }).first()).toBeVisible();
    expect(await accessibilityFaults(), path).toEqual([]);
  }
});
