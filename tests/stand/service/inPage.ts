// For tests that run in a page: the service answers what the page fetches, and time limits go by the test's own clock.
import { vi } from 'vitest';
import type { StandService } from './service.ts';

export const SERVICE_URL = 'https://service.test';

/** What goes to other addresses is answered by `elsewhere`. */
export function answerPage(service: StandService, elsewhere = async (_url: string) => new Response()): void {
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    if (!url.startsWith(SERVICE_URL)) return elsewhere(url);
    const { signal } = init;
    const gaveUp = new Promise<never>((_, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason));
    });
    // A browser allows only little that may outlive its page, and counts it even here.
    return Promise.race([service.answer(new Request(url, { ...init, keepalive: false })), gaveUp]);
  });
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(milliseconds => {
    const limit = new AbortController();
    setTimeout(() => limit.abort(new DOMException('Too late', 'TimeoutError')), milliseconds);
    return limit.signal;
  });
}

/** The same for the sockets of its engine. */
export function connectPage({ engine }: StandService): void {
  vi.stubGlobal(
    'WebSocket',
    class extends EventTarget {
      #forget = () => {};
      #isOpen = true;

      constructor(url: string, [protocol]: string[] = []) {
        super();
        setTimeout(() => {
          if (!this.#isOpen) return;
          this.dispatchEvent(new Event('open'));
          engine.connect(new URL(url.replace(/^ws/, 'http')), protocol, {
            tell: data => this.#isOpen && this.dispatchEvent(new MessageEvent('message', { data })),
            close: code => this.#end(code),
            cut: () => this.#end(1006),
            onGone: forget => {
              this.#forget = forget;
            },
          });
        });
      }

      close(): void {
        this.#end(1000);
      }

      #end(code: number): void {
        if (!this.#isOpen) return;
        this.#isOpen = false;
        this.#forget();
        setTimeout(() => this.dispatchEvent(new CloseEvent('close', { code })));
      }
    },
  );
}
