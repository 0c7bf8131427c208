import type { MobileSessionConfig, MobileSessionInitResult } from '@zorvanta/engine-core';
import { AndroidSetup } from './androidSetup.ts';
import { IosSetup } from './iosSetup.ts';
import type { Phones } from './phones.ts';

/** Makes the phone and the app on it ready for an agent's first action. */
export async function initializeSession(
  phones: Phones,
  sessionId: string,
  config: MobileSessionConfig,
  signal?: AbortSignal,
): Promise<MobileSessionInitResult> {
  const Setup = config.deviceType === 'ios' ? IosSetup : AndroidSetup;
  const setup = new Setup(phones, sessionId, config, signal);
  const appLaunched = await setup.run();
  phones.agents.enter(sessionId, config, appLaunched);
  // The picture comes first: it tells how the phone lies by now.
  const screenshot = await phones.agents.takeScreenshot(sessionId, signal);
  const screenSize = await phones.agents.getScreenSize(sessionId, signal);
  return { screenSize, screenshot, initWarnings: setup.warnings, appLaunched };
}
