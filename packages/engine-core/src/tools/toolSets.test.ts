/*
 * Pins down which tools each agent gets, in which order, and that the two forms of a tool agree.
 * The first table reads the sets for the model library, the second compares them with the
 * declarations by name. The last test lists where the declared fields are deliberately fewer.
 * Adding, moving or renaming a tool therefore means changing the lists here as well.
 */
import { expect, test } from 'vitest';
import { AGENT_TOOL_SET, AGENT_TOOL_SET_SNAPSHOT_ONLY, getMobileAgentToolSet } from './agentToolDefs.ts';
import { COORDINATOR_TOOL_SET } from './coordinatorToolDefs.ts';
import {
  AGENT_META_TOOLS,
  ASSISTANT_V2_TOOLS,
  ASSISTANT_V2_TOOLS_SNAPSHOT_ONLY,
  getMobileAssistantV2Tools,
  getMobileRunnerTools,
  RUNNER_TOOLS,
  RUNNER_TOOLS_EDIT_ONLY,
  RUNNER_TOOLS_SNAPSHOT_ONLY,
} from './declaredTools.ts';
import type { FunctionDeclarationGroup, ParameterSchema } from './functionDeclarations.ts';
import {
  getMobileRunnerToolSet,
  RUNNER_TOOL_SET,
  RUNNER_TOOL_SET_CONCLUDE_ONLY,
  RUNNER_TOOL_SET_EDIT_ONLY,
  RUNNER_TOOL_SET_SNAPSHOT_ONLY,
} from './runnerToolDefs.ts';

/**
 * The names are compared as one joined string, so their order counts. Rows with outlines put
 * "snapshot" in front.
 */
const explorerTools =
  'recall_history refresh_context select_credential_role log_observation exploration_blocked ask_user assistant_v2_report report_issue read_file read_source_document view_image check_email';
const runnerTools =
  'signal_step run_complete propose_update report_issue exploration_blocked check_email read_source_document';

// The number in actions says how many names come before the agent's own tools, and so where the
// list is cut.
test.each([
  { agent: 'Explorer', set: AGENT_TOOL_SET, actions: 26, tools: explorerTools },
  {
    agent: 'Explorer with outlines',
    set: AGENT_TOOL_SET_SNAPSHOT_ONLY,
    actions: 24,
    tools: `snapshot ${explorerTools}`,
  },
  { agent: 'Android Explorer', set: getMobileAgentToolSet('android'), actions: 15, tools: explorerTools },
  { agent: 'iPhone Explorer', set: getMobileAgentToolSet('ios'), actions: 14, tools: explorerTools },
  { agent: 'Runner', set: RUNNER_TOOL_SET, actions: 26, tools: runnerTools },
  {
    agent: 'Runner with outlines',
    set: RUNNER_TOOL_SET_SNAPSHOT_ONLY,
    actions: 24,
    tools: `snapshot ${runnerTools}`,
  },
  { agent: 'iPhone Runner', set: getMobileRunnerToolSet('ios'), actions: 14, tools: runnerTools },
  {
    agent: 'Runner that edits',
    set: RUNNER_TOOL_SET_EDIT_ONLY,
    actions: 0,
    tools: 'propose_update run_with_credential_role',
  },
  { agent: 'halted Runner', set: RUNNER_TOOL_SET_CONCLUDE_ONLY, actions: 0, tools: 'run_complete' },
  {
    agent: 'Coordinator',
    set: COORDINATOR_TOOL_SET,
    actions: 0,
    tools:
      'spawn_agent present_checkpoint ask_user update_app_map read_app_map remember_for_user list_test_plans load_test_plan save_test_plan get_run_results list_runs call_service_endpoint resolve_issue',
  },
])('$agent: $actions narrated actions, then its own tools', ({ set, actions, tools }) => {
  const names = Object.keys(set);
  // Everything after the actions must match exactly. An extra action shifts the cut and shows up
  // here too.
  expect(names.slice(actions).join(' ')).toBe(tools);
  const narrated = names.filter(name => 'intent' in set[name]!.inputSchema.shape);
  // Narrated tools are those with an intent field, and they must all stand at the front. With
  // outlines, snapshot is narrated as well though it is not counted in actions: 24 actions give
  // the first 25 names. With 0 actions the list must be empty, so none of the agent's own tools
  // may ask for an intent.
  expect(narrated).toEqual(names.slice(0, actions + (tools.startsWith('snapshot') ? 1 : 0)));
  if (tools.startsWith('snapshot')) expect(names).not.toContain('full_page_screenshot');
});

test('an iPhone has no BACK button', () => {
  const { mobile_press_button: button } = getMobileAgentToolSet('ios');
  const press = { intent: 'Go back', screen: 'Cart', button: 'BACK' };
  // Android accepts the very same arguments below, so the refusal can only come from the button
  // and not from intent or screen.
  expect(button!.inputSchema.safeParse(press).success).toBe(false);
  expect(getMobileAgentToolSet('android').mobile_press_button!.inputSchema.parse(press)).toEqual(press);
});

/** Declarations are written out when they are read, so a tool that cannot be declared shows here. */
test.each<[string, FunctionDeclarationGroup[], Record<string, unknown>]>([
  ['Explorer', ASSISTANT_V2_TOOLS, AGENT_TOOL_SET],
  ['Explorer with outlines', ASSISTANT_V2_TOOLS_SNAPSHOT_ONLY, AGENT_TOOL_SET_SNAPSHOT_ONLY],
  ['iPhone Explorer', getMobileAssistantV2Tools('ios'), getMobileAgentToolSet('ios')],
  ['Runner', RUNNER_TOOLS, RUNNER_TOOL_SET],
  ['Runner with outlines', RUNNER_TOOLS_SNAPSHOT_ONLY, RUNNER_TOOL_SET_SNAPSHOT_ONLY],
  ['Android Runner', getMobileRunnerTools(), getMobileRunnerToolSet('android')],
  ['Runner that edits', RUNNER_TOOLS_EDIT_ONLY, RUNNER_TOOL_SET_EDIT_ONLY],
])('%s: every tool but those of the model library can be declared', (_, [group], set) => {
  // These stand in the sets but are not declared, so they are taken out of the expected names
  // before the comparison.
  const libraryOnly = ['snapshot', 'ask_user', 'read_source_document'];
  const declared = group!.functionDeclarations.map(({ name, parameters }) => {
    // Each required field must still be among the properties. This catches a declaration that
    // omits a field and goes on requiring it.
    expect(Object.keys(parameters.properties)).toEqual(expect.arrayContaining(parameters.required));
    return name;
  });
  // Both sides are sorted because their order differs: the Runner's declarations begin with
  // signal_step, while its set begins with the actions.
  expect(declared.toSorted()).toEqual(
    Object.keys(set)
      .filter(name => !libraryOnly.includes(name))
      .toSorted(),
  );
});

test('what the two forms of a tool tell differently', () => {
  // Both agents share some tools, and the search below takes the first match, so a shared name is
  // read from the Explorer's declarations.
  const declarations = [...ASSISTANT_V2_TOOLS, ...RUNNER_TOOLS].flatMap(group => group.functionDeclarations);
  // Follows a path of field names down the declared schema and returns the field names found
  // there. Arrays are unwrapped after each step, so "stepResults", "criteriaResults" leads to the
  // fields of one result without naming an item. An unknown tool or field throws and fails the
  // test.
  const fieldsOf = (tool: string, ...path: string[]) => {
    let schema: ParameterSchema = declarations.find(({ name }) => name === tool)!.parameters;
    for (const field of path) {
      schema = schema.properties![field]!;
      while (schema.items) schema = schema.items;
    }
    return Object.keys(schema.properties!);
  };
  expect(fieldsOf('type_text_at')).not.toContain('fieldPurpose');
  // The two indexes that the schema requires are missing here, in line with the omit list of
  // run_complete.
  expect(fieldsOf('run_complete', 'stepResults', 'criteriaResults')).toEqual([
    'check',
    'passed',
    'note',
    'observed',
  ]);
  expect(fieldsOf('assistant_v2_report', 'draftTestCase', 'steps', 'criteria')).toEqual(['check', 'strict']);
  // Without updates, the declared form can express only one edit for each call.
  expect(fieldsOf('propose_update')).toEqual(['reason', 'stepIndex', 'action', 'newStep', 'newSteps']);
  // Ten fits the twelve names in explorerTools less ask_user and read_source_document, which are
  // not declared.
  expect(AGENT_META_TOOLS).toHaveLength(10);
});
