import { randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Failure, Reply, TokenUsage } from './answers.ts';
import type { Provider, SentRequest } from './conversation.ts';
import type { HomeServer } from './homeFormat.ts';

/** A failure with what only some services tell: a machine-readable code, and the field at fault. */
export interface Refusal extends Failure {
  message: string;
  code?: string;
  param?: string;
}

export const refusal = (status: number, message: string, details: Partial<Refusal> = {}): Refusal => ({
  kind: 'failure',
  status,
  message,
  ...details,
});

export type Route =
  /** `model` is set where the address names it. */
  { kind: 'generate'; model?: string } | { kind: 'listModels' } | { kind: 'stream' };

/** One service: how its requests are read and its answers written. */
export interface WireFormat {
  provider: Provider;
  /** Set for a server of one's own, which serves one model and has its own manners. */
  home?: HomeServer;
  /** Where the service's own address stands on this server. */
  basePath: string;
  route(method: string, path: string): Route | undefined;
  unknownPath(method: string, path: string): Refusal;
  /** What is wrong with the headers, the key before all. */
  refuseHeaders(headers: IncomingHttpHeaders, query: URLSearchParams, key: string): Refusal | undefined;
  read(body: unknown, modelInPath: string | undefined): SentRequest;
  write(reply: Reply, request: SentRequest, usage: TokenUsage): unknown;
  writeFailure(failure: Failure | Refusal): unknown;
  /** Where the service says how long to wait, besides the failure itself. */
  retryHeaders?(seconds: number): Record<string, string>;
  /** How the service words a picture it cannot read. */
  refusedImage: Refusal;
  listModels(names: readonly string[]): unknown;
}

export const freshId = (prefix: string): string =>
  `${prefix}${randomUUID().replaceAll('-', '').slice(0, 24)}`;

export const retryHeaders = (seconds: number): Record<string, string> => ({ 'retry-after': `${seconds}` });
