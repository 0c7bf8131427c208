import type { ChatSession } from '@zorvanta/shared-types';
import type { SessionMeta } from '../contracts/sink.ts';

/** Tokens of a conversation above which an agent's loop summarises it. */
export const CONTEXT_SUMMARIZATION_THRESHOLD = 200_000;

/** Iterations of one turn or run when its session sets no limit. */
export const DEFAULT_MAX_ITERATIONS = 300;

/** A key that contains one of these patterns is taken for a secret. The last two are the headers that carry a sign-in. */
export const SENSITIVE_KEYS: readonly string[] = [
  'password',
  'secret',
  'token',
  'credential',
  // "X-API-Key", "X-Auth-Key", "Ocp-Apim-Subscription-Key"
  '(?:api|auth|access|private|subscription)[_-]?key',
  'authorization',
  'cookie',
];
const SENSITIVE = new RegExp(SENSITIVE_KEYS.join('|'), 'i');

/** A copy of a tool's arguments that may leave the process: what a secret's key holds is gone, at any depth. */
export function sanitizeArgs(args: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(args).map(([key, value]) => [
      key,
      SENSITIVE.test(key) ? '[REDACTED]' : sanitizeValue(value),
    ]),
  );
}

function sanitizeValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sanitizeValue);
  if (typeof value === 'object' && value !== null) return sanitizeArgs(value as Record<string, unknown>);
  return value;
}

/** Messages name their child agent by a record or by its id alone; events carry the id. */
export function toChildIdScalar(raw: unknown): string | undefined {
  const id = typeof raw === 'object' && raw !== null && 'id' in raw ? raw.id : raw;
  return typeof id === 'string' ? id : undefined;
}

/** What the start of a session reports about it. `extras` come from the hosting process and win. */
export function buildSessionMeta(session: ChatSession, extras: Record<string, unknown> = {}): SessionMeta {
  const { config } = session;
  return {
    projectId: session.projectId,
    sessionKind: session.kind,
    title: session.title,
    model: config.model,
    layoutPreset: config.layoutPreset,
    screenWidth: config.screenWidth,
    screenHeight: config.screenHeight,
    testCoverage: config.happyPathOnly === false ? 'full' : 'happy_path',
    targetPlatform: config.platform ?? 'web',
    initialUrl: config.initialUrl,
    testPlanId: session.testPlanId,
    agentMode: config.mobileConfig?.mobileAgentMode,
    deviceMode: config.mobileConfig?.deviceMode,
    appIdentifier: config.mobileConfig?.appIdentifier,
    snapshotOnly: config.snapshotOnly,
    headless: config.headless,
    hasExtension: config.extensionPath ? true : undefined,
    maxIterations: config.maxIterationsPerTurn,
    ...extras,
  };
}
