// What model calls cost, as the diagnostic events tell it.
import type { MeteringContext } from '../contracts/metering.ts';
import { isBrowserAction } from '../tools/browserTools.ts';
import type { LanguageModel, ProviderData } from './modelClient.ts';

type CountedModel = Partial<Pick<LanguageModel, 'provider' | 'modelId'>>;

/** The counts of an answer. Servers that only resemble a known service leave some of them out. */
export interface CountedAnswer {
  usage?: {
    inputTokens?: number;
    outputTokens?: number;
    inputTokenDetails?: { cacheReadTokens?: number };
    /** Where older clients put the cached tokens. */
    cachedInputTokens?: number;
  };
  providerMetadata?: ProviderData;
  finishReason?: string;
}

// ---- Who answered

/** In the order in which they are looked for: "azure-openai" is Azure. */
const KNOWN_PROVIDERS = ['google', 'anthropic', 'openrouter', 'azure', 'openai'];

export function canonicalizeLlmProvider(raw: unknown): string | undefined {
  if (typeof raw !== 'string') return undefined;
  const lowerCased = raw.toLowerCase();
  const known = KNOWN_PROVIDERS.find(provider => lowerCased.includes(provider));
  return known ?? (raw.split('.', 1)[0] || undefined);
}

export const resolveLlmProvider = (model: CountedModel): string | undefined =>
  canonicalizeLlmProvider(model.provider);

export function resolveModelLabel(model: CountedModel): string {
  if (!model.modelId) return 'unknown';
  const provider = resolveLlmProvider(model);
  return provider ? `${provider}:${model.modelId}` : model.modelId;
}

// ---- Tokens

export function extractCachedInputTokens({ usage, providerMetadata }: CountedAnswer): number {
  const googleUsage = providerMetadata?.google?.usageMetadata as
    | { cachedContentTokenCount?: unknown }
    | undefined;
  const counts = [
    usage?.inputTokenDetails?.cacheReadTokens,
    usage?.cachedInputTokens,
    googleUsage?.cachedContentTokenCount,
  ];
  return counts.find(count => typeof count === 'number') ?? 0;
}

/** Reports a model call other than a step of the agent loop. It never fails the call that it reports. */
export function emitAuxiliaryLlmUsage(
  context: MeteringContext | undefined,
  model: CountedModel,
  answer: CountedAnswer,
  extra: { durationMs?: number } = {},
): void {
  if (!context) return;
  try {
    const promptTokens = answer.usage?.inputTokens ?? 0;
    const completionTokens = answer.usage?.outputTokens ?? 0;
    if (promptTokens <= 0 && completionTokens <= 0) return;
    context.sink.emit({
      kind: 'llm_usage',
      ts: Date.now(),
      sessionId: context.sessionId,
      runId: context.runId,
      callKind: 'auxiliary',
      keySource: context.keySource ?? 'managed',
      llmProvider: context.llmProvider ?? resolveLlmProvider(model),
      model: resolveModelLabel(model),
      promptTokens,
      completionTokens,
      cachedInputTokens: extractCachedInputTokens(answer),
      totalTokens: promptTokens + completionTokens,
      durationMs: extra.durationMs,
      ...(answer.finishReason && { finishReason: answer.finishReason }),
    });
  } catch {
    // A lost count is harmless; a judge or a summary that fails because of it is not.
  }
}

// ---- Billed units

/** They only mark progress, so a step made of nothing else earns no unit. */
export const BILLING_MARKER_TOOLS: ReadonlySet<string> = new Set(['signal_step']);

/** The units of one step of the agent loop, by the names of its tool calls. */
export function computeBilledUnits(toolCallNames: string[]): number {
  if (toolCallNames.length > 0 && toolCallNames.every(name => BILLING_MARKER_TOOLS.has(name))) return 0;
  return Math.max(1, toolCallNames.filter(isBrowserAction).length);
}

/** What a step's usage event says about its units: nothing, not even 0, while the feature is off. */
export const billedUnitsPatch = (toolCallNames: string[], enabled: boolean): { billedUnits?: number } =>
  enabled ? { billedUnits: computeBilledUnits(toolCallNames) } : {};
