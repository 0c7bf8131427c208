// What the engine knows about actions on a phone by their name alone.
import type { MobileConfig } from '@zorvanta/shared-types';
import { type FunctionDeclaration, toDeclarations, withIntentFields } from './defineTool.ts';
import { mobileActionTools, mobileActionToolsFor } from './mobileToolDefs.ts';

export const BASE_MOBILE_ACTIONS = toDeclarations(mobileActionTools);
export { BASE_MOBILE_ACTIONS as MOBILE_ACTIONS };
export const MOBILE_ACTIONS_WITH_INTENT = toDeclarations(mobileActionTools.map(withIntentFields));

export const getMobileActionsForPlatform = (devicePlatform = 'android'): FunctionDeclaration[] =>
  toDeclarations(mobileActionToolsFor(devicePlatform));

export const getMobileToolsForPlatform = (devicePlatform = 'android'): FunctionDeclaration[] =>
  toDeclarations(mobileActionToolsFor(devicePlatform).map(withIntentFields));

export const MOBILE_TOOL_NAMES: ReadonlySet<string> = new Set(mobileActionTools.map(({ name }) => name));
export const isMobileAction = (name: string): boolean => MOBILE_TOOL_NAMES.has(name);

/**
 * After these the agent sees another screen, so what it noticed on the last one has to be noted before. Of the
 * device's buttons only BACK and HOME lead away.
 */
export const OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS: ReadonlySet<string> = new Set([
  'mobile_tap',
  'mobile_open_url',
  'mobile_press_button',
]);

/** Whether the agent works from screenshots alone, without a list of the elements on the screen. */
export const isMobileVisionOnly = (config: MobileConfig | undefined): boolean =>
  (config?.mobileAgentMode ?? 'vision') === 'vision';

const labels = new Map(mobileActionTools.map(({ name, label }) => [name, label]));

/** What the user reads while an action runs. */
export const formatMobileActionName = (name: string): string =>
  labels.get(name) ?? name.replace(/^mobile_/, '').replaceAll('_', ' ');
