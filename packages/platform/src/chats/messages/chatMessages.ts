import type { ChatMessage } from '@zorvanta/shared-types';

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
