/** What was thrown, as "<name>: <message>". Errors of another process or frame are no instances of `Error` here. */
export function errorText(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error ?? '');
  const { name, message } = error as { name?: unknown; message?: unknown };
  if (typeof message !== 'string') return '';
  return typeof name === 'string' ? `${name}: ${message}` : message;
}

/**
 * The message of an error that crossed between the processes as text, whatever prefix the way put before its name.
 * Nothing when the text is of another error.
 */
export function messageBehindName(error: unknown, name: string): string | undefined {
  const text = errorText(error);
  const start = text.indexOf(`${name}:`);
  if (start < 0) return undefined;
  return text.slice(start + name.length + 1).trim() || undefined;
}

/** What an agent says when an error has ended its turn. */
export const stoppedBy = (reason: string): string =>
  `I stopped unexpectedly due to an error: ${reason.replace(/\.$/, '')}. You can retry by sending another message.`;

/** The message alone; what was thrown without one, as text. */
export function messageOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : String(error);
}
