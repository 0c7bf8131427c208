// What the application reports of its use.
import { Refusal, type Routes } from './routes.ts';

export interface Report {
  path: string;
  /** Absent when nobody was signed in. */
  sender?: string;
  body: Record<string, unknown>;
}

/**
 * Its route table is built while the fields initialise, with most entries coming from #taking. The
 * answers run only later, so they see whatever received and pictures hold at the time of the
 * request.
 */
export class Reports {
  readonly received: Report[] = [];
  /** What it keeps for its own members only. */
  readonly pictures = new Map<string, Uint8Array<ArrayBuffer>>();
  /**
   * Shared by both routes that hand out picture addresses, so no number is given twice. It rises
   * before use: the first address ends in /1.
   */
  #pictures = 0;

  readonly routes: Routes = {
    // From people who are not signed in as well.
    'POST /api/t': { ...this.#taking('/api/t', '*'), isOpen: true },
    'POST /api/t/identify': { ...this.#taking('/api/t/identify', 'anon_id user_id'), isOpen: true },
    'POST /api/analytics/presign-screenshot': {
      fields: ['sessionId', 'eventId', 'sizeBytes'],
      answer: () => {
        const publicUrl = `https://pictures.test/${++this.#pictures}`;
        return { putUrl: `${publicUrl}?signed`, publicUrl };
      },
    },
    'POST /api/analytics/activity': this.#taking(
      '/api/analytics/activity',
      'eventType actionType projectId? metadata?',
    ),
    'POST /api/analytics/ingest': this.#taking('/api/analytics/ingest', 'session events'),
    'POST /api/analytics/upload-image': this.#taking(
      '/api/analytics/upload-image',
      'sessionId eventId imageBase64',
      () => ({ success: true, url: `https://pictures.test/${++this.#pictures}` }),
    ),
    'GET /pictures/:name': {
      answer: ({ places: [name] }) => {
        const picture = this.pictures.get(name!);
        if (!picture) throw new Refusal(404);
        return new Response(picture);
      },
    },
    'POST /api/feedback': this.#taking('/api/feedback', 'sessionId messageId rating freeText'),
  };

  /**
   * Splits the field list at spaces, so 'projectId? metadata?' becomes two optional fields, and a
   * list starting with '*' lets every body through. Unless an answer is passed in, the reply is an
   * empty object.
   */
  #taking(path: string, fields: string, answer: () => object = () => ({})): Routes[string] {
    return {
      fields: fields.split(' '),
      answer: ({ member, body }) => {
        // An open route gets no member even if a token came along, so its reports carry no sender.
        this.received.push({ path, sender: member?.name, body });
        return answer();
      },
    };
  }
}
