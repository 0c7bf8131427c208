import type { LaunchOptions } from 'playwright-core';
import { STEALTH_LAUNCH_ARGS } from './stealth.ts';

const START_LIMIT_MS = 30_000;

/** With them every window loads two hidden pages for its address bar, which cost more than the page under test. */
const ADDRESS_BAR_FEATURES = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'];

/** Scrolling sideways would leave the page where nothing scrolls. */
const SWIPE_FEATURE = 'OverscrollHistoryNavigation';

/** For every new session it would start a second page process, which most of them never use. */
const SPARE_PROCESS_FEATURE = 'SpareRendererForSitePerProcess';

/** Chromium heeds only the last list of disabled features, so ours repeats the driver's. */
export const DISABLED_FEATURES: readonly string[] = [
  // By it, pages with frames are kept out of the browser's memory.
  'DeprecateUnload',
  ...ADDRESS_BAR_FEATURES,
  SWIPE_FEATURE,
  SPARE_PROCESS_FEATURE,
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'TcpPortRandomizationWin',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
  'msForceBrowserSignIn',
  'msEdgeUpdateLaunchServicesPreferredVersion',
];

/** Arguments of the driver that would make the agents' browser another one than the user's. */
export const UNWANTED_ARGS: readonly string[] = [
  // Windows that open by themselves are blocked.
  '--disable-popup-blocking',
  // A page that changes its address without end is slowed down, so that it cannot hold up those of all other agents.
  '--disable-ipc-flooding-protection',
  // Who goes back finds a page as it was left, with all that its scripts have made of it.
  '--disable-back-forward-cache',
];

/** How the service starts every Chromium, those with an extension and a profile of their own included. */
export function launchOptions(executablePath: string, headless: boolean, env?: Record<string, string>) {
  return {
    executablePath,
    headless,
    env,
    args: [...STEALTH_LAUNCH_ARGS, `--disable-features=${DISABLED_FEATURES.join(',')}`],
    ignoreDefaultArgs: [...UNWANTED_ARGS],
    timeout: START_LIMIT_MS,
    // Agents open pages that nobody knows. Chromium refuses its sandbox to root.
    chromiumSandbox: process.getuid?.() !== 0,
    // The host decides itself what happens when it is told to stop.
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  } satisfies LaunchOptions;
}
