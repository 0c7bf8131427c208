// The small applications as apps of the stand's phone, for the testers who know them from a browser.
import type { IMobileMcpService } from '../../../packages/engine-core/src/contracts/mobileService.ts';
import { type Answer, callTool } from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { failureText } from '../../../src/main/ipc/register.ts';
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

/** As errors of the host reach an agent. */
const fromHost = async <Answer>(answer: Promise<Answer>): Promise<Answer> => {
  try {
    return await answer;
  } catch (error) {
    throw new Error(failureText(error));
  }
};

export const agentPhones = (phones: Phones): IMobileMcpService => ({
  initializeSession: (id, config, signal) => fromHost(initializeSession(phones, id, config, signal)),
  callTool: (...call) => fromHost(phones.agents.callTool(...call)),
  takeScreenshot: (...call) => fromHost(phones.agents.takeScreenshot(...call)),
  getScreenSize: (...call) => fromHost(phones.agents.getScreenSize(...call)),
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
      const tap =
        (name: string, swipes = SWIPES) =>
        (shown: string): Answer => {
          const place = placeOf(name, shown);
          const [direction, ...left] = swipes;
          if (place?.isCovered) {
            todo.unshift(tap(name, swipes));
            return callTool('mobile_press_button', { intent, button: 'BACK' });
          }
          if (place || !direction) return callTool('mobile_tap', { intent, x: place?.x, y: place?.y });
          todo.unshift(tap(name, left));
          return callTool('mobile_swipe', { intent, direction });
        };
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
        case 'navigate':
          return callTool('mobile_restart_app', { intent });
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

/** Until what is looked for comes into view. */
const SWIPES: readonly string[] = ['up', 'up', 'up', 'down', 'down', 'down', 'down'];

/** Nothing for what is not in view. */
function placeOf(name: string, screen: string): { x: number; y: number; isCovered: boolean } | undefined {
  const lines = screen.split('\n').filter(each => each.includes(name));
  const exact = lines.filter(each => each.includes(`"${name}"`));
  // The words beside a field read the same, and may go over two lines around another one.
  const line = exact.find(each => !each.includes('[TextView]')) ?? exact[0] ?? lines[0];
  const [, x, y] = /\((\d+), (\d+)\)/.exec(line ?? '') ?? [];
  return line ? { x: Number(x), y: Number(y), isCovered: line.includes('beneath the keyboard') } : undefined;
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string'
    ? [value]
    : value && typeof value === 'object'
      ? Object.values(value).flatMap(textsIn)
      : [];
