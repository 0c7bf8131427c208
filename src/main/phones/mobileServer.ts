import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js';
import type { MobileMcpToolResult } from '@zorvanta/engine-core';
import { SERVER_SCRIPT, ServerProcess } from './serverProcess.ts';

/** It gives each of its steps 30 seconds, and some tools take several. */
const CALL_LIMIT_MS = 60_000;
/** Large apps for an iPhone. */
const INSTALL_LIMIT_MS = 300_000;

/** How it ends an answer in plain text that is a refusal. */
const REFUSAL = 'Please fix the issue and try again.';

/** The server did not answer. Nobody knows whether the phone has done what was asked. */
export class ServerLostError extends Error {
  override name = 'ServerLostError';
}

export interface ServerCall {
  tool: string;
  args: Record<string, unknown>;
  signal?: AbortSignal;
  /** When its turn has come. */
  prepare?(): Promise<void>;
}

/**
 * The connection to the device server, which drives all phones. It works on one call at a time, so we keep the others:
 * one that nobody waits for any more never reaches a phone, and a new start cuts nobody off.
 */
export class MobileServer {
  #connection?: Promise<Client>;
  #process?: ServerProcess;
  #lastCall: Promise<unknown> = Promise.resolve();
  readonly #callLimitMs: number;
  readonly #script: string;

  constructor({ callLimitMs = CALL_LIMIT_MS, script = SERVER_SCRIPT } = {}) {
    this.#callLimitMs = callLimitMs;
    this.#script = script;
  }

  get isConnected(): boolean {
    return this.#connection !== undefined;
  }

  async connect(): Promise<void> {
    await this.#connect();
  }

  async disconnect(): Promise<void> {
    this.#connection = undefined;
    // Also in the middle of its start. The client notices.
    await this.#process?.close();
  }

  /** A refusal is marked as an error, however the server words it. */
  call(call: ServerCall): Promise<MobileMcpToolResult> {
    return this.inTurn(() => this.#send(call));
  }

  /** For whatever no call may be under way meanwhile. */
  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastCall.then(work);
    this.#lastCall = result.catch(() => {});
    return result;
  }

  async #send({ tool, args, signal, prepare }: ServerCall): Promise<MobileMcpToolResult> {
    signal?.throwIfAborted();
    const client = await this.#connect();
    await prepare?.();
    signal?.throwIfAborted();
    const timeout = tool === 'mobile_install_app' ? INSTALL_LIMIT_MS : this.#callLimitMs;
    try {
      const answer = await client.callTool({ name: tool, arguments: args }, undefined, { timeout });
      return markRefusal(answer as MobileMcpToolResult);
    } catch (error) {
      const isAnswer = error instanceof McpError && !BROKEN_OFF.includes(error.code);
      if (isAnswer) throw error;
      await this.disconnect();
      throw new ServerLostError('The device server did not answer', { cause: error });
    }
  }

  #connect(): Promise<Client> {
    if (!this.#connection) {
      const connection = this.#open();
      const forget = () => {
        if (this.#connection === connection) this.#connection = undefined;
      };
      connection.then(client => {
        client.onclose = () => {
          if (this.#connection === connection) {
            console.warn('[MobileMcpService] Transport closed unexpectedly');
          }
          forget();
        };
      }, forget);
      this.#connection = connection;
    }
    return this.#connection;
  }

  async #open(): Promise<Client> {
    const client = new Client({ name: 'zorvanta-mobile', version: '1.0.0' });
    this.#process = new ServerProcess(this.#script);
    await client.connect(this.#process);
    return client;
  }
}

const BROKEN_OFF: number[] = [ErrorCode.RequestTimeout, ErrorCode.ConnectionClosed];

function markRefusal(answer: MobileMcpToolResult): MobileMcpToolResult {
  const isRefusal = answer.content.some(item => item.type === 'text' && item.text.endsWith(REFUSAL));
  return isRefusal ? { ...answer, isError: true } : answer;
}
