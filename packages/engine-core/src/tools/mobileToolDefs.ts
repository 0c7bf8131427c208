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
const pointFields = {
  x: z.number().describe('X coordinate (0-1000 scale, left to right)'),
  y: z.number().describe('Y coordinate (0-1000 scale, top to bottom)'),
};
const submit = z
  .boolean()
  .optional()
  .describe(
    'Press Enter/Done after typing, which also dismisses the keyboard (default: false). Use true on the last field of a form, so that the keyboard does not cover the buttons you tap next.',
  );

const IOS_BUTTON_ENUM = ['HOME', 'ENTER', 'VOLUME_UP', 'VOLUME_DOWN'] as const;

export const mobileActionTools: DefinedTool[] = [
  defineTool('mobile_screenshot', 'Capture a screenshot of the current device screen.', noArguments, {
    label: 'Taking screenshot',
  }),
  defineTool(
    'mobile_tap',
    'Tap at normalized coordinates (0-1000 scale). Look at the screenshot to determine where to tap.',
    z.object(pointFields),
    { label: 'Tapping' },
  ),
  defineTool(
    'mobile_long_press',
    'Long press at normalized coordinates (0-1000 scale).',
    z.object(pointFields),
    { label: 'Long pressing' },
  ),
  defineTool(
    'mobile_swipe',
    'Swipe in a direction, from the center of the screen or from given coordinates.',
    z.object({
      direction: z.enum(['up', 'down', 'left', 'right']),
      distance: z.number().optional().describe('Swipe distance (0-1000 scale, default: 500)'),
      from_x: z.number().optional().describe('Start X (0-1000 scale, default: 500 = center)'),
      from_y: z.number().optional().describe('Start Y (0-1000 scale, default: 500 = center)'),
    }),
    { label: 'Swiping' },
  ),
  defineTool(
    'mobile_type_text',
    'Type text into the currently focused input field.',
    z.object({
      text: z
        .string()
        .describe(
          'The text to type. It replaces any existing content of the focused field. For values that must be unique per run, use the token "{{unique}}" in name and text fields (letters only, e.g. "John{{unique}}") or "{{timestamp}}" in email addresses and ids (digits). Tokens are replaced at execution time.',
        ),
      submit,
    }),
    { label: 'Typing text' },
  ),
  defineTool(
    'mobile_press_button',
    'Press a device button.',
    z.object({ button: z.enum(['BACK', ...IOS_BUTTON_ENUM]) }),
    { label: 'Pressing button' },
  ),
  defineTool(
    'mobile_open_url',
    'Open a URL in the device browser.',
    z.object({ url: z.string().describe('URL to open') }),
    { label: 'Opening URL' },
  ),
  defineTool(
    'mobile_launch_app',
    'Launch or re-launch the app under test.',
    z.object({ packageName: z.string().describe('Package name of the app') }),
    { label: 'Launching app' },
  ),
  defineTool(
    'mobile_type_credential',
    `Type the hidden secret or password of a stored project credential into the focused field. This tool ONLY types the hidden secret value. The credential's login is visible in PROJECT MEMORY: type it (or its name, when it has no login) as plain text with mobile_type_text. Use only credential names listed in PROJECT MEMORY. Never guess one.`,
    z.object({
      credentialName: z.string().describe('Exact name of a credential from PROJECT MEMORY'),
      submit,
    }),
    { label: 'Entering credentials' },
  ),
  defineTool(
    'mobile_uninstall_app',
    'Uninstall the app under test. Use it when the APK install fails on a version downgrade or signature mismatch.',
    noArguments,
    { label: 'Uninstalling app' },
  ),
  defineTool(
    'mobile_install_app',
    "Install the app under test from the project's configured APK file. Run mobile_uninstall_app first if reinstalling.",
    noArguments,
    { label: 'Installing app' },
  ),
  defineTool(
    'mobile_clear_app_data',
    'Clear all data and cache of the app under test. This gives a fresh-install state without reinstalling.',
    noArguments,
    { label: 'Clearing app data' },
  ),
  defineTool(
    'mobile_list_installed_apps',
    "List all installed apps that are not part of the device's system.",
    noArguments,
    { label: 'Listing installed apps' },
  ),
  defineTool('mobile_stop_app', 'Force stop the app under test.', noArguments, { label: 'Stopping app' }),
  defineTool('mobile_restart_app', 'Force stop and relaunch the app under test.', noArguments, {
    label: 'Restarting app',
  }),
];

// ---- What an iPhone does differently ----

const IOS_EXCLUDED_TOOLS: ReadonlySet<string> = new Set(['mobile_clear_app_data']);

const iosDifferences: Record<string, Partial<DefinedTool>> = {
  mobile_press_button: {
    description:
      'Press a device button. iOS has no BACK button: swipe from the left edge of the screen to go back.',
    inputSchema: z.object({ button: z.enum(IOS_BUTTON_ENUM) }),
  },
  mobile_install_app: {
    description:
      "Install the app under test from the project's configured app file (an .app bundle or an .apk).",
  },
};

const iosActionTools = mobileActionTools
  .filter(({ name }) => !IOS_EXCLUDED_TOOLS.has(name))
  .map(tool => ({ ...tool, ...iosDifferences[tool.name] }));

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
