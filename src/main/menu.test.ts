import { expect, test, vi } from 'vitest';
import { buildAppMenu } from './menu.ts';

test.each([
  { isUpdateDownloaded: false, label: 'Check for Updates…', called: 'checkForUpdates' },
  { isUpdateDownloaded: true, label: 'Restart to Update', called: 'installUpdate' },
] as const)('the update entry follows the updater: $label', ({ isUpdateDownloaded, label, called }) => {
  const updater = {
    isUpdateDownloaded,
    checkForUpdates: vi.fn().mockRejectedValue(new Error('offline')),
    installUpdate: vi.fn(),
  };
  const items = buildAppMenu(updater).flatMap(menu => menu.items);
  const entries = items.flatMap(item => (typeof item === 'object' && 'click' in item ? [item] : []));
  expect(entries).toMatchObject([{ label }]);
  entries[0]!.click();
  expect(updater[called]).toHaveBeenCalledOnce();
});
