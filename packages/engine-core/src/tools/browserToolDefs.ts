// Everything an agent can do in the browser under test, as the model is told it.
import { VERBATIM_INPUT_ROLES } from '@zorvanta/shared-types';
import { z } from 'zod';
import type { BrowserActionArgs, BrowserActionName } from '../contracts/browserActions.ts';
import { VERBATIM_INPUT_SOURCE_ENABLED } from '../featureFlags.ts';
import { type DefinedTool, defineTool, toToolSet, withIntentFields } from './defineTool.ts';
import { buildVerbatimInputRoleGuidance } from './planStepGuidance.ts';

/** Only the runtime reads these; the browser never gets to see them. */
interface WriteNotes {
  inputRole?: z.ZodType;
  fieldPurpose?: z.ZodType;
}

/** The project is known to the runtime, which adds it. */
type ModelArgs<Name extends BrowserActionName> = Omit<BrowserActionArgs[Name], 'projectId'>;

/** Ties each argument to what the browser service takes, so that the two cannot drift apart. */
type Fields<Name extends BrowserActionName> = WriteNotes & {
  [Field in keyof ModelArgs<Name>]: z.ZodType<ModelArgs<Name>[Field]>;
};

function browserTool<Name extends BrowserActionName>(
  name: Name,
  label: string | undefined,
  description: string,
  fields: Fields<Name>,
  declaration: DefinedTool['declaration'] = {},
): DefinedTool {
  return defineTool(name, description, z.object(fields), { label, declaration });
}

// ---- Where to act ----

const refField = z
  .string()
  .optional()
  .describe('Element reference from the page snapshot (e.g. "e5"). When provided, x/y are ignored.');
const pointFields = { x: z.number().optional(), y: z.number().optional() };
const target = { ref: refField, ...pointFields };
const labelField = (details: string) =>
  z
    .string()
    .optional()
    .describe(
      `Visible or accessibility name of the control. When provided, label is preferred over ref/x/y. ${details}`,
    );

const direction = z.enum(['up', 'down', 'left', 'right']);

// ---- What is written ----

const inputRole = (
  VERBATIM_INPUT_SOURCE_ENABLED
    ? // A careless role must not cost the write; this one is never pinned in a plan.
      z.enum(VERBATIM_INPUT_ROLES).catch('other').default('other')
    : z.enum(VERBATIM_INPUT_ROLES).optional()
).describe(buildVerbatimInputRoleGuidance());

const fieldPurpose = z
  .enum(['verification_code'])
  .optional()
  .describe(
    'Set to "verification_code" whenever the value is an email or SMS verification code, one-time passcode or confirmation PIN. The runtime then requires that the code was actually read from the inbox with check_email before it is entered. Leave it unset for every other field.',
  );

const FIELD_PURPOSE_RULE =
  'Set fieldPurpose to "verification_code" when you enter a verification code, one-time passcode or confirmation PIN.';
const INPUT_ROLE_RULE = 'Set inputRole for every write from the field/action purpose, never the value shape.';

const typingOptions = {
  pressEnter: z
    .boolean()
    .optional()
    .describe('Press Enter once after the whole text has been typed (default: false)'),
  clearBeforeTyping: z.boolean().optional().describe('Clear the field before typing (default: true)'),
};
const TYPING_DEFAULTS = { pressEnter: false, clearBeforeTyping: true };

const typedResult = VERBATIM_INPUT_SOURCE_ENABLED
  ? `${INPUT_ROLE_RULE} The result carries typedIntoField plus verbatimInputSource provenance: preserve that provenance only for the matching replay step.`
  : 'The result carries typedIntoField, the accessible or visible name of the field that received the input.';
const setResult = VERBATIM_INPUT_SOURCE_ENABLED
  ? `${INPUT_ROLE_RULE} The result carries elementType, valueBefore, valueAfter and verbatimInputSource provenance.`
  : 'The result carries elementType, valueBefore and valueAfter.';

// ---- The tools ----

export const browserActionTools: DefinedTool[] = [
  browserTool('open_web_browser', 'Opening browser', 'Open the web browser session.', {}),
  browserTool('screenshot', 'Taking screenshot', 'Capture a screenshot of the current viewport.', {}),
  browserTool(
    'full_page_screenshot',
    'Capturing full page',
    'Capture a screenshot of the whole scrollable page. Use this for page exploration/verification to see all content at once.',
    {},
  ),
  browserTool(
    'switch_layout',
    'Switching viewport',
    'Switch the viewport to another layout or device size. Presets: mobile 390x844, tablet 834x1112, small_laptop 1366x768, big_laptop 1440x900.',
    {
      width: z.number().describe('Viewport width in pixels'),
      height: z.number().describe('Viewport height in pixels'),
    },
  ),
  browserTool('navigate', 'Navigating', 'Navigate to a URL.', { url: z.string() }),
  browserTool(
    'click_at',
    'Clicking',
    `Click a control by label, by ref, or at a point on the 0-1000 scale of the viewport.
- Prefer label for buttons and links with a clear visible name, above all on login pages where a "Forgot your password?" link sits next to the "Sign in" button.
- A native select answers with elementType "select" and availableOptions: then set it with set_focused_input_value.
- For a multi-select, hold modifiers ["Control"] (Windows, Linux) or ["Meta"] (Mac).
- A file input answers with elementType "file", accept and multiple: then fill it with upload_file.
- A click that starts a file download answers with elementType "download", downloadFilename and downloadUrl; the download is not saved, just detected.`,
    {
      label: labelField(
        "It is looked up in the live page, so it still hits what you see after a re-render has changed the snapshot's reference numbers.",
      ),
      ...target,
      modifiers: z
        .array(z.enum(['Control', 'Shift', 'Alt', 'Meta']))
        .optional()
        .describe(
          'Keys held during the click: Control for Ctrl+click, Meta for Cmd+click, Shift for range selection',
        ),
    },
  ),
  browserTool(
    'double_click_at',
    'Double-clicking',
    'Double-click a control. Same targeting as click_at. Enters edit mode on a cell or shape where a single click only selects. It is the main way to edit cells and shapes of canvas apps and online spreadsheets, targeted by coordinates.',
    { label: labelField(''), ...target },
  ),
  browserTool(
    'right_click_at',
    'Right-clicking',
    'Open the context menu of an element, by ref or at a point on the 0-1000 scale.',
    target,
  ),
  browserTool(
    'hover_at',
    'Hovering',
    'Hover over an element, by ref or at a point on the 0-1000 scale.',
    target,
  ),
  browserTool(
    'type_text_at',
    'Typing text',
    `Type into a text field found by label, by ref, or at a point on the 0-1000 scale. Prefer label where labelled fields stand next to each other, e.g. a contract number field beside a booking number field.
Use ONLY for text inputs (input, textarea, contenteditable). Never for native selects: set them with set_focused_input_value.
${typedResult} Check that typedIntoField names the field you meant to type into.
${FIELD_PURPOSE_RULE}`,
    {
      ref: refField,
      label: labelField('It tells neighbours such as "Contract #" and "Booking #" apart.'),
      ...pointFields,
      text: z
        .string()
        .describe(
          'The text to type. Line breaks in it are typed as soft line breaks (Shift+Enter) and never submit.',
        ),
      ...typingOptions,
      inputRole,
      fieldPurpose,
    },
    { omit: ['fieldPurpose'], defaults: TYPING_DEFAULTS },
  ),
  browserTool(
    'type_project_credential_at',
    'Entering credentials',
    `Type the hidden secret of a stored project credential into a field. This tool ONLY types the hidden secret value. The credential's login is visible to you: type it (or its name, when it has no login) as plain text with type_text_at into user name and email fields.
Prefer the ref of the password field from the latest page observation, or else a point on the 0-1000 scale. If you pass neither, the tool targets the page's single visible password field automatically.
Use only credential names listed in PROJECT MEMORY. Never guess one.`,
    {
      ...target,
      credentialName: z.string().describe('Exact name of a credential from PROJECT MEMORY'),
      ...typingOptions,
    },
    { defaults: TYPING_DEFAULTS },
  ),
  browserTool('scroll_document', 'Scrolling page', 'Scroll the document.', { direction }),
  browserTool('scroll_to_bottom', 'Scrolling to bottom', 'Scroll to the bottom of the page.', {}),
  browserTool(
    'scroll_at',
    'Scrolling',
    'Scroll at an element or at a point on the 0-1000 scale, in a direction and by a magnitude on the same scale.',
    { ...target, direction, magnitude: z.number().optional() },
  ),
  browserTool(
    'wait',
    'Waiting',
    'Wait before taking a screenshot, after clicks that start a loading state (spinner, progress bar). Choose the time from the expected load. To wait for specific content, prefer wait_for_element.',
    { seconds: z.number().optional().describe('Seconds to wait (1-30, default 2)') },
  ),
  browserTool(
    'wait_for_element',
    'Waiting for element',
    'Wait until a text is visible on the page. Matches as a case-sensitive substring. For generated identifiers, prefer the concrete visible value (e.g. "DOC-77310") over label prose such as "reference number". Answers with a screenshot once the text is found, else with the current page state and a timeout error.',
    {
      textContent: z
        .string()
        .describe('The text the element should contain. Be specific: "Order confirmed" rather than "Order".'),
      timeoutSeconds: z.number().optional().describe('Max seconds to wait (default 5, max 30)'),
    },
  ),
  browserTool('go_back', 'Going back', 'Go back.', {}),
  browserTool('go_forward', 'Going forward', 'Go forward.', {}),
  browserTool(
    'key_combination',
    'Pressing keys',
    'Press a key combination, given as a list of key names, e.g. ["Command", "L"].',
    { keys: z.array(z.string()) },
  ),
  browserTool(
    'set_focused_input_value',
    'Setting input value',
    `Set the value of the focused input or select. Call click_at first to focus the element, then this tool. Works for all input types, including date, time and selects.
${setResult} Selects also return availableOptions. Formats: date YYYY-MM-DD, time HH:MM (24-hour), datetime-local YYYY-MM-DDTHH:MM.
${FIELD_PURPOSE_RULE}`,
    {
      value: z
        .string()
        .describe(
          'For a select: the visible option text, e.g. "Damage deposit". For date and time inputs: the ISO form, e.g. "2026-02-15", "14:30" or "2026-02-15T14:30". Otherwise plain text.',
        ),
      inputRole,
      fieldPurpose,
    },
    { omit: ['fieldPurpose'] },
  ),
  browserTool(
    'drag_and_drop',
    'Dragging element',
    'Drag from a source (ref, or x/y) to a destination (destinationRef, or destinationX/destinationY). Points are on the 0-1000 scale.',
    {
      ref: refField,
      destinationRef: z
        .string()
        .optional()
        .describe(
          'Element reference of the destination. When provided, destinationX/destinationY are ignored.',
        ),
      ...pointFields,
      destinationX: z.number().optional(),
      destinationY: z.number().optional(),
    },
  ),
  browserTool(
    'upload_file',
    'Uploading file',
    `Upload files into a file input. As a rule, click_at on the file input first: the result then shows elementType "file" with accept and suggestedFiles.
A custom upload area or drop zone may not answer with a file element, because its file input is hidden. Then click the area once and call this tool directly: it finds the hidden file input on the page itself. Do NOT hunt for the input with run_js.
The files must exist on the local filesystem.`,
    {
      filePaths: z
        .array(z.string())
        .describe('Absolute paths of the files, e.g. ["/Users/me/Documents/invoice.pdf"]'),
    },
  ),
  browserTool(
    'switch_tab',
    'Switching tab',
    'Switch to another tab. Tab 1 is the original page, tab 2 is opened by links or popups.',
    { tab: z.enum(['tab1', 'tab2']).describe('Which tab to switch to') },
  ),
  browserTool(
    'close_tab',
    'Closing tab',
    'Close the current tab and switch to the other. Cannot close tab 1.',
    {},
  ),
  browserTool(
    'http_request',
    'Making HTTP request',
    "Make an HTTP request that shares the browser session's cookies and authentication context, httpOnly cookies included, but is NOT subject to CORS. Use it to check API state after UI actions, to set up test data, or to test endpoints directly. Response body is truncated to 50KB.",
    {
      url: z.string().describe('The URL to send the request to'),
      method: z
        .enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE'])
        .optional()
        .describe('HTTP method. Defaults to GET.'),
      headers: z.record(z.string(), z.string()).optional().describe('Optional key-value headers'),
      body: z.string().optional().describe('Request body for POST, PUT and PATCH. Send JSON as a string.'),
    },
  ),
  browserTool(
    'run_js',
    'Running JavaScript',
    `Run a script in the page context. Use ONLY as a last resort when normal UI actions cannot make progress, e.g. to clear cookies, localStorage and sessionStorage to get out of a sticky rejection state, to read hidden DOM state, or to force-set a non-auth form value that does not take a normal click or typing. Prefer typed UI actions: defaulting to a script bypasses the UX you are testing.
NEVER grant access by writing authentication, identity, role, permission or session state into cookies, localStorage or sessionStorage. The runtime refuses such writes unless the user explicitly asked for that exact security test and the Coordinator supplied the typed exception. Clearing or removing storage keys stays available. If an account lacks access, stop and report the run blocked, asking for credentials with the required role.
Each call is logged. The JSON-serialised return value is capped at 5KB.`,
    {
      code: z
        .string()
        .describe(
          'An expression or statement run in the page, e.g. document.querySelector(...) to read hidden DOM state that the accessibility snapshot does not show. Never write authentication, identity, role, permission or session state. Capped at 4000 characters; the serialised return value at 5000 characters.',
        ),
    },
  ),
];

/** Stands in for the screenshots of a session whose model gets page outlines only. */
const snapshot = browserTool(
  'snapshot',
  undefined,
  'Request a fresh full page snapshot (accessibility tree). Use it when the refs of an earlier action no longer work, or when you need to see all elements of the page. Answers with the complete element tree and fresh refs.',
  {},
  false,
);

// ---- The sets ----

export const SNAPSHOT_ONLY_EXCLUDED: ReadonlySet<string> = new Set(['screenshot', 'full_page_screenshot']);

export const browserActionToolsSnapshotOnly: DefinedTool[] = [
  ...browserActionTools.filter(({ name }) => !SNAPSHOT_ONLY_EXCLUDED.has(name)),
  snapshot,
];

export const BROWSER_TOOL_SET = toToolSet(browserActionTools);
export const BROWSER_TOOL_SET_WITH_INTENT = toToolSet(browserActionTools.map(withIntentFields));
export const BROWSER_TOOL_SET_SNAPSHOT_ONLY = toToolSet(browserActionToolsSnapshotOnly);
export const BROWSER_TOOL_SET_WITH_INTENT_SNAPSHOT_ONLY = toToolSet(
  browserActionToolsSnapshotOnly.map(withIntentFields),
);
