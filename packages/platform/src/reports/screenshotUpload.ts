/*
 * Puts one picture into storage and returns its public address, or undefined when the requests
 * fail. It first tries the direct way, where the service hands out an address and the bytes are
 * PUT there. If that fails or is not open, the picture goes to the web service as base64 in JSON.
 * One direct failure is remembered for the session, whose later pictures take the second way at
 * once and do not wait for another failure.
 */
import { killSwitchDisabled } from '@zorvanta/engine-core';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { newAnalyticsId } from '../bridge/telemetry.ts';
import type { ApiClient } from '../bridge/webClient.ts';

const PATIENCE_MS = 30_000;

/** Pictures that belong to reports. A report whose picture is lost goes without it. */
export class ScreenshotUpload {
  readonly #client: ApiClient;
  /** Sessions for which the storage did not take one. */
  readonly #refused = new Set<string>();

  constructor(client: ApiClient) {
    this.#client = client;
  }

  async upload(sessionId: string, screenshot: string): Promise<string | undefined> {
    const eventId = newAnalyticsId('img');
    if (this.#goesDirectly(sessionId)) {
      const url = await this.#store(sessionId, eventId, screenshot).catch(() => undefined);
      if (url) return url;
      this.#refused.add(sessionId);
    }
    const path = '/api/analytics/upload-image';
    const answer = await this.#ask(path, { sessionId, eventId, imageBase64: screenshot }).catch(
      () => undefined,
    );
    // #ask promises nothing about the fields of an answer, so the type is checked here.
    return typeof answer?.url === 'string' ? answer.url : undefined;
  }

  /** The storage has an address of its own, and the desktop's window reaches none but the web service. */
  #goesDirectly(sessionId: string): boolean {
    return (
      !getDesktopApi() && !killSwitchDisabled('SCREENSHOT_DIRECT_UPLOAD') && !this.#refused.has(sessionId)
    );
  }

  async #store(sessionId: string, eventId: string, screenshot: string): Promise<string | undefined> {
    // Takes what follows the comma of a data URL. Without a comma indexOf gives -1, the slice
    // starts at 0 and the whole text is kept. atob throws on invalid text, which `upload` treats
    // like a refusal.
    const picture = atob(screenshot.slice(screenshot.indexOf(',') + 1).replace(/\s/g, ''));
    const bytes = Uint8Array.from(picture, letter => letter.charCodeAt(0));
    const { putUrl, publicUrl } = await this.#ask('/api/analytics/presign-screenshot', {
      sessionId,
      eventId,
      sizeBytes: bytes.length,
    });
    if (bytes.length === 0 || typeof putUrl !== 'string' || typeof publicUrl !== 'string') return undefined;
    const headers = { 'content-type': 'image/png' };
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const stored = await fetch(putUrl, { method: 'PUT', headers, body: bytes, signal });
    return stored.ok ? publicUrl : undefined;
  }

  async #ask(path: string, body: object): Promise<Record<string, unknown>> {
    const response = await this.#client.fetch(path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(PATIENCE_MS),
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return response.json();
  }
}
