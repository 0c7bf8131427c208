/**
 * One environment variable, or nothing where there is no process. Reads through `globalThis`, because bundlers
 * replace a literal `process.env.X` with a fixed text, and never throws, because a page may forbid the access.
 */
export function readEnv(name: string): string | undefined {
  try {
    const { process } = globalThis as { process?: { env?: Record<string, string | undefined> } };
    return process?.env?.[name];
  } catch {
    return undefined;
  }
}

/** A positive whole number from the environment; the leading digits count, anything else gives the default. */
export function resolvePositiveIntEnv(name: string, fallback: number): number {
  const value = Number.parseInt(readEnv(name) ?? '', 10);
  return value > 0 ? value : fallback;
}

/** What the process takes, in whole megabytes; nothing in a page. */
export function processMemory(): Record<string, number> | undefined {
  try {
    const { process } = globalThis as { process?: { memoryUsage?(): object } };
    const bytes = process?.memoryUsage?.();
    return (
      bytes && Object.fromEntries(Object.entries(bytes).map(([kind, n]) => [kind, Math.round(n / 2 ** 20)]))
    );
  } catch {
    return undefined;
  }
}
