// Small questions beside an agent's conversation: a judge's, a classifier's, a title. Whoever calls the provider knows
// them by a mark, because they must neither wait behind the long answers of agents nor run out of time while they do.
import type { ProviderData } from './modelMessages.ts';

/** What the application notes beside a request or an answer. No provider reads it. */
export const MARK = 'zorvanta';

export const asideWithin = (timeoutMs: number): ProviderData => ({ [MARK]: { answerWithinMs: timeoutMs } });

/** How long its provider may take; nothing for the steps of an agent. */
export function timeForAside({ providerOptions }: { providerOptions?: ProviderData }): number | undefined {
  const time = providerOptions?.[MARK]?.answerWithinMs;
  return typeof time === 'number' ? time : undefined;
}

const timekeepers = new WeakSet<object>();

/** Such a model ends a small question in time by itself, counted from when its provider was asked. */
export function keepingTime<Model extends object>(model: Model): Model {
  timekeepers.add(model);
  return model;
}

export const keepsTime = (model: object): boolean => timekeepers.has(model);
