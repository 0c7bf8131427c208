import {
  appStore,
  authConfigAtom,
  authStateAtom,
  batchRunAtom,
  chatActivityOf,
  chatRepo,
  chatTabsAtom,
  chatTabsOfProjectAtom,
  decisionsUnderWayAtom,
  defaultProjectSessionConfig,
  loadProjectsAction,
  MAX_OPEN_CHATS,
  outgoingOfSessionAtom,
  PlatformProvider,
  planDraftsAtom,
  projectsAtom,
  runsUnderWayAtom,
  setWebClient,
  signInServiceAtom,
  startPlatform,
} from '@zorvanta/platform';
import { Provider as StoreProvider } from 'jotai';
import { createMemoryRouter, type RouteObject } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { FakeWebService } from '../../../packages/platform/src/records/cloud/webService.fixture.ts';
import '../kit/base.css';
import { AppRoutes } from '../loadedRoutes.fixture.ts';
import { createStartProject } from '../parts/start/createStartProject.ts';
import { parseTargetUrl, type Target } from '../parts/start/targetUrl.ts';
import { ClosingWindow } from './ClosingWindow.tsx';
import { isNewBuildAvailable } from './newBuild.ts';
import { RouteErrorScreen } from './RouteErrorScreen.tsx';

const platform = await startPlatform();

async function open(path: string, routes: RouteObject[] = AppRoutes) {
  return render(
    <StoreProvider store={appStore}>
      <PlatformProvider {...platform}>
        <RouterProvider router={createMemoryRouter(routes, { initialEntries: [path] })} />
      </PlatformProvider>
    </StoreProvider>,
  );
}

beforeEach(async () => {
  await page.viewport(1200, 800);
  for (const project of await platform.service.data.projects.list()) {
    await platform.service.data.projects.delete(project.id);
  }
  appStore.set(projectsAtom, []);
  await appStore.set(loadProjectsAction);
});
afterEach(() => {
  vi.restoreAllMocks();
  setWebClient(undefined);
});

test('a project that cannot be created says why, leaves nothing behind and can be tried again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(chatRepo, 'createSession').mockRejectedValueOnce(new Error('There is no storage space left'));
  await open('/');
  await userEvent.type(page.getByRole('textbox'), 'example.com{Enter}');
  await page.getByText('Auto-discover').click();
  await expect
    .element(page.getByRole('alert').getByText('There is no storage space left', { exact: false }))
    .toBeVisible();
  expect(await platform.service.data.projects.list()).toEqual([]);

  await page.getByText('Auto-discover').click();
  await expect.element(page.getByRole('heading', { name: 'Explore example' })).toBeInTheDocument();
  const [project] = await platform.service.data.projects.list();
  expect(project).toMatchObject({ name: 'example', defaultUrl: 'https://example.com' });
  const chats = await chatRepo.listSessions(project!.id);
  expect(chats.map(chat => [chat.title, chat.kind, chat.config.initialUrl])).toEqual([
    ['Explore example', 'assistant_v2', 'https://example.com'],
    ['Main', 'main', 'https://example.com'],
  ]);
});

test('a first task is on its way before its chat is shown', async () => {
  const target = parseTargetUrl('https://shop.example.com') as Target;
  const { id } = await createStartProject(target, 'specificTask', 'Buy a lamp');
  const { activeSessionId } = appStore.get(chatTabsOfProjectAtom)(id);
  expect(appStore.get(outgoingOfSessionAtom)(activeSessionId!)).toMatchObject([{ text: 'Buy a lamp' }]);
});

test('a password in the address is for the browser alone', async () => {
  const setSiteSignIn = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', { secrets: { setSiteSignIn } });
  const target = parseTargetUrl('https://admin:secret@shop.example.com') as Target;
  const { id } = await createStartProject(target, 'discovery').finally(() => vi.unstubAllGlobals());
  const { signIn } = target;
  expect(signIn?.password).toBe('secret');
  expect(setSiteSignIn).toHaveBeenCalledWith(id, signIn);
  const stored = [await platform.service.data.projects.get(id), await chatRepo.listSessions(id)];
  expect(JSON.stringify(stored)).toContain('https://shop.example.com');
  expect(JSON.stringify(stored)).not.toContain('secret');
});

test('the project that is used most stands first, with its address and what its agents do', async () => {
  const projects = ['daily', 'other'].map((name, place) => ({
    id: name,
    name,
    defaultUrl: `https://${name}.example.com/`,
    createdAt: place,
    updatedAt: place,
  }));
  for (const project of projects) await platform.service.data.projects.upsert(project);
  await appStore.set(loadProjectsAction);
  const { unmount } = await open('/projects/daily/v2');
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toBeVisible();
  await unmount();
  await open('/');
  await expect.element(page.getByRole('link').first().getByText('daily.example.com')).toBeVisible();

  const [chatId] = appStore.get(chatTabsOfProjectAtom)('daily').openSessionIds;
  appStore.set(chatActivityOf(chatId!), { isRunning: true, actions: {} });
  await expect.element(page.getByRole('link').first().getByText('Working')).toBeInTheDocument();
});

test('the address of a deleted project makes no chat in nowhere', async () => {
  const createSession = vi.spyOn(chatRepo, 'createSession');
  await open('/projects/proj_gone');
  await expect.element(page.getByText('This project does not exist')).toBeVisible();
  expect(createSession).not.toHaveBeenCalled();
});

test('a browser without the desktop application refuses a local address with the reason', async () => {
  await open('/');
  await userEvent.type(page.getByRole('textbox'), 'localhost:3000{Enter}');
  await expect
    .element(page.getByRole('dialog').getByText('can’t reach localhost:3000', { exact: false }))
    .toBeVisible();
});

test('deleting a project asks first', async () => {
  const time = Date.now();
  const project = { id: 'p1', name: 'shop', defaultUrl: null, createdAt: time, updatedAt: time };
  await platform.service.data.projects.upsert(project);
  await appStore.set(loadProjectsAction);
  const chat = { kind: 'assistant_v2' as const };
  const { id: chatId } = await chatRepo.createSession('p1', await defaultProjectSessionConfig('p1'), chat);
  appStore.set(chatTabsAtom, {
    p1: { openSessionIds: [chatId], activeSessionId: chatId, draftSessionIds: [] },
  });
  appStore.set(chatActivityOf(chatId), { isRunning: true, actions: {} });
  await open('/');
  const remove = page.getByRole('button', { name: 'Delete shop' });
  await remove.click();
  await expect.element(page.getByText(/^Delete "shop"\? This cannot be undone\./)).toBeVisible();
  await expect
    .element(page.getByText(/1 chat will be deleted with it\. Its agents are at work/))
    .toBeVisible();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(await platform.service.data.projects.list()).toHaveLength(1);

  await remove.click();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await expect.element(page.getByText('Enter a URL to start testing.')).toBeVisible();
  expect(await platform.service.data.projects.list()).toEqual([]);
});

test('what was typed on the website before the sign-in is asked for no more, also beside other projects', async () => {
  const service = new FakeWebService();
  const startUrl = 'lamps.example.com';
  service.answer = ({ path }) => Response.json(path.endsWith('/consume') ? { startUrl } : {});
  setWebClient(service);
  const before = appStore.get(authStateAtom);
  appStore.set(authStateAtom, { ...before, status: 'authenticated' });
  onTestFinished(() => appStore.set(authStateAtom, before));
  const project = { id: 'p1', name: 'shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };
  await platform.service.data.projects.upsert(project);
  await appStore.set(loadProjectsAction);
  await open('/');
  await expect.element(page.getByText('How would you like to start?')).toBeVisible();
  await expect.element(page.getByText(startUrl)).toBeVisible();
  await page.getByTestId('intent-back-btn').click();
  await page.getByRole('link', { name: 'All projects' }).last().click();
  await expect.element(page.getByTestId('project-card-p1')).toBeVisible();
});

test('who goes back to correct the address keeps the task', async () => {
  await open('/');
  await userEvent.type(page.getByRole('textbox'), 'example.com{Enter}');
  await page.getByText('Specific task').click();
  await userEvent.type(page.getByRole('textbox', { name: 'Task' }), 'Buy a lamp');
  await page.getByTestId('intent-back-btn').click();
  await page.getByText('Continue').click();
  await page.getByText('Specific task').click();
  await expect.element(page.getByRole('textbox', { name: 'Task' })).toHaveValue('Buy a lamp');
});

test.each([
  ['a teammate', undefined, 'Shared with you', 'New chat'],
  ['the organisation', 'org' as const, 'New chat', 'Shared with you'],
])('a narrow window knows what a project of %s allows', async (_, sharedVia, offered, absent) => {
  const time = Date.now();
  const project = { id: 'p1', name: 'shop', defaultUrl: null, createdAt: time, updatedAt: time };
  await platform.service.data.projects.upsert({ ...project, isOwner: false, sharedVia });
  await appStore.set(loadProjectsAction);
  await page.viewport(390, 800);
  setWebClient(new FakeWebService());
  await open('/projects/p1/v2');
  const named = (name: string) => page.getByText(name).or(page.getByTitle(name));
  await expect.element(named(offered).first()).toBeVisible();
  expect(named(absent).query()).toBeNull();
  if (sharedVia !== 'org') return;
  // In a wide window the sidebar has it.
  await page.getByRole('button', { name: 'Menu' }).click();
  await page.getByRole('menuitem', { name: 'Activity' }).click();
  await expect.element(page.getByRole('heading', { name: 'Activity' })).toBeVisible();
});

test('the keyboard goes through a project, but a text field keeps its keys', async () => {
  const time = Date.now();
  const project = { id: 'p1', name: 'shop', defaultUrl: null, createdAt: time, updatedAt: time };
  await platform.service.data.projects.upsert(project);
  const plan = {
    id: 't1',
    projectId: 'p1',
    title: 'Buy a lamp',
    steps: [],
    createdAt: time,
    updatedAt: time,
  };
  await platform.service.data.testPlans.upsert(plan);
  await appStore.set(loadProjectsAction);
  await open('/projects/p1/v2');
  await expect.element(page.getByTestId('sidebar-test-plan')).toBeVisible();
  const isOnPlan = () => page.getByTestId('sidebar-test-plan').element().ariaCurrent === 'page';

  await page.getByRole('textbox', { name: 'Message' }).click();
  await userEvent.keyboard('{Control>}{Shift>}{ArrowDown}{/Shift}{/Control}');
  expect(isOnPlan()).toBe(false);
  page.getByTestId('sidebar-logo').element().focus();
  await userEvent.keyboard('{Control>}{Shift>}{ArrowDown}{/Shift}{/Control}');
  await expect.poll(isOnPlan).toBe(true);
});

test('however much a project holds, the links beside its lists stay in the window', async () => {
  await page.viewport(1200, 500);
  const times = { createdAt: 1, updatedAt: 1 };
  await platform.service.data.projects.upsert({ id: 'p1', name: 'shop', defaultUrl: null, ...times });
  for (let place = 0; place < 9; place++) {
    const plan = { id: `t${place}`, projectId: 'p1', title: `Plan ${place}`, steps: [], ...times };
    await platform.service.data.testPlans.upsert(plan);
  }
  await appStore.set(loadProjectsAction);
  await open('/projects/p1/test-plans-v2');
  const sidebar = page.getByRole('complementary', { name: 'Project' });
  const last = sidebar.getByText(/^View all/);
  await expect.element(last).toBeInTheDocument();
  const links = ['Test plans 9', 'Issues', 'All projects'].map(name => sidebar.getByRole('link', { name }));
  for (const link of [...links, sidebar.getByRole('button', { name: 'Settings' })]) {
    await expect.element(link).toBeInViewport({ ratio: 1 });
  }
  // What the keyboard reaches comes out from behind them.
  const entry = sidebar.getByTestId('sidebar-test-plan').last().element() as HTMLElement;
  entry.focus();
  const { left, top, height } = entry.getBoundingClientRect();
  expect(document.elementFromPoint(left + 20, top + height / 2)).toBe(entry);
});

test('a page begins at its top, and is found again where it was left', async () => {
  const times = { createdAt: 1, updatedAt: 1 };
  for (let place = 0; place < 20; place++) {
    const project = { id: `p${place}`, name: `Shop ${place}`, defaultUrl: null, ...times };
    await platform.service.data.projects.upsert(project);
  }
  await appStore.set(loadProjectsAction);
  await open('/');
  const main = page.getByRole('main').element();
  main.scrollTop = 900;
  await userEvent.click(page.getByTitle('Settings', { exact: true }));
  await expect.element(page.getByRole('heading', { name: 'Global settings' })).toBeVisible();
  expect(main.scrollTop).toBe(0);
  await userEvent.click(page.getByRole('button', { name: 'Back' }));
  await expect.poll(() => main.scrollTop).toBe(900);
});

test('where people sign in, a project opens only to them', async () => {
  const before = appStore.get(authStateAtom);
  const config = appStore.get(authConfigAtom);
  onTestFinished(() => {
    appStore.set(signInServiceAtom, null);
    appStore.set(authConfigAtom, config);
    appStore.set(authStateAtom, before);
  });
  const signedIn = { ...before, status: 'authenticated' as const };
  appStore.set(authConfigAtom, { webApiUrl: 'https://service.test', authDisabled: false });
  appStore.set(authStateAtom, { ...before, status: 'unauthenticated' });
  appStore.set(signInServiceAtom, {
    openSignIn: async () => {},
    async handleAuthCallback({ accessToken, refreshToken }) {
      const isKnown = accessToken === 'a.b.c' && refreshToken === 'later';
      if (isKnown) appStore.set(authStateAtom, signedIn);
      return isKnown;
    },
    retryAuth: async () => appStore.set(authStateAtom, signedIn),
    dismissAuthError() {},
    ensureAuthenticated: async () => true,
    signOut: async () => {},
  });
  // The web service has just sent the user back, so the page must not send them there once more.
  sessionStorage.setItem('projectAuthGate:redirectedAt', String(Date.now()));
  await open('/projects/p1/issues');
  await page.getByRole('button', { name: 'Log in with token' }).click();
  const token = page.getByLabelText('Authentication token');
  await userEvent.type(token, 'wrong{Enter}');
  await expect.element(page.getByText('Invalid token. Please check and try again.')).toBeVisible();
  await userEvent.fill(token, ' a.b.c:::later ');
  await page.getByRole('button', { name: 'Submit' }).click();
  await expect.element(token).not.toBeInTheDocument();

  const error = { type: 'network' as const, message: '', retryAt: Date.now() + 60_000, retryCount: 1 };
  appStore.set(authStateAtom, { ...signedIn, status: 'auth_error', error });
  await expect.element(page.getByText(/Retrying in \d\ds/)).toBeVisible();
  await page.getByRole('button', { name: 'Retry now' }).click();
  await expect.element(page.getByText('Connection issue')).not.toBeInTheDocument();
});

test('what the user was writing in a plan can be read when its project is not theirs any more', async () => {
  const [state, config] = [appStore.get(authStateAtom), appStore.get(authConfigAtom)];
  onTestFinished(() => {
    appStore.set(authConfigAtom, config);
    appStore.set(authStateAtom, state);
  });
  appStore.set(authConfigAtom, { webApiUrl: 'https://service.test', authDisabled: false });
  appStore.set(authStateAtom, { ...state, status: 'authenticated' });
  appStore.set(planDraftsAtom, { plan: { text: '1. Ask for the bill', from: '' } });
  await open('/projects/gone/test-plans-v2/plan');
  await expect.element(page.getByText('This project is not among yours')).toBeVisible();
  await expect.element(page.getByText('1. Ask for the bill')).toBeVisible();
});

test('with as many chats open as there may be, the button for a new one says what to do', async () => {
  const project = { id: 'p1', name: 'shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };
  await platform.service.data.projects.upsert(project);
  await appStore.set(loadProjectsAction);
  const openSessionIds = Array.from({ length: MAX_OPEN_CHATS }, (_, place) => `chat${place}`);
  const count = vi.spyOn(chatRepo, 'countMessages').mockResolvedValue(1);
  onTestFinished(() => {
    count.mockRestore();
    appStore.set(chatTabsAtom, {});
  });
  await open('/projects/p1/test-plans-v2');
  appStore.set(chatTabsAtom, { p1: { openSessionIds, activeSessionId: 'chat0', draftSessionIds: [] } });
  const button = page.getByRole('button', { name: 'Maximum 8 chats open' });
  await expect.element(button).toBeVisible();
  (button.element() as HTMLElement).click();
  await expect.element(page.getByText(/Close one to start another/)).toBeVisible();
});

test('chats that cannot be read, renamed or deleted say so', async () => {
  const project = { id: 'p1', name: 'shop', defaultUrl: null, createdAt: 1, updatedAt: 1 };
  await platform.service.data.projects.upsert(project);
  await appStore.set(loadProjectsAction);
  const purpose = { title: 'Checkout', kind: 'assistant_v2' } as const;
  const { id } = await chatRepo.createSession('p1', await defaultProjectSessionConfig('p1'), purpose);
  await open('/projects/p1/v2');
  const refuse = new Error('The disk is full');
  vi.spyOn(chatRepo, 'updateSessionTitle').mockRejectedValue(refuse);
  vi.spyOn(chatRepo, 'updateSessionFields').mockRejectedValue(refuse);
  const list = vi.spyOn(chatRepo, 'listSessions').mockRejectedValue(refuse);
  await page.getByRole('button', { name: 'Chat history' }).click();
  const history = page.getByRole('dialog', { name: 'Chat history' });
  await expect.element(history.getByText('The chats could not be read')).toBeVisible();
  list.mockRestore();
  await history.getByRole('button', { name: 'Try again' }).click();
  const chat = history.getByRole('listitem').filter({ hasText: 'Checkout' });
  await chat.getByRole('button', { name: 'Rename' }).click();
  await userEvent.fill(history.getByRole('textbox', { name: 'Title' }), 'Basket');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('The chat was not renamed: The disk is full')).toBeVisible();
  await chat.getByRole('button', { name: 'Delete' }).dblClick();
  appStore.set(chatActivityOf(id), { isRunning: true, actions: {} });
  await expect.element(chat.getByText(/agent is still working/)).toBeVisible();
  expect(page.getByText(/was not deleted/).elements()).toEqual([]);
  appStore.set(chatActivityOf(id), { isRunning: false, actions: {} });
  await chat.getByRole('button', { name: 'Delete' }).click();
  await expect.element(page.getByText('The chat was not deleted: The disk is full')).toBeVisible();
});

test.each([
  ['/assets/index-new_1.js', true],
  ['/assets/index-old.js', false],
  ['/other.js', false],
])('a page that serves %s has a newer build: %s', async (script, isNewer) => {
  vi.spyOn(window, 'fetch').mockResolvedValue(new Response(`<script src=".${script}"></script>`));
  expect(await isNewBuildAvailable('/assets/index-old.js')).toBe(isNewer);
});

function Failing(): never {
  throw new Error('broken');
}

test('a page that fails while it is shown is replaced by the way out, which ends no agent without a question', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await open('/', [{ path: '/', element: <Failing />, errorElement: <RouteErrorScreen /> }]);
  await expect.element(page.getByRole('button', { name: 'Reload App' })).toBeVisible();

  vi.stubGlobal('desktopAPI', {});
  onTestFinished(() => {
    vi.unstubAllGlobals();
    appStore.set(runsUnderWayAtom, {});
  });
  const close = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(close()).toBe(true);
  appStore.set(runsUnderWayAtom, { run: 'plan' });
  expect(close()).toBe(false);
  await expect.element(page.getByRole('dialog', { name: 'Close the window?' })).toBeVisible();
});

test('in a browser, a page that is closed asks first while a batch or a decision is still on its way', async () => {
  await open('/', [{ path: '/', element: <ClosingWindow /> }]);
  onTestFinished(() => appStore.set(batchRunAtom, null));
  const close = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const refused = { testPlanId: 'b', testPlanTitle: 'Pay', status: 'error', failure: 'In use' } as const;
  const show = (status: 'pending' | 'running') =>
    appStore.set(batchRunAtom, {
      ...{ batchRunId: 'night', projectId: 'p1', mode: 'sequential', status: 'running', startedAt: 1 },
      entries: [{ testPlanId: 'a', testPlanTitle: 'Buy', status }, refused],
    });
  expect(close()).toBe(true);
  show('pending');
  expect(close()).toBe(false);
  show('running');
  expect(close()).toBe(true);
  appStore.set(decisionsUnderWayAtom, 1);
  expect(close()).toBe(false);
  appStore.set(decisionsUnderWayAtom, 0);
});
