import { api, type EventPayloads, type Handlers } from '@zorvanta/shared/channels';
import type { Check } from '@zorvanta/shared/channels/rows';

/**
 * Answers one request or notice of the page. It never throws at once; a failure's message is the text that the
 * page receives, for instance "TypeError: path must be a string".
 */
export type Dispatch = (channel: string, args: readonly unknown[], signal?: AbortSignal) => Promise<unknown>;

type AnyHandler = (...args: readonly unknown[]) => unknown;

export function createDispatcher(handlers: Handlers): Dispatch {
  // Maps, because a channel named "constructor" must find nothing.
  const byChannel = new Map(Object.entries(handlers) as [string, AnyHandler][]);
  const checks = checksByChannel();
  return async (channel, args, signal) => {
    try {
      const handler = byChannel.get(channel);
      if (!handler) throw new Error(`Unknown channel: ${channel}`);
      const checksOfRequest = checks.get(channel);
      // Nobody waits for the answer to a notice.
      if (!checksOfRequest) return await handler(...args);
      for (const check of checksOfRequest) {
        const failure = check(args, channel);
        if (failure) throw new Error(failure);
      }
      return await handler(...args, signal);
    } catch (error) {
      throw new Error(failureText(error), { cause: error });
    }
  };
}

function checksByChannel(): Map<string, readonly Check[]> {
  const rows = Object.values(api).flatMap(member => Object.values(member));
  return new Map(rows.flatMap(row => (row.kind === 'request' ? [[row.channel, row.checks]] : [])));
}

/** How the page hears of an error. */
export function failureText(error: unknown): string {
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}

/** Sends an event to the page; without a window the event is lost. */
export type Emit = <Channel extends keyof EventPayloads>(
  channel: Channel,
  payload: EventPayloads[Channel],
) => void;

export function createEmitter(send: (channel: string, payload: unknown) => void): Emit {
  return (channel, payload) => send(channel, payload);
}
