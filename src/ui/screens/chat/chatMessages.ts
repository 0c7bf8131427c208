import type { ChatMessage, ChildInfo } from '@zorvanta/shared-types';
import { isBlankModelText } from '../../parts/transcript/messageText.ts';
import { childAgentIdOf, isChildMilestone, spanChildIdOf } from '../../parts/transcript/turnModel.ts';

export function sortChatMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.toSorted(compareMessages);
}

function compareMessages(a: ChatMessage, b: ChatMessage): number {
  return a.timestamp - b.timestamp || a.id.localeCompare(b.id);
}

/**
 * Puts a message into a sorted list, over its earlier version if there is one. All others stay the same objects, so
 * that only this one is drawn.
 */
export function withMessage(messages: readonly ChatMessage[], message: ChatMessage): ChatMessage[] {
  const place = messages.findLastIndex(({ id }) => id === message.id);
  if (place >= 0) {
    const known = messages[place]!;
    const merged = { ...known, ...message, hasScreenshot: message.hasScreenshot || known.hasScreenshot };
    const others = messages.toSpliced(place, 1);
    return known.timestamp === merged.timestamp ? messages.with(place, merged) : insert(others, merged);
  }
  return insert(messages, message);
}

function insert(messages: readonly ChatMessage[], message: ChatMessage): ChatMessage[] {
  const before = messages.findLastIndex(other => compareMessages(other, message) < 0);
  return messages.toSpliced(before + 1, 0, message);
}

const SHOWN_STEPS = new Set([
  'context_summarized',
  'report_issue',
  'exploration_blocked',
  'localhost_blocked',
  'web_llm_connection_issue',
  'present_checkpoint',
  'ask_user',
  'spawn_agent',
  'child_completed',
]);

/** Whether a message stands in the chat by itself. The others appear as steps, or belong to a child agent. */
export function isDisplayed(message: ChatMessage): boolean {
  const { role, actionName = '', childAgent, sessionId, text } = message;
  const isSpoken = role !== 'system' && actionName !== 'propose_memory';
  if (!isSpoken && !SHOWN_STEPS.has(actionName)) return false;
  if (childAgent) return false;
  if (sessionId.includes(':child-') && !isChildMilestone(message)) return false;
  return !(role === 'model' && !actionName && isBlankModelText(text));
}

/**
 * The reports of child agents that were still working when the application went away, and will never write their own.
 * Their ids follow from the start of the child, so that storing them twice changes nothing.
 */
export function orphanedChildCompletions(messages: readonly ChatMessage[], now = Date.now()): ChatMessage[] {
  const sorted = sortChatMessages(messages);
  const baseTime = Math.max(now, (sorted.at(-1)?.timestamp ?? 0) + 1);
  return unfinishedSpawns(sorted).map((spawn, place) => {
    const { childAgent, traceId, background } = spawn.actionArgs ?? {};
    const child = childAgent as Partial<ChildInfo> | undefined;
    return {
      sessionId: spawn.sessionId,
      id: `${spawn.id}_orphaned`,
      role: 'system',
      text: `${child?.label || child?.id || 'Child agent'} failed because the app reopened before it completed.`,
      timestamp: baseTime + place,
      actionName: 'child_completed',
      actionArgs: {
        childAgent: child ?? null,
        traceId,
        background: background === true,
        status: 'failed',
        error: 'App was reopened while this child agent was still running.',
        orphanedByAppRestart: true,
      },
    };
  });
}

/** Children without an id are told apart by their order alone. */
function unfinishedSpawns(sorted: readonly ChatMessage[]): ChatMessage[] {
  const byChild = new Map<string, ChatMessage>();
  const nameless: ChatMessage[] = [];
  for (const message of sorted) {
    const childId = spanChildIdOf(message) ?? childAgentIdOf(message);
    if (message.actionName === 'spawn_agent') {
      if (childId) byChild.set(childId, message);
      else nameless.push(message);
    } else if (message.actionName === 'child_completed') {
      if (childId) byChild.delete(childId);
      else nameless.shift();
    }
  }
  return [...byChild.values(), ...nameless];
}
