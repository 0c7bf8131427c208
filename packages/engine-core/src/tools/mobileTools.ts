// What the engine knows about actions on a phone by their name alone.
import type { MobileConfig } from '@zorvanta/shared-types';
import { mobileActionsOf } from '../contracts/actionKinds.ts';
import { mobileActionTools } from './mobileToolDefs.ts';

export const MOBILE_TOOL_NAMES: ReadonlySet<string> = new Set(mobileActionTools.map(({ name }) => name));
export const isMobileAction = (name: string): boolean => MOBILE_TOOL_NAMES.has(name);

/**
 * After these the agent sees another screen, so what it noticed on the last one has to be noted before. Of the
 * device's buttons only BACK and HOME lead away.
 */
export const OBSERVATION_STATE_CHANGING_MOBILE_ACTIONS = mobileActionsOf('click', 'navigate', 'key');

/** Whether the agent works from screenshots alone, without a list of the elements on the screen. */
export const isMobileVisionOnly = (config: MobileConfig | undefined): boolean =>
  (config?.mobileAgentMode ?? 'vision') === 'vision';

const labels = new Map(mobileActionTools.map(({ name, label }) => [name, label]));

/** What the user reads while an action runs. */
export const formatMobileActionName = (name: string): string =>
  labels.get(name) ?? name.replace(/^mobile_/, '').replaceAll('_', ' ');
