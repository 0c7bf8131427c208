// The words in which the channels are declared: requests, notices and events, and the checks on arguments.

/** Looks at the arguments of a request before any service does; gives the failure's text, or nothing. */
export type Check = (args: readonly unknown[], channel: string) => string | undefined;

/** The page asks, the host answers once. */
export interface RequestRow<
  Channel extends string = string,
  Parameters extends readonly unknown[] = never[],
  Wire extends readonly unknown[] = readonly unknown[],
  Answer = unknown,
> {
  kind: 'request';
  channel: Channel;
  /** Turns the parameters of the bridge's method into the arguments that travel. */
  pack(...parameters: Parameters): Wire;
  checks: readonly Check[];
  /** Exists for the compiler only; it is never set. */
  answer: Answer;
}

/** The page tells the host something and expects no answer. */
export interface NoticeRow<
  Channel extends string = string,
  Parameters extends readonly unknown[] = readonly unknown[],
> {
  kind: 'notice';
  channel: Channel;
  /** Exists for the compiler only; it is never set. */
  parameters: Parameters;
}

/** The host tells the page something. */
export interface EventRow<Channel extends string = string, Payload = unknown> {
  kind: 'event';
  channel: Channel;
  /** It may come while the page still starts, and then waits for whoever listens first. */
  waits?: true;
  /** Exists for the compiler only; it is never set. */
  payload: Payload;
}

export function request<
  Channel extends string,
  Parameters extends readonly unknown[],
  Wire extends readonly [] | readonly unknown[],
>(channel: Channel, pack: (...parameters: Parameters) => Wire, ...checks: Check[]) {
  return {
    answers: <Answer>(): RequestRow<Channel, Parameters, Wire, Answer> => ({
      kind: 'request',
      channel,
      pack,
      checks,
      answer: undefined as Answer,
    }),
  };
}

export function notice<Channel extends string>(channel: Channel) {
  return {
    carries: <Parameters extends readonly unknown[]>(): NoticeRow<Channel, Parameters> => ({
      kind: 'notice',
      channel,
      parameters: [] as unknown as Parameters,
    }),
  };
}

export function event<Channel extends string>(channel: Channel, how: { waits?: true } = {}) {
  return {
    carries: <Payload>(): EventRow<Channel, Payload> => ({
      kind: 'event',
      channel,
      ...how,
      payload: undefined as Payload,
    }),
  };
}

/** For requests without arguments. */
export const nothing = (): readonly [] => [];

/** The first argument must be a structured value; a list passes too. */
export function record(failure?: string): Check {
  return ([payload], channel) => (isRecord(payload) ? undefined : (failure ?? `${channel} missing payload`));
}

/** The first argument must be a record in which each of these fields is a text with something in it. */
export function textFields(names: string[], failure?: string): Check {
  return ([payload], channel) =>
    isRecord(payload) && names.every(name => isText(payload[name]))
      ? undefined
      : (failure ?? `${channel} requires ${names.join(' and ')}`);
}

/** The argument at this place must be a text with something in it. */
export function text(name: string, place = 0): Check {
  return (args, channel) => (isText(args[place]) ? undefined : `${channel} requires ${name}`);
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

export function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
