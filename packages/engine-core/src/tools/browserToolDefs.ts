// Everything an agent can do in the browser under test, as the model is told it. How controls are named, and what goes
// for all actions, stands once in the prompt (`prompts/browser`).
import { VERBATIM_INPUT_ROLES } from '@zorvanta/shared-types';
import { z } from 'zod';
import type { BrowserActionArgs, BrowserActionName } from '../contracts/browserActions.ts';
import { VERBATIM_INPUT_SOURCE_ENABLED } from '../ground/featureFlags.ts';
import { type DefinedTool, defineTool, toToolSet, withIntentFields } from './defineTool.ts';

/** Only the runtime reads these; the browser never gets to see them. */
interface WriteNotes {
  /**
   * Optional, so that rows for actions that write nothing can leave it out. `type_text_at` and
   * `set_focused_input_value` are the rows that set it.
   */
  inputRole?: z.ZodType;
  fieldPurpose?: z.ZodType;
}

/** The project is known to the runtime, which adds it. */
type ModelArgs<Name extends BrowserActionName> = Omit<BrowserActionArgs[Name], 'projectId'>;

/** Ties each argument to what the browser service takes, so that the two cannot drift apart. */
type Fields<Name extends BrowserActionName> = WriteNotes & {
  /**
   * Optional arguments stay optional in this mapping. A row that lacks a required argument, or
   * gives one a schema of the wrong type, does not compile, while an optional argument may be left
   * out without any error.
   */
  [Field in keyof ModelArgs<Name>]: z.ZodType<ModelArgs<Name>[Field]>;
};

/**
 * The parts are told apart by position, and the code that builds `tools` takes them out in this
 * same order. The last one may be missing and then arrives as undefined, which is not the same as
 * the explicit `false` of `snapshot`.
 */
type Row<Name extends BrowserActionName> = [
  /** What the user reads while it works. */
  label: string,
  description: string,
  fields: Fields<Name>,
  declaration?: DefinedTool['declaration'],
];

// ---- Where to act, and what is written ----

const target = {
  label: z.string().optional(),
  ref: z.string().optional(),
  x: z.number().optional(),
  y: z.number().optional(),
};
/**
 * One schema for `scroll_document` and `scroll_at`, so both accept the same four words.
 */
const direction = z.enum(['up', 'down', 'left', 'right']);

/**
 * The choice is made once, when the module loads, so a flag that changes later has no effect until
 * the module is loaded anew. With the flag on, parsing always yields a role: 42 or an unknown word
 * is caught and becomes "other", and a missing role gets the same by default. With it off, a
 * missing role stays undefined, and an unknown one fails the call.
 */
const inputRole = (
  VERBATIM_INPUT_SOURCE_ENABLED
    ? // A careless role must not cost the write; this one is never pinned in a plan.
      z.enum(VERBATIM_INPUT_ROLES).catch('other').default('other')
    : z.enum(VERBATIM_INPUT_ROLES).optional()
).describe('Where the value comes from. "user_supplied_payload": the user gave this very text to enter.');

/**
 * Unlike the role above it has no fallback, so any word except "verification_code" fails the call,
 * whatever the flag says. Both rows that use it also leave it out of their declaration.
 */
const fieldPurpose = z
  .enum(['verification_code'])
  .optional()
  .describe('Set it for a code from an email or SMS');

/**
 * Shared by `click_at` and `key_combination`, since a key press can open a dialog too. Any string
 * parses; telling "cancel" from a text for a prompt is left to the code that carries out the
 * action.
 */
const dialogAnswer = z
  .string()
  .optional()
  .describe('For a dialog that it opens, which is accepted otherwise: "cancel", or the text for a prompt');

/**
 * Neither field gets a default from the schema: parsing { text: 'Hello' } gives back no
 * `pressEnter` at all, so the two can be undefined in the parsed arguments.
 */
const typingOptions = { pressEnter: z.boolean().optional(), clearBeforeTyping: z.boolean().optional() };
/**
 * Goes into the declaration option of the two typing rows and not into their schema. If a default
 * changes, this is the value that the declaration is given, and parsed arguments do not show it.
 */
const TYPING_DEFAULTS = { pressEnter: false, clearBeforeTyping: true };

// ---- The tools ----

/** In the order in which models read them. */
const TOOLS: { [Name in BrowserActionName]: Row<Name> } = {
  open_web_browser: ['Opening browser', 'Open the browser.', {}],
  screenshot: ['Taking screenshot', 'See the page as it is now.', {}],
  full_page_screenshot: ['Capturing full page', 'See the whole page at once.', {}],
  switch_layout: [
    'Switching viewport',
    'Change the size of the view, in pixels: phone 390x844, tablet 834x1112, laptop 1366x768 or 1440x900.',
    { width: z.number(), height: z.number() },
  ],
  navigate: ['Navigating', 'Open an address. The one where you are is loaded anew.', { url: z.string() }],
  click_at: [
    'Clicking',
    'Click a control. Native selects and file inputs open nothing, but the answer tells their options or which files they take. Downloads are noticed, not saved.',
    {
      ...target,
      modifiers: z
        .array(z.enum(['Control', 'Shift', 'Alt', 'Meta']))
        .optional()
        .describe('Keys to hold meanwhile'),
      dialogAnswer,
    },
  ],
  double_click_at: [
    'Double-clicking',
    'Double-click, e.g. to edit a cell or shape that a click only selects.',
    target,
  ],
  right_click_at: ['Right-clicking', 'Open a context menu.', target],
  hover_at: ['Hovering', 'Rest the pointer on a control.', target],
  type_text_at: [
    'Typing text',
    'Fill in a field of any kind, in place of what it holds: a text, an option of a select (several with commas), a date as 2026-02-15, a time as 14:30, a date with a time as 2026-02-15T14:30. In a text editor, the label or ref of a paragraph or cell means that part alone. The answer names the field (`typedIntoField`), and what it holds (`valueAfter`) if that is another text. Line breaks never submit.',
    { ...target, text: z.string(), ...typingOptions, inputRole, fieldPurpose },
    { omit: ['fieldPurpose'], defaults: TYPING_DEFAULTS },
  ],
  type_project_credential_at: [
    'Entering credentials',
    "Type the secret of a stored credential, which you never see, into a password field: without a target, into the page's only one.",
    {
      ...target,
      credentialName: z.string().describe('As PROJECT MEMORY lists it'),
      ...typingOptions,
    },
    { defaults: TYPING_DEFAULTS },
  ],
  scroll_document: ['Scrolling page', 'Scroll the page.', { direction }],
  scroll_to_bottom: ['Scrolling to bottom', 'Scroll to the end of the page.', {}],
  scroll_at: [
    'Scrolling',
    'Scroll a part of the page.',
    { ...target, direction, magnitude: z.number().optional().describe('In thousandths of the view') },
  ],
  wait: [
    'Waiting',
    'Wait, then see the page.',
    { seconds: z.number().optional().describe('1 to 30, else 2') },
  ],
  wait_for_element: [
    'Waiting for element',
    'Wait until the page shows a text, and so check that it does.',
    {
      textContent: z
        .string()
        .describe('A part of it, letter by letter: "Order confirmed" or "DOC-77310", not "Order"'),
      timeoutSeconds: z.number().optional().describe('Up to 30, else 5'),
    },
  ],
  go_back: ['Going back', "The browser's Back.", {}],
  go_forward: ['Going forward', "The browser's Forward.", {}],
  key_combination: [
    'Pressing keys',
    'Press keys together, e.g. ["Control", "A"] or ["Escape"].',
    { keys: z.array(z.string()), dialogAnswer },
  ],
  set_focused_input_value: [
    'Setting input value',
    'Fill in the field that has the focus, as `type_text_at` does. `valueAfter` is what it holds then.',
    { value: z.string(), inputRole, fieldPurpose },
    { omit: ['fieldPurpose'] },
  ],
  drag_and_drop: [
    'Dragging element',
    'Drag a thing to a destination.',
    {
      ...target,
      destinationLabel: z.string().optional(),
      destinationRef: z.string().optional(),
      destinationX: z.number().optional(),
      destinationY: z.number().optional(),
    },
  ],
  upload_file: [
    'Uploading file',
    'Put files into a file input. Click the input or the upload area first; a hidden input is found by itself.',
    { filePaths: z.array(z.string()).describe('Absolute paths') },
  ],
  switch_tab: ['Switching tab', 'Go to the other tab.', { tab: z.enum(['tab1', 'tab2']) }],
  close_tab: ['Closing tab', 'Close tab2 and go back to tab1.', {}],
  http_request: [
    'Making HTTP request',
    "Send a request with the browser's cookies, e.g. to see what the server stored or to set up data. Up to 50 KB of the answer are shown.",
    {
      url: z.string(),
      method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']).optional(),
      headers: z.record(z.string(), z.string()).optional(),
      body: z.string().optional(),
    },
  ],
  run_js: [
    'Running JavaScript',
    'Run a script in the page, as a last resort: to read what the page hides, or to clear its storage. What a script does proves nothing about what a user can do. Never write sign-in, role or session state: that is refused.',
    { code: z.string().describe('Up to 4000 characters; up to 5000 of its result are shown') },
  ],
  /** Stands in for the screenshots of a session whose model gets page outlines only. */
  snapshot: ['snapshot', 'See the outline of the whole page, with fresh refs.', {}, false],
};

// ---- The sets ----

const tools = Object.entries(TOOLS).map(([name, [label, description, fields, declaration]]) =>
  defineTool(name, description, z.object(fields), { label, declaration }),
);

/**
 * For models that get pictures, which have no need of the outline. Of the 27 rows this keeps 26,
 * in the order of the table, since an object with such names lists its keys as they were written.
 */
export const browserActionTools = tools.filter(({ name }) => name !== 'snapshot');

/**
 * Typed as a set of strings because `Object.entries` gives the names back as plain strings, which
 * a set of narrower names would not accept in `has`.
 */
const PICTURES: ReadonlySet<string> = new Set(['screenshot', 'full_page_screenshot']);
/**
 * The counterpart for models without pictures: it drops the two screenshot tools and keeps
 * `snapshot`, which leaves 25 of the 27. An action added to the table lands in both lists unless
 * it is filtered out here or above.
 */
export const browserActionToolsSnapshotOnly = tools.filter(({ name }) => !PICTURES.has(name));

/**
 * The intent fields are added at this point, so the lists above can also be used without them.
 * `map` passes the index as a second argument, so `withIntentFields` must not gain a second
 * parameter without a change to this call.
 */
export const BROWSER_TOOL_SET_WITH_INTENT = toToolSet(browserActionTools.map(withIntentFields));
/**
 * Same wrapping as above, so a tool that both sets contain takes the same arguments in each, and
 * only the choice of tools differs.
 */
export const BROWSER_TOOL_SET_WITH_INTENT_SNAPSHOT_ONLY = toToolSet(
  browserActionToolsSnapshotOnly.map(withIntentFields),
);
