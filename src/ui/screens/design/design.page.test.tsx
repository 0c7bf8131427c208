import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { accessibilityFaults } from '../../kit/accessibilityFaults.fixture.ts';
import { openWindow, startStage } from '../stage.fixture.tsx';

// No control leads to these pages, so nobody else would notice that one of them is broken.
test('each design page shows its sample, and anybody can use it', async () => {
  await startStage();
  await page.viewport(1440, 900);
  const router = await openWindow('/design/results');
  for (const [path, words] of [
    ['results', 'All 4 steps passed.'],
    ['findings', 'Broken link: "Інструкція" (Instructions)'],
    ['dashboard', '1 test plan is broken'],
    ['batch-run', '1 did not run'],
  ] as const) {
    await router.navigate(`/design/${path}`);
    await expect.element(page.getByText(words, { exact: false }).first()).toBeVisible();
    expect(await accessibilityFaults(), path).toEqual([]);
  }
});
