/*
 * Checks the helpers that stand between a model's tool call and its execution: how the role of a
 * written text is parsed, which project a credential is looked up in, how actions are named, and
 * how an address is found in free text. Most tests call the imported functions directly. One loads
 * the tool definitions anew under another environment, and the hook after each test undoes that.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { WRITTEN_ARGUMENT } from '../accounts/testingEmailPolicy.ts';
import { kindOf } from '../contracts/actionKinds.ts';
import { browserActionTools } from './browserToolDefs.ts';
import {
  extractFirstUrl,
  extractUrlFromMemory,
  formatActionName,
  injectProjectIdIfCredentialAction,
  isBrowserAction,
} from './browserTools.ts';
import { BROWSER_TOOL_SET } from './declaredTools.ts';
import { mobileActionTools } from './mobileToolDefs.ts';
import { formatMobileActionName, isMobileVisionOnly } from './mobileTools.ts';

// Runs after a failed test as well, so a stubbed flag cannot leak into the tests that follow.
afterEach(() => {
  vi.unstubAllEnvs();
  // Forgets the modules that were loaded under the stubbed flag; otherwise a later dynamic import
  // would get them from the cache.
  vi.resetModules();
});

test.each([
  { given: undefined, kept: 'other' },
  { given: 'a role nobody knows', kept: 'other' },
  { given: 42, kept: 'other' },
  { given: 'user_supplied_payload', kept: 'user_supplied_payload' },
])('a write with the role $given is typed as $kept, and never lost to its role', ({ given, kept }) => {
  // The two tools keep the written text under different names, `text` and `value`, so each one is
  // paired with its own.
  for (const [tool, text] of [
    ['type_text_at', 'text'],
    ['set_focused_input_value', 'value'],
  ]) {
    const args = { [text!]: 'Hello', inputRole: given };
    // The role is put last in the expected object and so replaces the given one, while the text
    // has to come through unchanged.
    expect(BROWSER_TOOL_SET[tool!]!.inputSchema.parse(args)).toEqual({ ...args, inputRole: kept });
  }
});

test('without pinned inputs a write has the role that the model gave, or none', async () => {
  vi.stubEnv('ZORVANTA_EXPERIMENT_VERBATIM_INPUT_PIN', '0');
  // The tool definitions read the flag while they load, and the imports at the top have already
  // loaded them. The cache must be emptied after the stub and before the import below, or the test
  // would see the pinned tools again.
  vi.resetModules();
  const { BROWSER_TOOL_SET: unpinned } = await import('./declaredTools.ts');
  const { inputSchema, description } = unpinned.type_text_at!;
  // Also shows that the typing defaults are not filled in by parsing: a `pressEnter` of false in
  // the result would fail this comparison.
  expect(inputSchema.parse({ text: 'Hello' })).toEqual({ text: 'Hello' });
  expect(inputSchema.safeParse({ text: 'Hello', inputRole: 'invented' }).success).toBe(false);
  expect(description).not.toContain('verbatimInputSource');
});

test('a secret is looked up in the project of the session, whatever project the model names', () => {
  const args = { credentialName: 'Admin', projectId: 'foreign' };
  // The expected object sets `projectId` last, so "own" has to win over the "foreign" that the
  // model sent, in the browser and on a phone alike.
  for (const tool of ['type_project_credential_at', 'mobile_type_credential'])
    expect(injectProjectIdIfCredentialAction(tool, args, 'own')).toEqual({ ...args, projectId: 'own' });
  // `toBe` asks for the very same object: an action without a credential is passed through without
  // a copy, and even its `projectId` is left alone.
  expect(injectProjectIdIfCredentialAction('click_at', args, 'own')).toBe(args);
});

test('whoever checks what agents write finds the text of every action that writes', () => {
  const writing = [...browserActionTools, ...mobileActionTools].filter(
    ({ name }) => kindOf(name) === 'write',
  );
  // Without this line, a filter that matched nothing would leave the loop below without a single
  // check, and the test would pass.
  expect(writing).not.toEqual([]);
  // The second argument of `expect` puts the tool's name into the failure message, as the loop
  // covers many tools. A new writing action needs an entry in `WRITTEN_ARGUMENT` that names one of
  // its own fields, or it fails here.
  for (const { name, inputSchema } of writing)
    expect(Object.keys(inputSchema.shape), name).toContain(WRITTEN_ARGUMENT.get(name));
});

test('names tell what an action is, unknown ones included', () => {
  // "toString" is in the list because every plain object inherits it: a careless lookup by name
  // would take it for an action.
  expect(['type_project_credential_at', 'snapshot', 'mobile_tap', 'toString'].map(isBrowserAction)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // A name without a browser label falls back to itself with blanks for underscores, so
  // "mobile_tap" reads "mobile tap" here.
  expect(['type_project_credential_at', 'snapshot', 'mobile_tap'].map(formatActionName)).toEqual([
    'Entering credentials',
    'snapshot',
    'mobile tap',
  ]);
  // The mobile version falls back in a similar way but also drops the "mobile_" in front, and it
  // does not know the browser's labels: "run_js" becomes "run js", not "Running JavaScript".
  expect(['mobile_tap', 'mobile_get_screen_size', 'run_js'].map(formatMobileActionName)).toEqual([
    'Tapping',
    'get screen size',
    'run js',
  ]);
  // Vision only is what holds when nothing is set, whether the settings are missing altogether or
  // just lack the mode.
  expect([undefined, {}, { mobileAgentMode: 'vision_elements' as const }].map(isMobileVisionOnly)).toEqual([
    true,
    true,
    false,
  ]);
});

// The hard part is where an address ends. In the first row the closing bracket and the full stop
// belong to the sentence and are dropped; in the second the bracket closes one inside the address
// and stays, while the quote ends it. The scheme may be in capitals and is returned as written.
test.each([
  ['Look at the shop (see https://shop.test/cart?id=7).', 'https://shop.test/cart?id=7'],
  ["Open 'https://wiki.test/Mug_(cup)', please", 'https://wiki.test/Mug_(cup)'],
  ['From HTTP://one.test, then https://two.test', 'HTTP://one.test'],
  ['<a href="https://shop.test/a">', 'https://shop.test/a'],
  ['Open shop.test', undefined],
])('the first address in %s is %s', (text, url) => {
  expect(extractFirstUrl(text)).toBe(url);
  // Entries are searched in order and those without an address are skipped. The late one is
  // therefore found only in the last row, where the text in the middle gives nothing.
  expect(extractUrlFromMemory([{ text: 'No address' }, { text }, { text: 'https://late.test' }])).toBe(
    url ?? 'https://late.test',
  );
});
