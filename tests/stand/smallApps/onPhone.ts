// The small applications as apps of the stand's phone, for the testers who know them from a browser.
import type { IMobileMcpService } from '../../../packages/engine-core/src/contracts/mobileService.ts';
import { type Answer, callTool } from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { initializeSession } from '../../../src/main/phones/mobileSession.ts';
import type { Phones } from '../../../src/main/phones/phones.ts';
import type { StandPhone } from '../phone/index.ts';
import { SMALL_APPS } from './apps.ts';
import type { Place } from './runs.ts';

const nameOf = (address: string): string =>
  `com.small${new URL(address).pathname.replace(/\/$/, '').replaceAll('/', '.n')}`;

/** Every application, sound and broken, as the phone wants to know them. */
export const smallPhoneApps = (siteUrl: string): Record<string, string> =>
  Object.fromEntries(
    SMALL_APPS.flatMap(({ faults }, app) =>
      ['', ...faults.keys()].map(edition => `${siteUrl}/${app}/${edition}`),
    ).map(address => [nameOf(address), address]),
  );

export const agentPhones = (phones: Phones): IMobileMcpService => ({
  initializeSession: (id, config, signal) => initializeSession(phones, id, config, signal),
  callTool: (...call) => phones.agents.callTool(...call),
  takeScreenshot: (...call) => phones.agents.takeScreenshot(...call),
  getScreenSize: (...call) => phones.agents.getScreenSize(...call),
  getActiveDevice: async id => phones.agents.getActiveDevice(id),
  findRunningAvd: async avdName => (await phones.emulators.findRunningEmulatorByAvd(avdName)) ?? null,
});

export const onPhone = (phones: Phones, { serial }: StandPhone): Place => ({
  config: address => ({
    platform: 'mobile',
    mobileConfig: {
      ...{ platform: 'android', deviceMode: 'connected', deviceId: serial },
      ...{ appIdentifier: nameOf(address), appLoadWaitSeconds: 0.5, mobileAgentMode: 'vision_elements' },
    },
  }),
  deps: { mobileMcpService: agentPhones(phones) },
  adapt: tester => {
    /** What a call of the browser's tools has left for the next answers. */
    const todo: ((screen: string) => Answer)[] = [];
    return (request, answered) => {
      const screen = textsIn(request.prompt).findLast(text => text.includes('Elements on screen:')) ?? '';
      const next = todo.shift();
      if (next) return next(screen);
      const [call] = typeof tester === 'function' ? tester(request, answered) : [];
      if (call?.type !== 'tool-call') return [];
      const args = JSON.parse(String(call.input));
      const { intent, label, text } = args;
      const tap = (name: string) => (shown: string) =>
        callTool('mobile_tap', { intent, ...placeOf(name, shown) });
      const look = () => callTool('mobile_screenshot', { intent });
      switch (call.toolName) {
        case 'click_at':
          // Without a list nobody knows where to tap.
          todo.push(tap(label));
          return look();
        case 'type_text_at':
          todo.push(tap(label), shown =>
            // A list asks back.
            shown.includes(`[Button] "${text}"`)
              ? tap(text)(shown)
              : callTool('mobile_type_text', { intent, text }),
          );
          return look();
        case 'screenshot':
        case 'wait':
        case 'wait_for_element':
          return look();
        default:
          return [call];
      }
    };
  },
});

function placeOf(name: string, screen: string): { x: number; y: number } {
  const lines = screen.split('\n');
  const line = lines.find(each => each.includes(`"${name}"`)) ?? lines.find(each => each.includes(name));
  const [, x, y] = /\((\d+), (\d+)\)/.exec(line ?? '') ?? [];
  return { x: Number(x), y: Number(y) };
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string'
    ? [value]
    : value && typeof value === 'object'
      ? Object.values(value).flatMap(textsIn)
      : [];
