import type { BrowserContext, Response } from 'playwright-core';
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';

/** What may have brought news to a page since it was looked at. */
export type PageEvent =
  /** Another document, in the page or in one of its frames. */
  | 'document'
  /** That document answers a form. */
  | 'answer to a form'
  /** A server did not accept what was sent to it. */
  | 'refusal'
  /** A server failed. */
  | 'fault'
  /** A click or a key that may have sent a form. */
  | 'submission'
  /** The agent wrote a text of its own and sent it at once. */
  | 'own text sent';

const MAY_SUBMIT = actionsOf('click', 'key');

export class RecentEvents {
  private events = new Set<PageEvent>();
  private context: BrowserContext | undefined;

  note(context: BrowserContext, { action, args }: BrowserActionRequest): void {
    if (this.context !== context) {
      this.context = context;
      context.on('response', response => this.receive(response));
    }
    const sendsText = args.pressEnter === true;
    if (MAY_SUBMIT.has(action) || sendsText) this.events.add('submission');
    if (action === 'type_text_at' && sendsText) this.events.add('own text sent');
  }

  take(): ReadonlySet<PageEvent> {
    const taken = this.events;
    this.events = new Set();
    return taken;
  }

  giveBack(events: ReadonlySet<PageEvent>): void {
    this.events = new Set([...this.events, ...events]);
  }

  private receive(response: Response): void {
    const request = response.request();
    const isWrite = request.method() !== 'GET';
    const status = response.status();
    if (request.isNavigationRequest()) {
      this.events.add('document');
      if (isWrite) this.events.add('answer to a form');
    }
    if (isWrite && status >= 400) this.events.add(status < 500 ? 'refusal' : 'fault');
  }
}
