// Reports of agents and users, on their way to the web service. Nobody waits for them, nobody hears of their failures, and
// however long the service is away, they take no more room than a few pictures.
import {
  type DiagnosticSink,
  isProviderLocationUnsupportedErrorMessage,
  pause,
  type SinkEvent,
  within,
} from '@zorvanta/engine-core';
import { newAnalyticsId } from '../bridge/telemetry.ts';
import { type ApiClient, isWebPage, type RequestError, toRequestError } from '../bridge/webClient.ts';
import { analyticsEventIdPrefix, type Report, type ReportRow, rowOf } from './reportRows.ts';
import { ScreenshotUpload } from './screenshotUpload.ts';

/**
 * This is a trigger and not a limit: once a session has 25 reports waiting it goes out at once,
 * and the upload takes all that wait, which may be more.
 */
const BATCH_SIZE = 25;
const FLUSH_INTERVAL_MS = 60_000;
/**
 * Compared with the length of a string, which counts UTF-16 units and not bytes. A body below it
 * can still be too many bytes for the service, which is why #post also handles that refusal.
 */
const MAX_PAYLOAD_LENGTH = 3_500_000;
/**
 * Two delays make three attempts at most: at once, after one second, and three seconds after the
 * second failure.
 */
const RETRY_DELAYS_MS = [1000, 3000];
const REQUEST_PATIENCE_MS = 30_000;
/** Agents end their turns with a flush. A service that says nothing must not hold them up. */
const FLUSH_PATIENCE_MS = 3000;

/** Of each session. What is older goes first. */
const MOST_WAITING = 500;
/**
 * Pictures are the heavy part of a report, so of a session's waiting reports only the newest 50
 * keep theirs.
 */
const MOST_PICTURES = 2 * BATCH_SIZE;

/** Events that belong to no session. */
const GLOBAL = '';

/** By message, of a session whose agent has just ended its work. Some may be missing: the service was away. */
export type PictureAddresses = ReadonlyMap<string, string>;

type TellPictures = (sessionId: string, addresses: PictureAddresses) => void;

type SessionRecord = Record<string, unknown> & { desktopSessionId: string };

export class RemoteAnalyticsSink implements DiagnosticSink {
  readonly #client: ApiClient;
  readonly #screenshots: ScreenshotUpload;
  readonly #onPictures: TellPictures;
  /** By session. */
  readonly #pictures = new Map<string, Map<string, string>>();
  /**
   * A record stays here after its session has ended, so that late or returned reports still find
   * it.
   */
  readonly #sessions = new Map<string, SessionRecord>();
  readonly #waiting = new Map<string, Report[]>();
  /** Sessions whose turn has come. */
  readonly #due = new Set<string>();
  /**
   * Set while a pass over #due is under way, which keeps uploads from running side by side.
   */
  #sending: Promise<void> | undefined;
  readonly #timer = setInterval(() => void this.#send(this.#waiting.keys()), FLUSH_INTERVAL_MS);

  /** `onPictures` hears where the service keeps the pictures of a session. */
  constructor(client: ApiClient, onPictures: TellPictures = () => {}) {
    this.#client = client;
    this.#onPictures = onPictures;
    this.#screenshots = new ScreenshotUpload(client);
  }

  emit(event: SinkEvent): void {
    const sessionId = event.sessionId || GLOBAL;
    // Comes before any sending, so that a start has its record and an end has its status by the
    // time they go out.
    this.#note(event);
    const waiting = this.#waiting.get(sessionId) ?? [];
    this.#waiting.set(sessionId, waiting);
    waiting.push({ id: newAnalyticsId(analyticsEventIdPrefix(event.kind)), event });
    if (waiting.length > MOST_WAITING) waiting.shift();
    // Each push moves just one report past the limit, so one look is enough. With 51 waiting,
    // at(-51) is the first of them.
    const old = waiting.at(-MOST_PICTURES - 1);
    // Replaces the event by a copy, because the object itself belongs to whoever emitted it.
    if (old && 'screenshotBase64' in old.event) old.event = { ...old.event, screenshotBase64: undefined };
    if (event.kind === 'session_end' || waiting.length >= BATCH_SIZE) void this.#send([sessionId]);
  }

  async flush(): Promise<void> {
    // When the patience runs out only the waiting ends. The upload itself has no signal from here
    // and goes on.
    await within(FLUSH_PATIENCE_MS, this.#send(this.#waiting.keys()));
  }

  destroy(): void {
    clearInterval(this.#timer);
    void this.#send(this.#waiting.keys());
  }

  #note(event: SinkEvent): void {
    const time = new Date(event.ts).toISOString();
    const { sessionId } = event;
    if (!sessionId && !this.#sessions.has(GLOBAL)) {
      const record = { desktopSessionId: 'global', projectId: '_global', status: 'active', startedAt: time };
      this.#sessions.set(GLOBAL, record);
    }
    if (event.kind === 'session_start') {
      const start = { desktopSessionId: sessionId, status: 'active', startedAt: time };
      // `start` is spread last, so its id, status and time win over fields of the same name in the
      // session's meta.
      this.#sessions.set(sessionId, { ...event.sessionMeta, ...start });
    }
    const record = this.#sessions.get(sessionId);
    if (!record) return;
    // Changes the record in place. Each post turns it into JSON anew, so even an upload already
    // under way carries the new status.
    if (event.kind === 'session_end') Object.assign(record, { status: event.status, endedAt: time });
    if (event.kind === 'log' && isProviderLocationUnsupportedErrorMessage(wordsOf(event))) {
      record.terminalErrorClass = 'provider_location_unsupported';
    }
  }

  /** One session after the other. Whoever asks meanwhile waits for all. */
  #send(sessionIds: Iterable<string>): Promise<void> {
    // Reads the ids to the end before anything is sent, as callers pass live keys of #waiting,
    // from which sending deletes.
    for (const id of sessionIds) this.#due.add(id);
    this.#sending ??= this.#sendDue().finally(() => {
      this.#sending = undefined;
    });
    return this.#sending;
  }

  async #sendDue(): Promise<void> {
    for (const id of this.#due) {
      // Removed before the upload, so that a session that falls due again meanwhile is added at
      // the end of the set, where this same loop still reaches it.
      this.#due.delete(id);
      await this.#sendSession(id);
    }
  }

  async #sendSession(id: string): Promise<void> {
    const record = this.#sessions.get(id);
    const reports = this.#waiting.get(id);
    // What came before the session's start waits for it.
    if (!record || !reports?.length) return;
    // Events emitted during the upload then begin a new list and do not change the one being sent.
    this.#waiting.delete(id);
    try {
      await this.#upload(record, reports);
    } catch (error) {
      const ends = reports.filter(({ event }) => event.kind === 'session_end');
      // Only the ends go back, in front of what came since, and wait for the next send. The other
      // reports of a failed upload are given up.
      if (ends.length > 0) this.#waiting.set(id, [...ends, ...(this.#waiting.get(id) ?? [])]);
      console.warn(`[RemoteAnalyticsSink] Failed to upload ${reports.length} events:`, String(error));
    }
  }

  async #upload(record: SessionRecord, reports: Report[]): Promise<void> {
    const rows: ReportRow[] = [];
    // Where one picture is not taken, the others would only take time as well.
    let takesPictures = true;
    for (const report of reports) {
      const picture = 'screenshotBase64' in report.event && report.event.screenshotBase64;
      const url =
        picture && takesPictures
          ? await this.#screenshots.upload(record.desktopSessionId, picture)
          : undefined;
      if (picture && !url) takesPictures = false;
      if (url) this.#notePicture(report, url);
      rows.push(rowOf(report, url));
      // Happens in the order of the reports, when the pictures before the end are known, and
      // before the post, whose failure therefore does not hold them back.
      if (report.event.kind === 'session_end') this.#tellPictures(report.event.sessionId);
    }
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.#post(record, rows);
      } catch (error) {
        const { status = 0 } = error as Partial<RequestError>;
        const delay = RETRY_DELAYS_MS[attempt];
        // An error without a status, such as a lost connection, counts as 0 and is tried again, as
        // is a 503. A 404 is thrown at once. Each attempt starts again with all rows, even if one
        // half had arrived, and the rows keep their ids.
        if ((status >= 400 && status < 500) || delay === undefined) throw error;
        await pause(delay);
      }
    }
  }

  #notePicture({ event }: Report, url: string): void {
    if (!('messageId' in event) || !event.messageId) return;
    const known = this.#pictures.get(event.sessionId) ?? new Map<string, string>();
    this.#pictures.set(event.sessionId, known.set(event.messageId, url));
  }

  #tellPictures(sessionId: string): void {
    const addresses = this.#pictures.get(sessionId) ?? new Map<string, string>();
    this.#pictures.delete(sessionId);
    this.#onPictures(sessionId, addresses);
  }

  async #post(session: SessionRecord, events: ReportRow[]): Promise<void> {
    const body = JSON.stringify({ session, events });
    // A single report over the limit is still posted once, since it cannot be halved.
    if (body.length > MAX_PAYLOAD_LENGTH && events.length > 1) return this.#postHalves(session, events);
    const response = await this.#client.fetch('/api/analytics/ingest', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body,
      signal: AbortSignal.timeout(REQUEST_PATIENCE_MS),
    });
    // A web page with an ok status does not count as delivered; it ends as an error below.
    if (response.ok && !isWebPage(response)) return;
    const text = await response.text();
    if (response.status !== 413 && !/FUNCTION_PAYLOAD_TOO_LARGE|Request Entity Too Large/.test(text)) {
      throw toRequestError(response.status, undefined, `HTTP ${response.status}`);
    }
    if (events.length > 1) return this.#postHalves(session, events);
    const size = Math.round(body.length / 1024);
    // Returns normally, so that the rest of the batch still goes out.
    console.warn(`[RemoteAnalyticsSink] Dropping single oversized event (${size} KB)`);
  }

  async #postHalves(session: SessionRecord, events: ReportRow[]): Promise<void> {
    // Three events become one and two. The halves go one after the other, which keeps their order.
    const half = Math.floor(events.length / 2);
    await this.#post(session, events.slice(0, half));
    await this.#post(session, events.slice(half));
  }
}

function wordsOf(event: Extract<SinkEvent, { kind: 'log' }>): string {
  if (!('msg' in event)) return event.message;
  return [event.msg, event.source, JSON.stringify(event.data)].join('\n');
}
