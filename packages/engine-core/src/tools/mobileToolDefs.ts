// Everything an agent can do on a phone, as the model is told it.
import { z } from 'zod';
import type { MobileActionName } from '../contracts/actionKinds.ts';
import {
  type AiToolDefinition,
  type DefinedTool,
  defineTool,
  toToolSet,
  withIntentFields,
} from './defineTool.ts';

/**
 * A name outside `MobileActionName` does not compile, which ties the tools to the actions that the
 * contract knows. Without `fields` the schema is an empty object: the tool takes no arguments.
 */
function mobileTool(
  name: MobileActionName,
  label: string,
  description: string,
  fields: z.ZodRawShape = {},
): DefinedTool {
  // Passes no `declaration`, so `defineTool` sets `{}` and the tool is declared just as its schema
  // says. Rules that span several fields would be lost on the way to the sets, since
  // `withIntentFields` builds a new object from the shape alone.
  return defineTool(name, description, z.object(fields), { label });
}

/** From 0 to 1000 across the screen, as the prompt says. */
const pointFields = { x: z.number(), y: z.number() };
const submit = z.boolean().optional().describe('Press Enter afterwards, which also puts the keyboard away');

/**
 * Android's list spreads these behind BACK, so a button added here is offered on both platforms.
 */
const IOS_BUTTON_ENUM = ['HOME', 'ENTER', 'VOLUME_UP', 'VOLUME_DOWN'] as const;

/**
 * Stands above the tools because their descriptions are put together while the module loads.
 */
const TOKENS = '"{{unique}}" (letters) and "{{timestamp}}" (digits) in the text become new in every run.';

/**
 * The iPhone's list, both tool sets and the names and labels in `mobileTools.ts` follow from this
 * one. A new entry therefore reaches iPhones too, unless `IOS_EXCLUDED_TOOLS` names it. The values
 * "if left out" are told to the model but not filled in by the schema: without `duration_ms` the
 * parsed arguments hold no 1000.
 */
export const mobileActionTools: DefinedTool[] = [
  mobileTool('mobile_screenshot', 'Taking screenshot', 'See the screen as it is now.'),
  mobileTool('mobile_tap', 'Tapping', 'Tap.', pointFields),
  mobileTool('mobile_long_press', 'Long pressing', 'Press and hold.', {
    ...pointFields,
    duration_ms: z.number().optional().describe('1000 if left out'),
  }),
  mobileTool(
    'mobile_swipe',
    'Swiping',
    'Swipe: up and down to scroll, left and right to turn pages, or along a slider.',
    {
      direction: z.enum(['up', 'down', 'left', 'right']),
      distance: z.number().optional().describe('500 if left out'),
      from_x: z.number().optional().describe('The middle if left out'),
      from_y: z.number().optional(),
    },
  ),
  mobileTool(
    'mobile_type_text',
    'Typing text',
    `Type into the focused field, in place of what it holds. ${TOKENS} A line break presses Enter. Android has keys for English letters, digits and signs only, and none for "ü".`,
    { text: z.string(), submit },
  ),
  mobileTool('mobile_press_button', 'Pressing button', 'Press a button of the device.', {
    button: z.enum(['BACK', ...IOS_BUTTON_ENUM]),
  }),
  mobileTool('mobile_open_url', 'Opening URL', 'Open an address in the browser, or a link into an app.', {
    url: z.string(),
  }),
  mobileTool('mobile_launch_app', 'Launching app', 'Bring an app to the front.', {
    packageName: z.string(),
  }),
  mobileTool(
    'mobile_type_credential',
    'Entering credentials',
    'Type the secret of a stored credential, which you never see, into the focused field.',
    { credentialName: z.string().describe('As PROJECT MEMORY lists it'), submit },
  ),
  mobileTool(
    'mobile_uninstall_app',
    'Uninstalling app',
    "Remove the app under test and all that it knows. Only if the project's file brings it back.",
  ),
  mobileTool(
    'mobile_install_app',
    'Installing app',
    "Install the app under test from the project's file, and keep its data.",
  ),
  mobileTool('mobile_clear_app_data', 'Clearing app data', 'Reset the app, as if newly installed.'),
  mobileTool(
    'mobile_list_installed_apps',
    'Listing installed apps',
    'List the apps that somebody has installed.',
  ),
  mobileTool('mobile_stop_app', 'Stopping app', 'Stop the app under test.'),
  mobileTool('mobile_restart_app', 'Restarting app', 'Stop the app under test and open it again.'),
];

// ---- What an iPhone does differently ----

const IOS_EXCLUDED_TOOLS: ReadonlySet<string> = new Set(['mobile_clear_app_data']);

/**
 * Keys must match the tool's name exactly, as any string compiles here. A property given here
 * replaces the whole property, so an `inputSchema` has to list all the fields that remain.
 */
const ON_IOS: Partial<Record<string, Partial<DefinedTool>>> = {
  mobile_press_button: { inputSchema: z.object({ button: z.enum(IOS_BUTTON_ENUM) }) },
  mobile_type_text: {
    description: `Type into the focused field, behind what it holds. ${TOKENS} A line break presses Enter.`,
  },
};

/**
 * The differences are spread last so that they win: `mobile_press_button` keeps its label and
 * description but loses BACK. For a tool without an entry, spreading `undefined` changes nothing.
 */
export const iosActionTools = mobileActionTools
  .filter(({ name }) => !IOS_EXCLUDED_TOOLS.has(name))
  .map(tool => ({ ...tool, ...ON_IOS[tool.name] }));

// ---- The sets ----

export const MOBILE_TOOL_SET_WITH_INTENT = toToolSet(mobileActionTools.map(withIntentFields));
/**
 * Intent fields are added after the iPhone's differences. The other way round, the replaced schema
 * of `mobile_press_button` would have lost `intent` and `screen`.
 */
const IOS_TOOL_SET_WITH_INTENT = toToolSet(iosActionTools.map(withIntentFields));

/** Every value but "android" means an iPhone. */
export const getMobileToolSetWithIntentForPlatform = (platform: string): Record<string, AiToolDefinition> =>
  platform === 'android' ? MOBILE_TOOL_SET_WITH_INTENT : IOS_TOOL_SET_WITH_INTENT;
