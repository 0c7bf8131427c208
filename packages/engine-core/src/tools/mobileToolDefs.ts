// Everything an agent can do on a phone, as the model is told it.
import { z } from 'zod';
import {
  type AiToolDefinition,
  type DefinedTool,
  defineTool,
  toToolSet,
  withIntentFields,
} from './defineTool.ts';

const noArguments = z.object({});
/** From 0 to 1000 across the screen, as the prompt says. */
const pointFields = { x: z.number(), y: z.number() };
const submit = z.boolean().optional().describe('Press Enter afterwards, which also puts the keyboard away');

const IOS_BUTTON_ENUM = ['HOME', 'ENTER', 'VOLUME_UP', 'VOLUME_DOWN'] as const;

export const mobileActionTools: DefinedTool[] = [
  defineTool('mobile_screenshot', 'See the screen as it is now.', noArguments, {
    label: 'Taking screenshot',
  }),
  defineTool('mobile_tap', 'Tap.', z.object(pointFields), { label: 'Tapping' }),
  defineTool('mobile_long_press', 'Press and hold.', z.object(pointFields), { label: 'Long pressing' }),
  defineTool(
    'mobile_swipe',
    'Swipe: up and down to scroll, left and right to turn pages, or along a slider.',
    z.object({
      direction: z.enum(['up', 'down', 'left', 'right']),
      distance: z.number().optional().describe('500 if left out'),
      from_x: z.number().optional().describe('The middle if left out'),
      from_y: z.number().optional(),
    }),
    { label: 'Swiping' },
  ),
  defineTool(
    'mobile_type_text',
    'Type into the focused field, in place of what it holds. "{{unique}}" (letters) and "{{timestamp}}" (digits) in the text become new in every run.',
    z.object({ text: z.string(), submit }),
    { label: 'Typing text' },
  ),
  defineTool(
    'mobile_press_button',
    'Press a button of the device.',
    z.object({ button: z.enum(['BACK', ...IOS_BUTTON_ENUM]) }),
    { label: 'Pressing button' },
  ),
  defineTool('mobile_open_url', "Open an address in the device's browser.", z.object({ url: z.string() }), {
    label: 'Opening URL',
  }),
  defineTool('mobile_launch_app', 'Bring an app to the front.', z.object({ packageName: z.string() }), {
    label: 'Launching app',
  }),
  defineTool(
    'mobile_type_credential',
    'Type the secret of a stored credential, which you never see, into the focused field.',
    z.object({ credentialName: z.string().describe('As PROJECT MEMORY lists it'), submit }),
    { label: 'Entering credentials' },
  ),
  defineTool('mobile_uninstall_app', 'Remove the app under test.', noArguments, {
    label: 'Uninstalling app',
  }),
  defineTool(
    'mobile_install_app',
    "Install the app under test from the project's file. Remove it first if it is there.",
    noArguments,
    { label: 'Installing app' },
  ),
  defineTool('mobile_clear_app_data', 'Make the app forget everything, as if newly installed.', noArguments, {
    label: 'Clearing app data',
  }),
  defineTool('mobile_list_installed_apps', 'List the apps that somebody has installed.', noArguments, {
    label: 'Listing installed apps',
  }),
  defineTool('mobile_stop_app', 'Stop the app under test.', noArguments, { label: 'Stopping app' }),
  defineTool('mobile_restart_app', 'Stop the app under test and open it again.', noArguments, {
    label: 'Restarting app',
  }),
];

// ---- What an iPhone does differently ----

const IOS_EXCLUDED_TOOLS: ReadonlySet<string> = new Set(['mobile_clear_app_data']);

const iosActionTools = mobileActionTools
  .filter(({ name }) => !IOS_EXCLUDED_TOOLS.has(name))
  .map(tool =>
    tool.name === 'mobile_press_button'
      ? { ...tool, inputSchema: z.object({ button: z.enum(IOS_BUTTON_ENUM) }) }
      : tool,
  );

/** Every value but "android" means an iPhone. */
export const mobileActionToolsFor = (platform: string): DefinedTool[] =>
  platform === 'android' ? mobileActionTools : iosActionTools;

// ---- The sets ----

export const MOBILE_TOOL_SET = toToolSet(mobileActionTools);
export const MOBILE_TOOL_SET_WITH_INTENT = toToolSet(mobileActionTools.map(withIntentFields));
const IOS_TOOL_SET = toToolSet(iosActionTools);
const IOS_TOOL_SET_WITH_INTENT = toToolSet(iosActionTools.map(withIntentFields));

export const getMobileToolSetForPlatform = (platform: string): Record<string, AiToolDefinition> =>
  platform === 'android' ? MOBILE_TOOL_SET : IOS_TOOL_SET;

export const getMobileToolSetWithIntentForPlatform = (platform: string): Record<string, AiToolDefinition> =>
  platform === 'android' ? MOBILE_TOOL_SET_WITH_INTENT : IOS_TOOL_SET_WITH_INTENT;
