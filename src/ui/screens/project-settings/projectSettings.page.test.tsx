import {
  addMemoryAction,
  appStore,
  changeProject,
  chatRepo,
  createLabelAction,
  createTestPlanAction,
  defaultProjectSessionConfig,
  formDraftsAtom,
  getPlatform,
  labelsAtom,
  openPlanChat,
  projectByIdAtom,
  projectFilesAtom,
  saveCredentialAction,
  setWebClient,
  upsertProjectAction,
} from '@zorvanta/platform';
import { COMMAND_LINE_TOOL } from '@zorvanta/shared/settings';
import type { MobileConfig } from '@zorvanta/shared-types';
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { cleanup } from 'vitest-browser-react';
import { FakeWebService, json } from '../../../../packages/platform/src/records/cloud/webService.fixture.ts';
import { routePaths } from '../../routePaths.ts';
import { expectAccessible, openWindow, projectId, startStage } from '../stage.fixture.tsx';

const project = { id: projectId, name: 'Shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };

beforeAll(startStage);
beforeEach(() => appStore.set(upsertProjectAction, project));
afterEach(() => {
  vi.unstubAllGlobals();
  setWebClient(undefined);
  COMMAND_LINE_TOOL.packageName = '';
});

async function show() {
  await openWindow(routePaths.projectSettings(projectId));
  await expect.element(page.getByRole('heading', { name: 'Project settings' })).toBeVisible();
}

const main = page.getByRole('main');
const button = (name: string) => main.getByRole('button', { name });
const section = (name: string) => main.getByRole('heading', { name, level: 2 });

test('only a web service brings what a team shares, and a member sees what is open to them', async () => {
  const shared = ['Organization', 'Files', 'CLI Service Keys'];
  await show();
  await expect.element(section('Danger zone')).toBeVisible();
  for (const name of shared) await expect.element(section(name)).not.toBeInTheDocument();

  await cleanup();
  setWebClient(new FakeWebService());
  COMMAND_LINE_TOOL.packageName = 'zorvanta';
  await show();
  for (const name of shared) await expect.element(section(name)).toBeVisible();

  await appStore.set(upsertProjectAction, { ...project, isOwner: false, sharedVia: 'org' });
  await expect.element(section('Shared with you')).toBeVisible();
  for (const name of [...shared, 'Project', 'Agent settings', 'Project memory', 'Danger zone'])
    await expect.element(section(name)).not.toBeInTheDocument();
});

test('what cannot be saved stays as typed, and a password in the address goes to the host alone', async () => {
  await appStore.set(upsertProjectAction, { ...project, id: 'p2', name: 'Bank' });
  await show();
  await userEvent.fill(main.getByLabelText('Name'), 'bank');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('A project with this name already exists')).toBeVisible();
  await expect.element(main.getByLabelText('Name')).toHaveValue('bank');
  await userEvent.fill(main.getByLabelText('Max actions per turn'), '-0');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('Max actions must be a number >= 1')).toBeVisible();
  await userEvent.fill(main.getByLabelText('Default URL'), '"shop.test"');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByLabelText('Default URL')).toHaveValue('https://shop.test');

  const setSiteSignIn = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', { secrets: { setSiteSignIn } });
  await userEvent.fill(main.getByLabelText('Default URL'), 'https://anna:secret@staging.shop.test/start');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByLabelText('Default URL')).toHaveValue('https://staging.shop.test/start');
  const signIn = { origin: 'https://staging.shop.test', username: 'anna', password: 'secret' };
  expect(setSiteSignIn).toHaveBeenCalledWith('p1', signIn);
});

test('while the web service is out of reach, only what others must see at once cannot be saved', async () => {
  const { projects } = getPlatform().data;
  const upsert = vi.spyOn(projects, 'upsert').mockImplementation(async (_project, options) => {
    if (options?.awaitCloud) throw new Error('It could not be reached');
  });
  onTestFinished(() => upsert.mockRestore());
  setWebClient(new FakeWebService());
  await show();
  await userEvent.fill(main.getByLabelText('Name'), 'Lamps');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('Name saved')).toBeVisible();
  await main.getByTestId('org-share-select').click();
  await page.getByTestId('org-share-select-option-on').click();
  await expect.element(page.getByText('Failed to update sharing: It could not be reached')).toBeVisible();
  expect(appStore.get(projectByIdAtom)(projectId)).toMatchObject({ name: 'Lamps' });
});

test('what was typed and not saved is there again after a look at another page, but for a password', async () => {
  await show();
  const [name, address] = [main.getByLabelText('Name'), main.getByLabelText('Default URL')];
  await userEvent.fill(name, 'Lamp shop');
  await userEvent.fill(address, 'https://lamps.test');
  await userEvent.fill(main.getByLabelText('Max actions per turn'), '70');
  await cleanup();
  await show();
  await expect.element(main.getByLabelText('Max actions per turn')).toHaveValue('70');
  await expect.element(name).toHaveValue('Lamp shop');
  await expect.element(address).toHaveValue('https://lamps.test');
  await userEvent.fill(address, 'https://anna:hunter');
  await expect.poll(() => JSON.stringify(appStore.get(formDraftsAtom))).not.toContain('lamps.test');
  expect(JSON.stringify(appStore.get(formDraftsAtom))).not.toContain('hunter');

  await userEvent.fill(name, 'Lamps');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('Name saved')).toBeVisible();
  await cleanup();
  await appStore.set(upsertProjectAction, project);
  await show();
  await expect.element(name).toHaveValue('Shop');
});

test('whoever has left the page hears that a new account was not saved', async () => {
  const answer = Promise.withResolvers<never>();
  const upsert = vi.spyOn(getPlatform().data.credentials, 'upsert').mockReturnValue(answer.promise);
  onTestFinished(() => upsert.mockRestore());
  await show();
  await button('Project credentials').click();
  await userEvent.fill(main.getByLabelText('Login'), 'anna@shop.test');
  await userEvent.fill(main.getByLabelText('Password'), 'hunter');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => upsert.mock.calls).toHaveLength(1);
  await cleanup();
  await openWindow(routePaths.testPlans(projectId));
  answer.reject(new Error('It could not be reached'));
  await expect.element(page.getByText(/was not saved: It could not be reached/)).toBeVisible();
});

test('whoever deletes an account hears of its other password, with which agents still get in', async () => {
  for (const name of ['dana', 'dana (2)'])
    await appStore.set(saveCredentialAction, { projectId, name, secret: `${name}!` });
  await show();
  await expect.element(main.getByText(/^Signs in as dana · /)).toBeVisible();
  const dialog = page.getByRole('dialog');
  for (const [name, told] of [
    ['dana', /Agents can still sign in as dana with "dana \(2\)"\./],
    ['dana (2)', /"dana \(2\)"\?$/],
  ] as const) {
    await main.getByRole('button', { name: `Delete ${name}`, exact: true }).click();
    await expect.element(dialog.getByText(told)).toBeVisible();
    await dialog.getByRole('button', { name: 'Delete' }).click();
    await expect.element(dialog).not.toBeInTheDocument();
  }
});

test('a list that cannot be read does not pass for an empty one', async () => {
  await appStore.set(createLabelAction, { projectId, name: 'Hidden' });
  appStore.set(labelsAtom, {});
  const list = vi.spyOn(getPlatform().data.labels, 'list').mockRejectedValue(new Error('The disk is gone'));
  await show();
  await expect.element(main.getByText('This list could not be read')).toBeVisible();
  list.mockRestore();
  await button('Try again').click();
  await expect.element(button('Hidden')).toBeVisible();
});

test('what is typed while a list is read, or chosen while settings are saved, is still there', async () => {
  await appStore.set(createLabelAction, { projectId, name: 'Nightly' });
  appStore.set(labelsAtom, {});
  const reading = Promise.withResolvers<void>();
  const { labels } = getPlatform().data;
  const list = labels.list.bind(labels);
  const slowList = vi.spyOn(labels, 'list').mockImplementation(async query => {
    await reading.promise;
    return list(query);
  });
  await show();
  await button('Labels').click();
  const newLabel = main.getByRole('textbox', { name: 'New label' });
  await userEvent.fill(newLabel, 'Smoke');
  reading.resolve();
  await expect.element(button('Nightly')).toBeVisible();
  await expect.element(newLabel).toHaveValue('Smoke');
  slowList.mockRestore();
  await button('Nightly').click();
  await userEvent.fill(main.getByLabelText('Label name'), 'Weekly');
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Weekly')).toHaveFocus();

  const saving = Promise.withResolvers<void>();
  const changeConfigs = chatRepo.changeConfigs.bind(chatRepo);
  const slowSave = vi.spyOn(chatRepo, 'changeConfigs').mockImplementation(async (...change) => {
    await saving.promise;
    return changeConfigs(...change);
  });
  const limit = main.getByLabelText('Max actions per turn');
  await userEvent.fill(limit, '50');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => slowSave.mock.calls).toHaveLength(1);
  await userEvent.fill(limit, '60');
  saving.resolve();
  await expect.element(main.getByText(/^Settings saved/)).toBeVisible();
  await expect.element(limit).toHaveValue('60');
  await userEvent.keyboard('{Enter}');
  await expect.poll(async () => (await defaultProjectSessionConfig(projectId)).maxIterationsPerTurn).toBe(60);
  slowSave.mockRestore();
});

test('a note that was begun is there again, also when another one was being saved, and so is a new account but for its password', async () => {
  await show();
  const openSections = async () => {
    await button('Project memory').click();
    await button('Project credentials').click();
  };
  await openSections();
  await userEvent.fill(main.getByLabelText('New memory item'), 'The cart empties at midnight');
  await userEvent.fill(main.getByLabelText('Login'), 'anna');
  await userEvent.fill(main.getByLabelText('Password'), 'hidden');
  await cleanup();
  expect(JSON.stringify(appStore.get(formDraftsAtom))).not.toContain('hidden');
  await show();
  await openSections();
  await expect.element(main.getByLabelText('New memory item')).toHaveValue('The cart empties at midnight');
  await expect.element(main.getByLabelText('Login')).toHaveValue('anna');
  await expect.element(main.getByLabelText('Password')).toHaveValue('');

  const storing = Promise.withResolvers<void>();
  const { memory } = getPlatform().data;
  const upsert = memory.upsert.bind(memory);
  const slowNote = vi.spyOn(memory, 'upsert').mockImplementation(async note => {
    await storing.promise;
    return upsert(note);
  });
  const note = main.getByLabelText('New memory item');
  await userEvent.fill(note, 'Carts are empty at night');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.poll(() => slowNote.mock.calls).toHaveLength(1);
  await userEvent.fill(note, 'Lamps are sold out');
  storing.resolve();
  await expect.element(main.getByText(/^Added\./)).toBeVisible();
  await expect.element(note).toHaveValue('Lamps are sold out');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(note).toHaveValue('');
  slowNote.mockRestore();
  appStore.set(formDraftsAtom, {});
});

test('a mobile project has its device and app in place of a browser, and every chat follows them', async () => {
  await show();
  const mobileConfig: MobileConfig = {
    platform: 'ios',
    simulatorUdid: 'of another Mac',
    simulatorName: 'iPad',
  };
  const chat = await chatRepo.createSession('p1', await defaultProjectSessionConfig('p1'));
  const simulators = ['iPhone', 'iPad'].map(name => ({
    udid: `${name} here`,
    name,
    state: 'Booted',
    runtime: '26',
  }));
  vi.stubGlobal('desktopAPI', { device: { listSimulators: async () => simulators } });
  await appStore.set(upsertProjectAction, { ...project, targetType: 'mobile', mobileConfig });
  await expect.element(main.getByLabelText('Simulator')).toHaveTextContent('iPad (26) - Booted');
  await expect.element(main.getByText('Screen resolution')).not.toBeInTheDocument();
  await expectAccessible();

  await main.getByLabelText('Agent mode').click();
  await page.getByRole('option', { name: 'Vision + Elements' }).click();
  await main.getByTestId('assistant-settings-save').click();
  await expect.element(main.getByText(/^Settings saved/)).toBeVisible();
  await userEvent.fill(main.getByLabelText('App identifier'), 'com.example.shop');
  await button('Save mobile config').click();
  const saved = {
    platform: 'ios',
    deviceMode: 'simulator',
    simulatorUdid: 'iPad here',
    simulatorName: 'iPad',
    appIdentifier: 'com.example.shop',
    mobileAgentMode: 'vision_elements',
  };
  await expect
    .poll(async () => (await chatRepo.getSession(chat.id))?.config)
    .toMatchObject({ platform: 'mobile', mobileConfig: saved });
  expect(appStore.get(projectByIdAtom)('p1')?.mobileConfig).toMatchObject(saved);
});

test('a plan signs in as its project is set by now, whatever it was saved with', async () => {
  const config = await defaultProjectSessionConfig(projectId);
  const plan = await appStore.set(createTestPlanAction, { projectId, title: 'Pay', steps: [], config });
  await changeProject(projectId, () => ({ persistBrowserProfile: false }));
  expect((await openPlanChat(plan)).config.persistBrowserProfile).toBe(false);
});

test('a file whose name is taken is uploaded under another one, and the others do not wait for it', async () => {
  const service = new FakeWebService();
  const names: unknown[] = [];
  service.answer = ({ method, path, body }) => {
    if (!path.endsWith('/files')) return json({});
    if (method === 'GET') return json({ files: [] });
    names.push(body?.name);
    return body?.name === 'cv.pdf'
      ? json({ error: 'Name taken', suggestedName: 'cv (2).pdf' }, 409)
      : json({ file: {} });
  };
  setWebClient(service);
  appStore.set(projectFilesAtom, {});
  await show();
  await button('Files').click();
  const files = ['cv.pdf', 'photo.png'].map(name => new File(['x'], name));
  await userEvent.upload(main.getByTestId('project-files-add-input'), files);
  await button('Upload as cv (2).pdf').click();
  await expect.poll(() => names).toEqual(['cv.pdf', 'photo.png', 'cv (2).pdf']);
  await expectAccessible();
});

test('a team account goes to the service alone, and a failure is told where it was saved', async () => {
  const service = new FakeWebService();
  const account = { id: 'a1', name: 'admin', login: 'anna', slot: 0, busy: true };
  let isRefused = true;
  service.answer = ({ method, path }) => {
    if (!path.includes('credential-pool')) return json({});
    if (method === 'PUT' && isRefused) return json({ error: 'The role is full' }, 400);
    if (method === 'GET' && !isRefused) return json({ error: 'The list cannot be read' }, 500);
    return json({ items: [account], canAdminister: true });
  };
  setWebClient(service);
  await show();
  await expect.element(main.getByText(/team · 1 account · 1 in use/)).toBeVisible();
  await main.getByText('Whole team').click();
  await userEvent.fill(main.getByLabelText('Login'), 'ben');
  await userEvent.fill(main.getByLabelText('Password'), ' secret ');
  await userEvent.fill(main.getByLabelText('Role'), 'admin');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('The role is full')).toBeVisible();
  isRefused = false;
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('Added to "admin"')).toBeVisible();
  await expect.element(main.getByText(/team · 1 account/)).toBeVisible();
  const puts = service.requests.filter(({ method }) => method === 'PUT');
  expect(puts.map(({ body }) => body)).toEqual(
    Array(2).fill({ name: 'admin', login: 'ben', secret: 'secret' }),
  );
  expect(await getPlatform().data.credentials.list({ projectId: 'p1' })).toEqual([]);
});

test('a note names the account that it spells out, as all agents read it', async () => {
  // A section that has something is open.
  await appStore.set(addMemoryAction, { projectId, text: 'The cart empties at midnight' });
  await show();
  await userEvent.fill(main.getByLabelText('New memory item'), 'Sign in as noah with password kettle');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  // Without a model, nobody tells whose it is.
  const named = 'Sign in as noah with password [project credential "password"]';
  await expect.element(main.getByText(named)).toBeVisible();
  expect((await getPlatform().data.credentials.list({ projectId })).map(({ name }) => name)).toContain(
    'password',
  );
});

test('a login that is the role of somebody else gets an account of its own, and the page says so', async () => {
  await appStore.set(saveCredentialAction, { projectId, name: 'chief', login: 'ada', secret: 'old' });
  appStore.set(formDraftsAtom, {});
  await show();
  const type = (field: string, text: string) => userEvent.fill(main.getByLabelText(field), text);
  await type('Login', 'ada');
  await expect
    .element(main.getByText('"chief" is stored already. Saving gives it this password.'))
    .toBeVisible();
  await type('Login', 'chief');
  await expect.element(main.getByText(/is stored already/)).not.toBeInTheDocument();
  await type('Password', 'new');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('"chief (2)" saved')).toBeVisible();
});

test('a new service key is shown once, with a command, and can be revoked', async () => {
  const service = new FakeWebService();
  let items: unknown[] = [];
  let isRevoked = false;
  service.answer = ({ method, path }) => {
    if (!path.startsWith('/api/service-keys')) return json({});
    if (method === 'POST') {
      items = [{ id: 'k1', name: 'CI', orgOwned: false, createdAt: 1 }];
      return json({ key: 'zsk_1' });
    }
    if (method === 'DELETE') isRevoked = true;
    // Whether the list can be read again says nothing of the key.
    else if (isRevoked) return json({ error: 'The service is down' }, 500);
    return json({ items, canMintOrgKey: false });
  };
  setWebClient(service);
  COMMAND_LINE_TOOL.packageName = 'zorvanta';
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await show();
  await button('CLI Service Keys').click();
  await userEvent.fill(main.getByLabelText('Key name'), 'CI');
  await userEvent.keyboard('{Enter}');
  await expect.element(main.getByText('zsk_1')).toBeVisible();
  await expect.element(main.getByText(/Last used never/)).toBeVisible();
  await button('Done').click();
  await expect.element(main.getByText('zsk_1')).not.toBeInTheDocument();
  await button('Revoke CI').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Revoke' }).click();
  await expect.element(main.getByText(/Last used never/)).not.toBeInTheDocument();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});
