import type { MobileConfig, SessionConfig } from '@zorvanta/shared-types';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { IMobileMcpService, MobileMcpToolResult } from '../contracts/mobileService.ts';
import type { AgentSessionEvents } from '../contracts/runtime.ts';
import type { ISecretsService } from '../contracts/services.ts';
import { TypedEmitter } from '../emitter.ts';
import { MobileActionExecutor } from './mobileActionExecutor.ts';

const APP = 'com.shop.app';
const logged: unknown[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  logged.length = 0;
  for (const method of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...parts) => void logged.push(...parts));
  }
});
afterEach(() => vi.useRealTimers());

const says = (text: string, isError = false): MobileMcpToolResult => ({
  content: [{ type: 'text', text }],
  isError,
});

/** A phone of 1080 x 2400 that answers "Done" to everything but what `answers` has. */
function phone(answers: Record<string, MobileMcpToolResult | Error> = {}, secretsService?: ISecretsService) {
  const calls: [string, Record<string, unknown>][] = [];
  const mobileMcp = {
    async callTool(_sessionId: string, name: string, args: Record<string, unknown>) {
      calls.push([name, args]);
      const answer = answers[name] ?? says('Done');
      if (answer instanceof Error) throw answer;
      return answer;
    },
    takeScreenshot: async () => ({ base64: 'PICTURE', mimeType: 'image/png' }),
    clearFocusedInput: async () => void calls.push(['clear', {}]),
    getActiveDevice: async () => ({ deviceId: 'emulator-5554', avdName: null, platform: 'android' }),
  } as unknown as IMobileMcpService;
  const events: string[] = [];
  const host = new TypedEmitter<AgentSessionEvents>();
  host.on('action:progress', ({ action }) => events.push(action.status));
  host.on('tap:indicator', ({ normX, normY }) => events.push(`tap ${normX},${normY}`));
  host.on('screencast:pause-polling', () => events.push('pause'));
  host.on('screencast:resume-polling', () => events.push('resume'));
  const saved: string[] = [];
  const images = { save: async ({ base64 }: { base64: string }) => void saved.push(base64) };
  const cleared: string[] = [];
  const devices = { clearAppData: async (...names: string[]) => void cleared.push(...names) };
  const executor = new MobileActionExecutor(host, mobileMcp, images, secretsService, devices as never);
  executor.setScreenSize({ width: 1080, height: 2400 });

  async function run(
    actionName: string,
    args: Record<string, unknown> = {},
    {
      skipScreenshot = false,
      ...config
    }: Partial<SessionConfig> & { mobileConfig?: MobileConfig; skipScreenshot?: boolean } = {},
  ) {
    const done = executor.execute('s1', actionName, args, 'p1', config as SessionConfig, {
      stepIndex: 1,
      turnTimestamp: 1_700_000_000,
      skipScreenshot,
    });
    await vi.runAllTimersAsync();
    return done;
  }
  return { run, calls, events, saved, cleared };
}

const withElements: MobileConfig = { mobileAgentMode: 'vision_elements', appIdentifier: APP };
const elements = (...list: unknown[]) => says(`Found these elements on screen: ${JSON.stringify(list)}`);

test('a tap goes to the point on the screen, and the live view rests meanwhile', async () => {
  const { run, calls, events, saved } = phone();
  const { result, response, message } = await run('mobile_tap', { x: 500, y: 250, intent: 'Open the cart' });
  expect(calls).toEqual([['mobile_click_on_screen_at_coordinates', { x: 540, y: 600 }]]);
  expect(events).toEqual(['started', 'tap 500,250', 'pause', 'resume', 'pause', 'resume', 'completed']);
  expect(result.screenshot).toBe('PICTURE');
  expect(response).toEqual({ url: '', status: 'ok' });
  expect(message).toMatchObject({
    actionName: 'mobile_tap',
    hasScreenshot: true,
    actionArgs: { x: 500, stepText: 'Open the cart' },
  });
  expect(saved).toHaveLength(1);
});

test.each<[string, MobileMcpToolResult | Error, string]>([
  ['the server marks it', says('Tap was not delivered', true), 'Tap was not delivered'],
  ['the device is gone', says("device 'emulator-5554' not found"), "device 'emulator-5554' not found"],
  ['the connection breaks', new Error('Request timed out'), 'Request timed out'],
])('a failed tap is never "ok": %s', async (_, answer, error) => {
  const { run, events } = phone({ mobile_click_on_screen_at_coordinates: answer });
  expect(await run('mobile_tap', { x: 1, y: 1 })).toEqual({
    result: { screenshot: '', url: '' },
    response: { url: '', status: 'error', error },
  });
  expect(events.slice(-3)).toEqual(['pause', 'resume', 'error']);
});

test.each<[string, Record<string, unknown>, string, Record<string, unknown>]>([
  [
    'mobile_swipe',
    { direction: 'up', distance: 500 },
    'mobile_swipe_on_screen',
    { direction: 'up', distance: 1200 },
  ],
  [
    'mobile_swipe',
    { direction: 'left', distance: 500, from_x: 0, from_y: 100 },
    'mobile_swipe_on_screen',
    { direction: 'left', distance: 540, x: 0, y: 240 },
  ],
  ['mobile_install_app', {}, 'mobile_install_app', { path: '/shop.apk' }],
  ['mobile_uninstall_app', {}, 'mobile_uninstall_app', { bundle_id: APP }],
  ['mobile_stop_app', {}, 'mobile_terminate_app', { packageName: APP }],
])('%s %j', async (actionName, args, tool, sent) => {
  const { run, calls } = phone();
  await run(actionName, args, { mobileConfig: { appIdentifier: APP, apkPath: '/shop.apk' } });
  expect(calls).toEqual([[tool, sent]]);
});

test.each([
  ['mobile_restart_app', {}, 'No app identifier configured'],
  ['mobile_stop_app', {}, 'No app identifier configured'],
  ['mobile_uninstall_app', {}, 'No app identifier configured'],
  ['mobile_clear_app_data', {}, 'No app identifier configured'],
  ['mobile_install_app', {}, 'No app file configured'],
  ['mobile_tap', { x: 3 }, 'mobile_tap needs x and y as numbers from 0 to 1000'],
  ['constructor', {}, 'Unknown mobile action: constructor'],
])('%s %j fails clearly and does not reach the device', async (actionName, args, error) => {
  const { run, calls } = phone();
  expect((await run(actionName, args)).response).toEqual({ url: '', status: 'error', error });
  expect(calls).toEqual([]);
});

test('an app that was not running is restarted all the same', async () => {
  const { run } = phone({ mobile_terminate_app: says('found nothing to terminate', true) });
  const { response } = await run('mobile_restart_app', {}, { mobileConfig: withElements });
  expect(response).toMatchObject({ status: 'ok', pageSnapshot: `Restarted ${APP}.` });
  const stuck = phone({ mobile_terminate_app: says('permission denied', true) });
  expect((await stuck.run('mobile_restart_app', {}, { mobileConfig: withElements })).response.status).toBe(
    'error',
  );
});

test('clearing the data of the app needs no look at the screen', async () => {
  const { run, cleared } = phone();
  const { response, message } = await run('mobile_clear_app_data', {}, { mobileConfig: withElements });
  expect(cleared).toEqual(['emulator-5554', APP]);
  expect(response.pageSnapshot).toBe(`Cleared data for ${APP}.`);
  expect(message?.hasScreenshot).toBe(false);
});

test('what the model reads depends on its mode, but it always gets the list of apps that it asked for', async () => {
  const { run } = phone({ mobile_list_apps: says('Shop, Mail') });
  const tap = { x: 1, y: 1 };
  expect((await run('mobile_tap', tap)).response.pageSnapshot).toBeUndefined();
  expect((await run('mobile_tap', tap, { mobileConfig: withElements })).response.pageSnapshot).toBe('Done');
  expect((await run('mobile_list_installed_apps')).response.pageSnapshot).toBe('Shop, Mail');
  expect(await run('mobile_tap', tap, { skipScreenshot: true })).toMatchObject({
    result: { screenshot: '' },
    response: { pageSnapshot: 'Done' },
  });
});

describe('typing', () => {
  const typed = (calls: [string, Record<string, unknown>][]) =>
    calls.filter(([name]) => name === 'mobile_type_keys').map(([, { text }]) => text);

  test.each<[string, string[]]>([
    ['123456', ['1', '2', '3', '4', '5', '6']],
    ['1234567890', ['1234567890']],
    ['a{{timestamp}}', ['a1700000000']],
    ['{{unique-email}}', ['me@home.test']],
  ])('%j', async (text, expected) => {
    const { run, calls } = phone();
    const { response } = await run(
      'mobile_type_text',
      { text, submit: true },
      { userProvidedTestEmail: 'me@home.test' },
    );
    expect(response.status).toBe('ok');
    expect(calls[0]).toEqual(['clear', {}]);
    expect(typed(calls)).toEqual(expected);
  });

  test('the token of the testing address is never typed as it stands', async () => {
    const { run, calls } = phone();
    expect((await run('mobile_type_text', { text: '{{unique-email}}' })).response.status).toBe('error');
    expect(calls).toEqual([]);
  });

  test.each<[string, ISecretsService]>([
    ['one by one', { getProjectCredentialSecret: async () => 'pa$s word1' }],
    [
      'all together',
      { getProjectCredentialsWithSecrets: async () => [{ name: 'admin', secret: 'pa$s word1' }] },
    ],
  ])('a credential from a store that gives them %s shows up nowhere', async (_, secretsService) => {
    const args = { credentialName: 'admin' };
    const config = { mobileConfig: withElements };
    const shown = phone(
      {
        mobile_type_keys: says('Typed pa$s word1'),
        mobile_list_elements_on_screen: elements({
          type: 'android.widget.EditText',
          text: 'pa$s word1',
          coordinates: { x: 0, y: 0, width: 108, height: 240 },
        }),
      },
      secretsService,
    );
    const typing = await shown.run('mobile_type_credential', args, config);
    expect(typed(shown.calls)).toEqual(['pa$s word1']);
    expect(typing.response.pageSnapshot).toBe('Elements on screen:\n[EditText] "[hidden]" (50, 50)');
    expect(typing.message).toMatchObject({ actionName: 'mobile_type_text', actionArgs: args });

    const failing = phone(
      { mobile_type_keys: new Error('Command failed: input text pa\\$s%sword1') },
      secretsService,
    );
    const failure = await failing.run('mobile_type_credential', args, config);
    expect(failure.response.error).toContain('Command failed');
    expect(JSON.stringify([typing, failure, logged])).not.toMatch(/word1/);
  });

  test.each([
    [{ credentialName: ' ' }, {}, 'credentialName is required'],
    [{ credentialName: 'admin' }, {}, 'Credential storage not available'],
    [
      { credentialName: 'guest' },
      { getProjectCredentialsWithSecrets: async () => [] },
      'Credential not found: guest',
    ],
  ])('%j fails', async (args, secretsService, error) => {
    expect((await phone({}, secretsService).run('mobile_type_credential', args)).response.error).toBe(error);
  });

  test('a password that the agent writes out is stored and shown without it', async () => {
    const { run } = phone();
    const args = { text: 'hunter2!', intent: 'Type the password hunter2!' };
    const { message } = await run('mobile_type_text', args);
    expect(JSON.stringify([message, logged])).not.toContain('hunter2');
  });
});
