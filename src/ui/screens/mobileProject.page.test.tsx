// A project whose app runs on a phone, as the user sees it.
import { appStore, createTestPlanAction, projectByIdAtom, upsertProjectAction } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';
import type { ReactNode } from 'react';
import { beforeAll, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { installReplayAgents } from '../../../tests/stand/replay/replayAgent.ts';
import { routePaths } from '../routePaths.ts';
import { ChatRoutePage } from './chat/ChatRoutePage.tsx';
import { expectAccessible, openWindow, projectId, startStage } from './stage.fixture.tsx';
import { TestPlanRoutePage } from './test-plans/TestPlanPage.tsx';

/**
 * The ids are CSS colours as well: each phone's picture is filled with its own, so a single pixel
 * tells which phone is shown.
 */
const PHONES = { red: 'Red phone', blue: 'Blue phone' };
/**
 * Set by a test to make a phone's screenshots fail; the phone stays in the list of devices.
 */
const isUnplugged = { red: false, blue: false };

type Phone = keyof typeof PHONES;

/**
 * Takes the place of the desktop host with the device calls alone, which is why the cast is
 * needed.
 */
const host = {
  device: {
    listDevices: async () =>
      Object.entries(PHONES).map(([id, displayName]) => ({ id, displayName, status: 'device', details: {} })),
    listAvds: async () => [],
    // Fails on purpose: the phones must be offered even when the simulators cannot be listed.
    listSimulators: () => Promise.reject(new Error('xcrun: not found')),
    takeScreenshot: vi.fn(async (phone: string) => {
      if (isUnplugged[phone as Phone]) throw new Error('device not found');
      return { base64: pictureOf(phone), mimeType: 'image/png' };
    }),
  },
} as unknown as DesktopAPI;

/**
 * Gives the bare base64 of a PNG, as toDataURL puts a "data:" prefix and a comma before it.
 */
function pictureOf(colour: string): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 108, height: 240 });
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = colour;
  pen.fillRect(0, 0, 108, 240);
  return canvas.toDataURL('image/png').split(',')[1]!;
}

/** The frame around them asks the host for more. */
const ROUTES = [
  { path: '/projects/:projectId/v2', element: inFrame(<ChatRoutePage />) },
  { path: '/projects/:projectId/test-plans-v2/:planId', element: inFrame(<TestPlanRoutePage />) },
  { path: '*', element: 'Another page' },
];

function inFrame(screen: ReactNode) {
  return <main style={{ height: '100vh' }}>{screen}</main>;
}

const preview = page.getByRole('region', { name: 'Device' });

/**
 * Reads one pixel of the canvas that is not hidden. In a red picture the first channel is filled
 * and the third is 0, in a blue one the reverse. No canvas, or a pixel still blank, gives
 * undefined, so this can be polled before anything is drawn.
 */
function shownColour(): string | undefined {
  const canvas = preview.query()?.querySelector<HTMLCanvasElement>('canvas:not([hidden])');
  const [red, , blue] = canvas?.getContext('2d')?.getImageData(50, 50, 1, 1).data ?? [];
  return red ? 'red' : blue ? 'blue' : undefined;
}

const mobileConfig = () => appStore.get(projectByIdAtom)(projectId)?.mobileConfig;

beforeAll(async () => {
  await startStage();
  installReplayAgents({ stepMs: 10 });
  const config: MobileConfig = {
    ...{ platform: 'android', deviceMode: 'connected', deviceId: 'red' },
    ...{ appIdentifier: 'com.shop', shouldReinstallApp: false, appLoadWaitSeconds: 2 },
  };
  // Relies on the stage having made the project, so startStage must have finished.
  const project = appStore.get(projectByIdAtom)(projectId)!;
  await appStore.set(upsertProjectAction, { ...project, targetType: 'mobile', mobileConfig: config });
  vi.stubGlobal('desktopAPI', host);
});

test('its chat shows the phone, and the user can take another one', async () => {
  await openWindow(routePaths.projectAssistant(projectId), ROUTES);
  await expect.poll(shownColour).toBe('red');
  await expectAccessible();

  const before = mobileConfig();
  await preview.getByRole('button', { name: 'Red phone' }).click();
  await page.getByRole('menuitem', { name: /^Blue phone/ }).click();
  await expect.poll(shownColour).toBe('blue');
  // Choosing a phone may change the device id only; the app's other settings have to survive it.
  expect(mobileConfig()).toEqual({ ...before, deviceId: 'blue' });

  isUnplugged.blue = true;
  // Nothing is pressed here: the preview goes on asking for pictures, and the next one fails.
  await expect.element(preview.getByText('Failed to connect to device')).toBeVisible();
  // The last good picture must not stay behind the message as if it were live.
  expect(shownColour()).toBeUndefined();
  // The phone is back before the press, so that the retry can succeed.
  isUnplugged.blue = false;
  await preview.getByRole('button', { name: 'Retry' }).click();
  await expect.poll(shownColour).toBe('blue');
});

test('the page of its plan shows it as well, and a page without it asks for no pictures', async () => {
  const steps = [{ type: 'action' as const, text: 'Open the cart' }];
  const plan = await appStore.set(createTestPlanAction, { projectId, title: 'Cart', steps });
  const router = await openWindow(routePaths.testPlan(projectId, plan.id), ROUTES);
  // Compared with the stored choice and not with a fixed colour, because the test before leaves
  // blue chosen while a run of this test alone starts with red.
  await expect.poll(shownColour).toBe(mobileConfig()?.deviceId);
  await router.navigate(routePaths.testPlans(projectId));
  await expect.element(preview).not.toBeInTheDocument();
  // Cleared only once the preview has gone, so that pictures taken for it are not counted.
  vi.mocked(host.device.takeScreenshot).mockClear();
  // That nothing happens cannot be polled for, so the test gives a late request 700 ms to show
  // itself.
  await new Promise(resolve => setTimeout(resolve, 700));
  expect(host.device.takeScreenshot).not.toHaveBeenCalled();
});
