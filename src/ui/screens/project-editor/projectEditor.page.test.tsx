import {
  appStore,
  chatRepo,
  formDraftsAtom,
  getPlatform,
  PlatformProvider,
  projectsAtom,
  startPlatform,
} from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { ProjectEditorPage } from './ProjectEditorPage.tsx';

const platform = await startPlatform();

async function open(capabilities = platform.capabilities) {
  const router = createMemoryRouter(
    [
      { path: '/projects/new', element: <ProjectEditorPage /> },
      { path: '*', element: 'The chat' },
    ],
    { initialEntries: ['/projects/new'] },
  );
  await render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...platform} capabilities={capabilities}>
        <RouterProvider router={router} />
      </PlatformProvider>
    </StoreProvider>,
  );
  return router;
}

test('a project is created with everything that was entered, or not at all', async () => {
  const { credentials, memory, projects } = getPlatform().data;
  // Other tests keep their projects in the same database.
  const findProject = async () => (await projects.list()).find(project => project.name === 'Lamps');
  const other = { id: 'other', name: 'Shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };
  appStore.set(projectsAtom, [other]);
  const router = await open();
  const create = page.getByRole('button', { name: 'Create project' });
  await userEvent.type(page.getByRole('textbox'), 'lamps.example.com');
  await page.getByRole('button', { name: 'Advanced config' }).click();
  await expect.element(page.getByLabelText('Default URL')).toHaveValue('lamps.example.com');
  const name = page.getByLabelText('Project name');
  await userEvent.fill(name, ' shop ');
  await create.click();
  await expect
    .element(page.getByText('A project with this name already exists', { exact: false }))
    .toBeVisible();

  await userEvent.fill(name, 'Lamps');
  await page.getByRole('button', { name: 'Credentials (optional)' }).click();
  // Never added to the list, and meant all the same.
  await userEvent.fill(page.getByLabelText('Name/username/email'), 'anna');
  await userEvent.fill(page.getByLabelText('Secret value'), 'secret');
  await page.getByRole('button', { name: 'Project memory (optional)' }).click();
  await userEvent.fill(page.getByLabelText('Memory', { exact: true }), 'Sign in at /account');
  const upsert = vi.spyOn(memory, 'upsert');
  upsert.mockRejectedValue(new Error('The disk is full'));
  await create.click();
  await expect.element(page.getByText('The disk is full', { exact: false })).toBeVisible();
  expect(appStore.get(projectsAtom)).toEqual([other]);
  expect(await findProject()).toBeUndefined();
  upsert.mockRestore();

  await create.click();
  await expect.element(page.getByText('The chat')).toBeVisible();
  expect(appStore.get(formDraftsAtom)).toEqual({});
  const project = await findProject();
  const projectId = project!.id;
  expect(router.state.location.pathname).toBe(`/projects/${projectId}/v2`);
  expect(project).toMatchObject({ name: 'Lamps', defaultUrl: 'https://lamps.example.com' });
  expect((await credentials.list({ projectId })).map(({ name }) => name)).toEqual(['anna']);
  const notes = (await memory.list({ projectId })).map(({ text }) => text);
  expect(notes.sort()).toEqual(['Sign in at /account', 'Stored credential available: anna']);
  const chats = await chatRepo.listSessions(projectId);
  expect(chats.map(({ kind, config }) => [kind, config.layoutPreset])).toEqual([['main', 'big_laptop']]);
});

test('what is half filled in is there again, but for passwords', async () => {
  const router = await open();
  await page.getByRole('button', { name: 'Advanced config' }).click();
  await userEvent.fill(page.getByLabelText('Project name'), 'Lamps');
  await userEvent.fill(page.getByLabelText('Default URL'), 'https://anna:hidden@lamps.example.com');
  await page.getByRole('button', { name: 'Credentials (optional)' }).click();
  await userEvent.fill(page.getByLabelText('Name/username/email'), 'anna');
  await userEvent.fill(page.getByLabelText('Secret value'), 'hidden');
  await page.getByRole('button', { name: 'Project memory (optional)' }).click();
  await userEvent.fill(page.getByLabelText('Memory', { exact: true }), 'Sign in at /account');

  await router.navigate('/settings');
  await expect.element(page.getByText('The chat')).toBeVisible();
  expect(JSON.stringify(appStore.get(formDraftsAtom))).not.toContain('hidden');
  await router.navigate('/projects/new');
  await expect.element(page.getByLabelText('Project name')).toHaveValue('Lamps');
  await expect.element(page.getByLabelText('Name/username/email')).toHaveValue('anna');
  await expect.element(page.getByLabelText('Secret value')).toHaveValue('');
  await expect.element(page.getByLabelText('Memory', { exact: true })).toHaveValue('Sign in at /account');
});

test('phones are for the desktop window, and whoever asks for one elsewhere is told so', async () => {
  const choose = async (label: string, option: string) => {
    await page.getByLabelText(label).click();
    await page.getByRole('option', { name: option }).click();
  };
  appStore.set(formDraftsAtom, {});
  const router = await open();
  await page.getByRole('button', { name: 'Advanced config' }).click();
  await choose('Target type', 'Mobile');
  await expect.element(page.getByText('only in Zorvanta Desktop', { exact: false })).toBeVisible();
  await page.getByRole('button', { name: 'Close' }).click();
  await expect.element(page.getByLabelText('Default URL')).toBeVisible();

  // Phones as the host lists them.
  vi.stubGlobal('desktopAPI', {
    device: {
      listAvds: async () => ['Pixel_9'],
      listDevices: async () => [{ id: 'R5', displayName: 'Galaxy', status: 'device', details: {} }],
      getForegroundPackageName: async () => 'com.lamps',
    },
  });
  await router.navigate('/');
  await open({ ...platform.capabilities, mobileAutomation: true });
  await page.getByRole('button', { name: 'Advanced config' }).click();
  await choose('Target type', 'Mobile');
  await choose('Device mode', 'Connected Device');
  await choose('Connected device', 'Galaxy (R5)');
  await page.getByRole('button', { name: 'Detect opened app' }).click();
  await expect.element(page.getByLabelText('Project name')).toHaveValue('com.lamps');
  await page.getByRole('button', { name: 'Create project' }).click();
  const project = () => appStore.get(projectsAtom).find(({ name }) => name === 'com.lamps');
  await expect.poll(project).toMatchObject({
    targetType: 'mobile',
    mobileConfig: {
      platform: 'android',
      deviceMode: 'connected',
      deviceId: 'R5',
      appIdentifier: 'com.lamps',
    },
  });
  vi.unstubAllGlobals();
});
