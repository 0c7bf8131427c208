/** A fresh identifier: the prefix and a random version-4 UUID. */
export function newId(prefix: string): string {
  // Not `randomUUID`, which pages outside secure contexts lack.
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('');
  const groups = [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20)];
  return `${prefix}_${groups.join('-')}`;
}

/** An id that tells when it was made, with some random letters and digits behind. */
export function timedId(prefix: string, randomLength: number): string {
  const random = Math.random()
    .toString(36)
    .slice(2, 2 + randomLength)
    .padEnd(randomLength, '0');
  return `${prefix}_${Date.now()}_${random}`;
}

/** A name that its provider keeps alive: behind it stands whatever is newest. */
export const DEFAULT_MODEL = 'google:gemini-flash-latest';

/** Takes "provider:model name"; an id without a provider is one of Google's. */
export function parseModelId(modelId: string): { provider: string; modelName: string } {
  const colon = modelId.indexOf(':');
  if (colon < 0) return { provider: 'google', modelName: modelId };
  return { provider: modelId.slice(0, colon), modelName: modelId.slice(colon + 1) };
}

/** Messages that start a saved plan at once, without asking a model what the user wants. */
export const EXACT_LAUNCH_COMMANDS: readonly string[] = [
  'run',
  'run the test',
  'run the test plan',
  'run test plan',
];

export function isExactLaunchCommand(text: string): boolean {
  return EXACT_LAUNCH_COMMANDS.includes(text.trim().toLowerCase());
}
