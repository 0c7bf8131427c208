const MAX_WORDS = 6;
const MAX_LENGTH = 48;

/** Names a chat after the beginning of its first message. */
export function quickChatTitle(text: string): string {
  const title = text.trim().split(/\s+/).slice(0, MAX_WORDS).join(' ').slice(0, MAX_LENGTH).trim();
  return title.charAt(0).toUpperCase() + title.slice(1);
}
