/*
 * Sends tool calls through the whole dispatch of an Explorer and checks two things: what the model
 * gets back, and what reached the browser. The browser is a stub that notes the names of its
 * actions, so an empty list shows that a gate refused in time. The first tests cover the gates for
 * credential roles, where the order of selections decides; the later ones cover malformed
 * arguments and what the runtime remembers of deeds, uploads, unreachable sites and waits.
 */
import type { SessionConfig } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { IComputerUseService } from '../contracts/browserService.ts';
import { REDACTED } from '../sinks/hiding.ts';
import { AGENT_TOOL_SET } from '../tools/agentToolDefs.ts';
import { newExplorer } from './explorer.fixture.ts';

// Keeps the log output of the runtime out of the test report.
vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

/** An Explorer with a browser that does everything. */
function newExplorerAtPage(config: Partial<SessionConfig> = {}) {
  // Filled by the stub and returned with the Explorer, so a test can read it after each call.
  const actions: string[] = [];
  const computerUseService: IComputerUseService = {
    async invoke({ action }) {
      actions.push(action);
      // Names no click target and no field, so what a deed is called has to come from the call's
      // own arguments.
      return { screenshot: '', url: 'https://shop.test/' };
    },
    async cleanupSession() {},
  };
  return { ...newExplorer({ deps: { computerUseService }, config }), actions };
}

/**
 * "support" is a known role that is not seeded, so selecting it gives "busy" and "Admin" gives
 * "configured".
 */
const credentialRoleCatalog = { roles: ['Admin', 'support'], seeded: ['Admin'], busy: ['support'] };

test('an account is selected before its password is typed', async () => {
  const { runtime, call, actions } = newExplorerAtPage({ credentialRoleCatalog });
  const fill = { credentialName: ' admin ', ref: 'e1' };
  const typed = () => call('type_project_credential_at', fill);
  // Observation checkpoints are off here, to leave the credential gate as the only thing under
  // test.
  runtime.isObservationCheckpointEnabled = () => false;
  expect((await typed()).response).toMatchObject({
    status: 'credential_role_selection_required',
    role: 'Admin',
  });
  expect(actions).toEqual([]);
  // " admin ", "ADMIN" and the catalogue's "Admin" have to meet under one key, or the second
  // attempt would be refused like the first.
  await call('select_credential_role', { role: 'ADMIN' });
  await typed();
  expect(actions).toEqual(['type_project_credential_at']);
});

test('so it is on a phone', async () => {
  const { answerTo } = newExplorer({ config: { platform: 'mobile', credentialRoleCatalog } });
  expect(await answerTo('mobile_type_credential', { credentialName: 'support' })).toMatchObject({
    status: 'credential_role_selection_required',
    role: 'support',
  });
});

test('once an account cannot be had, all that is left is the report', async () => {
  const { runtime, call, actions } = newExplorerAtPage({ credentialRoleCatalog });
  await call('select_credential_role', { role: 'support' });
  const statusOf = async (name: string) => (await call(name, {})).response;
  // An ordinary action is stopped at the first gate. The credential fill below is let past it on
  // purpose and gets its refusal from the second, which adds the code.
  expect(await statusOf('click_at')).toMatchObject({
    status: 'credential_role_report_required',
    roles: ['support'],
  });
  expect(await statusOf('type_project_credential_at')).toMatchObject({
    status: 'credential_role_unavailable',
    code: 'CREDENTIAL_POOL_EXHAUSTED',
  });
  expect(actions).toEqual([]);
  expect(runtime.toolChoiceForTurn(AGENT_TOOL_SET)).toEqual({
    type: 'tool',
    toolName: 'assistant_v2_report',
  });
  // A pending role goes before the forced report, although "support" still cannot be had.
  runtime.turn._pendingCredentialRoleSelections.add('admin');
  expect(runtime.toolChoiceForTurn(AGENT_TOOL_SET)).toMatchObject({ toolName: 'select_credential_role' });
  // Without the tool in the set nothing can be forced, so the choice falls back to "auto".
  expect(runtime.toolChoiceForTurn({})).toBe('auto');
});

test('an agent that has one account goes on with it when another cannot be had', async () => {
  const { runtime, call, actions } = newExplorerAtPage({ credentialRoleCatalog });
  runtime.isObservationCheckpointEnabled = () => false;
  await call('select_credential_role', { role: 'Admin' });
  const { response } = await call('select_credential_role', { role: 'support' });
  expect(response.instruction).toContain('select "Admin" again');
  // "Admin" is still there to go on as, so the unavailable "support" does not force the report.
  expect(runtime.toolChoiceForTurn(AGENT_TOOL_SET)).toBe('auto');
  const fill = { credentialName: 'Admin', ref: 'e1' };
  // The latest selection counts, and that is "support". The fill is refused although "Admin" was
  // selected earlier and is the account named.
  expect((await call('type_project_credential_at', fill)).response.status).toBe(
    'credential_role_unavailable',
  );
  await call('select_credential_role', { role: 'Admin' });
  await call('type_project_credential_at', fill);
  await call('click_at', { label: 'Orders' });
  // One fill and not two: the refused one never came to the browser.
  expect(actions).toEqual(['type_project_credential_at', 'click_at']);
});

/**
 * The second entry deals out four wrong types in turn: `question` gets null, `obstacle` 7,
 * `status` a list, `role` an object, `title` null again, and so on. The others have the right
 * outer shape with rubbish inside, control characters, or a million characters.
 */
const NONSENSE = [
  {},
  Object.fromEntries(
    ['question', 'obstacle', 'status', 'role', 'title', 'query', 'path', 'observations', 'draftTestCase'].map(
      (name, index) => [name, [null, 7, ['x'], { steps: 3 }][index % 4]],
    ),
  ),
  {
    status: 'ok',
    draftTestCase: { steps: [null, 'x', { text: 4, criteria: 'y' }] },
    observations: [null, 3],
  },
  { title: 'a\u0000b', question: '\u0007', query: '\u0000', summary: 'x'.repeat(1_000_000) },
];

// "constructor" is a name that every plain object inherits, so a lookup in one would find
// something that is no handler. Like "no_such_tool", it has to end in an ordinary answer.
test.each([...Object.keys(AGENT_TOOL_SET), 'constructor', 'no_such_tool'])(
  'whatever the model sends to %s, it gets an answer',
  async name => {
    for (const args of NONSENSE) {
      // A new Explorer for each set of arguments, or a gate set off by one would answer for the
      // next.
      const { call } = newExplorerAtPage();
      const { response } = await call(name, args);
      expect(response).toBeTypeOf('object');
      // These are the words of a TypeError. An answer with them would mean that the arguments were
      // used before their shape was checked.
      expect(JSON.stringify(response)).not.toMatch(/is not a function|Cannot read|not iterable/);
    }
  },
);

test('what was done with a control without a name is told by what it was for, or nobody could say what was tested', async () => {
  const { runtime, call } = newExplorerAtPage();
  await call('type_text_at', { ref: 'e1', text: 'Pancakes', intent: 'Name the recipe' });
  await call('type_text_at', { ref: 'e2', text: 'flour', intent: 'Search for a word' });
  // The intent repeats the password, so it has to be masked before it becomes part of a deed.
  await call('type_text_at', { ref: 'e3', text: 'Tr0ub4dor&3', intent: 'Enter the password Tr0ub4dor&3' });
  await call('drag_and_drop', {
    x: 300,
    y: 200,
    destinationX: 300,
    destinationY: 400,
    intent: 'Put it last',
  });
  await call('click_at', { label: 'Save', intent: 'Keep it' });
  // The five calls account for the five lines; the first entry was there before them. The last
  // line shows that a label wins over the intent.
  expect([...runtime.deeds].slice(1)).toEqual([
    'type into (meant: Name the recipe)',
    'type into (meant: Search for a word)',
    `type into (meant: Enter the password ${REDACTED})`,
    'drag_and_drop (meant: Put it last)',
    'click_at Save',
  ]);
});

test('an agent on a phone never opens a browser', async () => {
  const { answerTo, actions } = newExplorerAtPage({ platform: 'mobile' });
  // The refusal lists the phone's own tools, so the model learns in the same answer what to call
  // instead.
  expect((await answerTo('click_at', { ref: 'e1' })).error).toContain('mobile_tap');
  expect(actions).toEqual([]);
});

test('an upload is remembered with the files that it used', async () => {
  const { runtime, call } = newExplorer();
  // One answer for each upload, taken in order. The second has no list and the third an empty one,
  // so neither leaves a batch.
  const answers = [[{ storedPath: 'a' }], undefined, [], [{ storedPath: 'b' }]];
  runtime.actionPaths.executeAction = async () => ({
    response: { status: 'ok', storedAssets: answers.shift() },
  });
  for (let upload = 0; upload < 4; upload++) await call('upload_file', { paths: ['x'] });
  expect(runtime.turn.uploadAssetBatches).toEqual([[{ storedPath: 'a' }], [{ storedPath: 'b' }]]);
});

test('an unreachable site is remembered though the turn goes on', () => {
  const { runtime } = newExplorer();
  runtime.onBrowserActionError('navigate', 'page.goto: net::ERR_NAME_NOT_RESOLVED at https://no.test/');
  // A later error of another kind must not wipe out the host noted before.
  runtime.onBrowserActionError('click_at', 'No such element');
  expect(runtime.getLastUnreachableToolError()).toMatchObject({ host: 'no.test' });
});

test('a minute in several waits is told as a minute', async () => {
  const { runtime, call } = newExplorerAtPage();
  runtime.isObservationCheckpointEnabled = () => false;
  for (const tool of ['wait', 'screenshot', 'wait', 'click_at', 'wait']) {
    // The screenshot does not break a wait, so 30 and 30 become one move of 60 and the entry for
    // 30 is replaced. The click does break it, and the last wait starts again at 30.
    await call(tool, { label: 'Save', ...(tool === 'wait' && { seconds: 30 }) });
  }
  expect(runtime.getResult().moves).toEqual(['wait 60 seconds', 'wait 30 seconds']);
});
