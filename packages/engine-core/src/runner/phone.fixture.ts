// A phone without screens, for runs of which only the words count.
import type { SessionConfig } from '@zorvanta/shared-types';
import type { IMobileMcpService } from '../contracts/mobileService.ts';

const screen = {
  screenSize: { width: 720, height: 1520 },
  screenshot: { base64: '', mimeType: 'image/png' },
};

/** `strike` may throw, as the phone does when it refuses an action. */
export function onPhone(strike: (action: string) => void = () => {}) {
  const phone: Partial<IMobileMcpService> = {
    initializeSession: async () => ({ ...screen, initWarnings: [], appLaunched: true }),
    takeScreenshot: async () => screen.screenshot,
    getScreenSize: async () => screen.screenSize,
    getActiveDevice: async () => ({ deviceId: 'R5', avdName: null, platform: 'android' }),
    async callTool(_id, name) {
      strike(name);
      return { content: [{ type: 'text', text: name === 'mobile_list_elements_on_screen' ? '[]' : '' }] };
    },
  };
  const mobileConfig = { platform: 'android', deviceMode: 'connected', deviceId: 'R5' } as const;
  const config: Partial<SessionConfig> = {
    platform: 'mobile',
    mobileConfig: { ...mobileConfig, appIdentifier: 'test.kitely' },
  };
  return { config, deps: { mobileMcpService: phone as IMobileMcpService } };
}
