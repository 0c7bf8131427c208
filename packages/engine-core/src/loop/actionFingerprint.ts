/** Equal for calls that do the same, whatever the agent says it does them for. */
export function actionFingerprint(toolName: string, args?: Record<string, unknown>): string {
  return `${toolName}:${stableStringify(args ?? {})}`;
}

const NARRATION: ReadonlySet<string> = new Set(['intent', 'screen']);

/** JSON text that does not depend on the order of keys and leaves out what the agent only tells of. */
export function stableStringify(value: unknown): string {
  if (value === undefined) return 'undefined';
  if (Array.isArray(value)) return `[${Array.from(value, stableStringify).join(',')}]`;
  if (value === null || typeof value !== 'object') return JSON.stringify(value);
  const members = Object.entries(value)
    .filter(([key]) => !NARRATION.has(key))
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${stableStringify(member)}`);
  return `{${members.join(',')}}`;
}
