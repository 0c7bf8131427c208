import {
  appStore,
  chatRepo,
  createTestPlanAction,
  defaultProjectSessionConfig,
  openPlanChat,
  upsertProjectAction,
} from '@zorvanta/platform';
import type { InstalledExtension, PickedExtension } from '@zorvanta/shared/records';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { routePaths } from '../../routePaths.ts';
import { expectAccessible, openWindow, projectId, startStage } from '../stage.fixture.tsx';

beforeAll(startStage);
afterEach(() => vi.unstubAllGlobals());

const main = page.getByRole('main');
const button = (name: string) => main.getByRole('button', { name });

test('the extension of a project reaches every chat and plan, and one whose folder is gone says so', async () => {
  const wallet = { path: '/chrome/wallet/1', name: 'Wallet', browser: 'Chrome', version: '1' };
  const pickDirectory = vi.fn(async (): Promise<PickedExtension | null> => null);
  const clearState = vi.fn(async () => {});
  const readManifest = vi.fn(async () => ({ name: '__MSG_appName__' }) as object | null);
  const listInstalled = async () => [wallet as InstalledExtension];
  await openWindow(routePaths.projectSettings(projectId));
  vi.stubGlobal('desktopAPI', { extension: { pickDirectory, clearState, readManifest, listInstalled } });
  await appStore.set(upsertProjectAction, {
    id: projectId,
    name: 'Shop',
    defaultUrl: null,
    createdAt: 1,
    updatedAt: 1,
  });
  const chat = await chatRepo.createSession(projectId, await defaultProjectSessionConfig(projectId));
  const pathOfChat = async () => (await chatRepo.getSession(chat.id))?.config.extensionPath;

  await button('Choose manifest.json…').click();
  pickDirectory.mockRejectedValueOnce(new Error('No manifest.json found in selected folder'));
  await button('Choose manifest.json…').click();
  await expect.element(main.getByText('No manifest.json found in selected folder')).toBeVisible();

  await main.getByLabelText('Extension from your browsers').click();
  await page.getByRole('option', { name: /^Wallet/ }).click();
  await expect.element(main.getByText('Wallet', { exact: true })).toBeVisible();
  await expect.poll(pathOfChat).toBe(wallet.path);
  await expectAccessible();
  const plan = await appStore.set(createTestPlanAction, {
    projectId,
    title: 'Pay',
    steps: [],
    config: (await chatRepo.getSession(chat.id))?.config,
  });
  expect((await openPlanChat(plan)).config.extensionPath).toBe(wallet.path);
  await button('Delete its data').click();
  expect(clearState).toHaveBeenCalledWith(wallet.path, projectId);

  await button('Remove').click();
  await expect.poll(pathOfChat).toBeUndefined();
  expect((await defaultProjectSessionConfig(projectId)).extensionPath).toBeUndefined();
  expect((await openPlanChat(plan)).config.extensionPath).toBeUndefined();

  readManifest.mockResolvedValue(null);
  pickDirectory.mockResolvedValue({ path: '/extensions/mine', name: 'Mine', manifest: {} });
  await button('Choose manifest.json…').click();
  await expect.element(main.getByText('There is no extension in /extensions/mine any more.')).toBeVisible();
});
