// What a turn shows, from top to bottom, decided without a view. A new kind of block begins here, and its view goes into
// the table of `blockViews.ts`.
import {
  type AgentStatus,
  agentLabel,
  type ChatActivity,
  childAgentIdOf,
  IDLE,
  LEAD_AGENT,
  type MessageKind,
  reportedStatus,
  shownAs,
} from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { isStep, recordedStep, runningStep, type Step } from './steps.ts';

/** A block that is one message, which its view reads. */
interface MessageBlock {
  message: ChatMessage;
}

/** What the lead agent did by itself between two things that it said. */
interface StepsBlock {
  steps: Step[];
  /** The agent has gone on since, so the steps fold into one line. */
  isFolded: boolean;
}

/** A child agent. It stands where it was started, from its first step to its report and after it. */
interface AgentBlock {
  childId?: string;
  label: string;
  status: AgentStatus;
  startedAt: number;
  durationSec?: number;
  steps: Step[];
}

interface Blocks extends Record<MessageKind, MessageBlock> {
  steps: StepsBlock;
  agent: AgentBlock;
}

export type BlockKind = keyof Blocks;
export type BlockOf<Kind extends BlockKind> = { kind: Kind } & Blocks[Kind];
/** Blocks only ever join at the end, so their place names them. */
export type TurnBlock = { [Kind in BlockKind]: BlockOf<Kind> }[BlockKind];

/** `activity` is what happens right now, and only for turns that it happens in: the others are history. */
export function turnBlocks(
  messages: readonly ChatMessage[],
  activity?: ChatActivity,
  isLast = activity !== undefined,
): TurnBlock[] {
  const blocks: TurnBlock[] = [];
  for (const message of messages) addMessage(blocks, message);

  const { isRunning, actions, since = 0 } = activity ?? IDLE;
  const current = isLast && actions[LEAD_AGENT];
  if (current) openSteps(blocks).push(runningStep(current));
  for (const block of blocks) {
    if (block.kind === 'steps') block.isFolded ||= !isLast;
    if (block.kind !== 'agent' || block.status !== 'running') continue;
    // Of an agent that was cut off with its window there is no report.
    if (!isRunning || block.startedAt < since) {
      block.status = 'interrupted';
      continue;
    }
    const action = block.childId && actions[block.childId];
    if (action) block.steps.push(runningStep(action));
  }
  return blocks;
}

function addMessage(blocks: TurnBlock[], message: ChatMessage): void {
  const { actionName, actionArgs } = message;
  const childId = childAgentIdOf(message);
  if (actionName === 'spawn_agent') {
    foldSteps(blocks);
    blocks.push(startAgent(message, childId));
  } else if (actionName === 'child_completed') {
    // Agents without an id are told apart by their order alone.
    const agent = blocks.filter(block => isAgent(block, childId)).find(({ status }) => status === 'running');
    if (!agent) return;
    const seconds = Math.round(Number(actionArgs?.duration_ms) / 1000);
    agent.status = reportedStatus(message);
    agent.durationSec = seconds > 0 ? seconds : undefined;
  } else if (isStep(message)) {
    stepsOf(blocks, message, childId).push(recordedStep(message));
  } else {
    const kind = shownAs(message);
    if (!kind) return;
    if (kind !== 'ending') foldSteps(blocks);
    blocks.push({ kind, message });
  }
}

const isAgent = (block: TurnBlock, childId: string | undefined): block is BlockOf<'agent'> =>
  block.kind === 'agent' && block.childId === childId;

function stepsOf(blocks: TurnBlock[], message: ChatMessage, childId: string | undefined): Step[] {
  if (childId === undefined) return openSteps(blocks);
  const known = blocks.findLast(block => isAgent(block, childId));
  if (known) return known.steps;
  // Its start is not in the chat, so nothing can be said about its end either.
  const agent = startAgent(message, childId);
  blocks.push(agent);
  return agent.steps;
}

const startAgent = (message: ChatMessage, childId: string | undefined): BlockOf<'agent'> => ({
  kind: 'agent',
  childId,
  label: agentLabel(message),
  status: 'running',
  startedAt: message.timestamp,
  steps: [],
});

/** Whether agents that the turn has sent out may still work. Questions are answered beside them, in turns of their own. */
export const mayBeUnderWay = (
  messages: readonly ChatMessage[],
  { isRunning, since }: ChatActivity,
): boolean =>
  isRunning &&
  since !== undefined &&
  messages.some(({ actionName, timestamp }) => actionName === 'spawn_agent' && timestamp >= since);

/** Where the lead agent's next step goes. */
function openSteps(blocks: TurnBlock[]): Step[] {
  const latest = blocks.findLast(block => block.kind === 'steps');
  if (latest && !latest.isFolded) return latest.steps;
  const steps: Step[] = [];
  blocks.push({ kind: 'steps', steps, isFolded: false });
  return steps;
}

function foldSteps(blocks: TurnBlock[]): void {
  const latest = blocks.findLast(block => block.kind === 'steps');
  if (latest) latest.isFolded = true;
}
