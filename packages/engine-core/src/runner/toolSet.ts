// What the Runner's model may call, and what it has to call next.
import { hasReadableInbox } from '../accounts/testingEmailPolicy.ts';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type { ToolChoice, ToolSet } from '../llm/modelClient.ts';
import { toToolSet } from '../tools/defineTool.ts';
import {
  getMobileRunnerToolSet,
  RUNNER_TOOL_SET,
  RUNNER_TOOL_SET_CONCLUDE_ONLY,
  RUNNER_TOOL_SET_EDIT_ONLY,
  RUNNER_TOOL_SET_SNAPSHOT_ONLY,
  saveToMemory,
} from '../tools/runnerToolDefs.ts';
import type { Runner } from './planRun.ts';

type Turns = Pick<Runner, 'run' | 'chat'>;

export function toolSetFor({ run, chat }: Turns, request: ToolSetRequest): ToolSet {
  if (chat?.isEdit) return RUNNER_TOOL_SET_EDIT_ONLY;
  if (run?.isConcluding) return RUNNER_TOOL_SET_CONCLUDE_ONLY;
  const { check_email, ...others } = toolsForApp(request);
  const hasInbox = hasReadableInbox((run ?? chat)?.session.config);
  const tools = { ...others, ...(hasInbox && { check_email }), ...toToolSet([saveToMemory]) };
  return chat ? withoutRunTools({ ...tools, ...RUNNER_TOOL_SET_EDIT_ONLY }) : tools;
}

/** In a conversation they would note nothing, and leave the user without an answer. */
const withoutRunTools = ({ signal_step, run_complete, save_to_memory, ...others }: ToolSet): ToolSet =>
  others;

function toolsForApp({ isMobile, snapshotOnly, devicePlatform = 'android' }: ToolSetRequest): ToolSet {
  if (isMobile) return getMobileRunnerToolSet(devicePlatform);
  return snapshotOnly ? RUNNER_TOOL_SET_SNAPSHOT_ONLY : RUNNER_TOOL_SET;
}

/** A request for a change must end in a proposal, until the model has shown that it knows of none. */
export function toolChoiceFor({ chat }: Turns, tools: ToolSet): ToolChoice {
  if (!chat?.isEdit || chat.mayAnswerInWords) return 'auto';
  const toolName = chat.wantsOtherAccount ? 'run_with_credential_role' : 'propose_update';
  return toolName in tools ? { type: 'tool', toolName } : 'auto';
}
