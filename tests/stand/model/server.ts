/*
 * Serves scripted answers over HTTP on the loopback address, in the wire formats of several model
 * services. A request is matched to a format by its path, read into a conversation, logged, and
 * passed to `respond` together with the model, whose scenario and conditions can be changed
 * between requests. The record in the log is filled in as the exchange goes on, so a test holding
 * it sees the status or the hang-up later. `listen` must finish before the URLs are of use, and
 * `play` starts a new count by emptying the log.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import type { Scenario } from './answers.ts';
import { anthropicFormat } from './anthropicFormat.ts';
import { CONTEXT_TOKENS, type Conditions, RateLimit } from './conditions.ts';
import type { Provider } from './conversation.ts';
import { geminiFormat } from './geminiFormat.ts';
import { HOME_SERVERS, type HomeServer, homeFormats } from './homeFormat.ts';
import { openaiFormat } from './openaiFormat.ts';
import { type RecordedRequest, RequestLog } from './requestLog.ts';
import { type Exchange, type Response, readConversation, respond } from './respond.ts';
import { responsesFormat } from './responsesFormat.ts';
import type { WireFormat } from './wireFormat.ts';

/**
 * The order counts: where several formats match a request, `serve` takes the first.
 */
const formats = [openaiFormat, responsesFormat, geminiFormat, anthropicFormat, ...homeFormats];

export interface ScriptedModelOptions {
  scenario: Scenario;
  /** Absent: any free one. */
  port?: number;
  conditions?: Conditions;
}

export async function startScriptedModel(options: ScriptedModelOptions): Promise<ScriptedModel> {
  const model = new ScriptedModel(options.scenario, options.conditions);
  // Port 0 makes the system choose a free port, so several models can run side by side.
  await model.listen(options.port ?? 0);
  return model;
}

export class ScriptedModel {
  /**
   * Empty until `listen` has finished; the base URLs are built from it at each access.
   */
  url = '';
  private readonly log = new RequestLog();
  scenario: Scenario;
  conditions: Conditions;
  limit: RateLimit;
  private readonly server = createServer((request, response) => {
    // `createServer` ignores the promise of an async handler, so a failure is caught here.
    // Destroying the response keeps the client from waiting for an answer that will not come.
    this.serve(request, response).catch(error => {
      console.error('Scripted model:', error);
      response.destroy();
    });
  });

  constructor(scenario: Scenario, conditions: Conditions = {}) {
    this.scenario = scenario;
    this.conditions = conditions;
    this.limit = new RateLimit(conditions.limit);
  }

  /** What a provider client takes as its base URL. */
  get baseURLs(): Record<Provider, string> {
    return {
      openai: this.url + openaiFormat.basePath,
      google: this.url + geminiFormat.basePath,
      anthropic: this.url + anthropicFormat.basePath,
    };
  }

  /** The address of a server of one's own, whose model reads text alone. */
  homeURL(home: HomeServer): string {
    return this.url + homeFormats.find(format => format.home === home)!.basePath;
  }

  /** Every request since the start or the last `play`, the refused ones too. */
  get requests(): RecordedRequest[] {
    return this.log.requests;
  }

  /** The first request that no earlier call has returned; waits for it when it has not come yet. */
  nextRequest(timeoutMs = 5000): Promise<RecordedRequest> {
    return this.log.next(timeoutMs);
  }

  /** Goes on with another scenario and forgets the requests so far. */
  play(scenario: Scenario, conditions: Conditions = {}): void {
    this.scenario = scenario;
    this.conditions = conditions;
    // A new limit starts without the requests counted under the old scenario.
    this.limit = new RateLimit(conditions.limit);
    this.log.clear();
  }

  async listen(port: number): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      // A port in use is reported as an `error` event and not to the callback of `listen`; without
      // this listener the promise could not reject.
      this.server.once('error', reject);
      this.server.listen(port, '127.0.0.1', resolve);
    });
    // The port is read back from the socket because the one asked for may have been 0.
    this.url = `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  close(): Promise<void> {
    return new Promise(resolve => {
      this.server.close(() => resolve());
      // `close` only stops new connections and waits for the open ones. Ending those as well lets
      // it finish even when an answer is still delayed.
      this.server.closeAllConnections();
    });
  }

  /** What servers of one's own tell of their loaded model. It is no request to a model, and so it is not recorded. */
  private tellContext(pathname: string): unknown {
    const { isSilent, contextTokens = CONTEXT_TOKENS } = this.conditions;
    // The model's name comes from the newest request that could be read as a conversation. Right
    // after a start or `play` there is none, so the result is falsy and `serve` goes on to its
    // 404.
    const model = this.requests.findLast(({ conversation }) => conversation)?.conversation?.model;
    const teller = Object.entries(HOME_SERVERS).find(
      ([home, { tells }]) => tells && pathname === `/home/${home}${tells.path}`,
    );
    return !isSilent && model && teller?.[1].tells?.answer(model, contextTokens);
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The application's page calls the services itself when it runs without its host.
    response.setHeader('access-control-allow-origin', '*');
    // Browsers do not count `authorization` as covered by the asterisk, so it is named as well.
    response.setHeader('access-control-allow-headers', '*, authorization');
    response.setHeader('access-control-allow-private-network', 'true');
    const { method = 'GET', headers } = request;
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://stand');
    const isOf = ({ basePath }: WireFormat) => pathname.startsWith(`${basePath}/`);
    // First choice is a format that knows the route. Failing that, any format with this base path
    // will do, so that an unknown path is refused in the form of that service and not with the
    // general 404.
    const format =
      formats.find(each => isOf(each) && each.route(method, pathname.slice(each.basePath.length))) ??
      formats.find(isOf);
    // A browser's preflight is answered before a record is made, so it does not appear among the
    // requests.
    if (method === 'OPTIONS') {
      response.writeHead(204).end();
      return;
    }
    const told = format ? undefined : this.tellContext(pathname);
    if (told) return send(response, { status: 200, body: told });
    if (!format) {
      const message = `Nothing is served at ${pathname}. Base URLs: ${Object.values(this.baseURLs).join(', ')}.`;
      return send(response, { status: 404, body: { error: { message } } });
    }

    const path = pathname.slice(format.basePath.length);
    const record: RecordedRequest = {
      provider: format.provider,
      raw: { method, path, headers, body: undefined },
      abandoned: false,
    };
    const exchange: Exchange = { format, record, query, text: await readText(request) };
    // Counted before the new record is added, so the first request gets 0 and the one after its
    // answer gets 1. Refused requests do not raise the number. Nothing is awaited between here and
    // `log.add`, so overlapping requests cannot slip in between.
    const answeredBefore = this.requests.filter(
      ({ conversation, refusal }) => conversation && !refusal,
    ).length;
    readConversation(exchange, answeredBefore);
    this.log.add(record);

    const hungUp = new AbortController();
    // `close` also fires after a complete answer. The status tells the two apart: it is set just
    // before sending, so it is still undefined only if the client left earlier.
    response.on('close', () => {
      record.abandoned = record.status === undefined;
      hungUp.abort();
    });
    const answer = await respond(exchange, this);
    // The abort makes `wait` reject at once. The error is swallowed because the next line checks
    // the signal itself, which also covers a hang-up during `respond`.
    if (answer.delayMs) await wait(answer.delayMs, undefined, { signal: hungUp.signal }).catch(() => {});
    if (hungUp.signal.aborted) return;
    record.status = 'broken' in answer ? 200 : answer.status;
    send(response, answer);
  }
}

function send(response: ServerResponse, answer: Response): void {
  const type = { 'content-type': 'application/json' };
  if (!('broken' in answer)) {
    response.writeHead(answer.status, { ...type, ...answer.headers }).end(JSON.stringify(answer.body));
    return;
  }
  const beginning = '{"id":"half-an-answer","content":[{"type":"text","text":"The ans';
  if (answer.broken === 'invalidJson') {
    // The HTTP response is complete here, so the client receives the whole body and fails only
    // when it parses the JSON.
    response.writeHead(200, type).end(beginning);
    return;
  }
  // The header promises 4000 bytes and far fewer follow. The connection is destroyed only once the
  // beginning has been written, so the client sees a break in the middle of the body and not a
  // missing answer.
  response.writeHead(200, { ...type, 'content-length': '4000' });
  response.write(beginning, () => response.destroy());
}
