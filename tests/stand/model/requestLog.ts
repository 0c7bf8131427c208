import type { Conversation, Provider, RawRequest } from './conversation.ts';

export interface RecordedRequest {
  provider: Provider;
  raw: RawRequest;
  /** Absent when the request could not be read as one for an answer. */
  conversation?: Conversation;
  /** Absent while the answer is on its way. */
  status?: number;
  /** Why the service would not take the request: the product is at fault. */
  refusal?: string;
  /** What is wrong with the scenario: the test is at fault. */
  problem?: string;
  /** The client had been told to wait for longer. */
  isEarly?: boolean;
  /** The client hung up before it had the answer. */
  abandoned: boolean;
}

export class RequestLog {
  requests: RecordedRequest[] = [];
  private handedOut = 0;
  private waiting: ((request: RecordedRequest) => void)[] = [];

  add(request: RecordedRequest): void {
    this.requests.push(request);
    this.waiting.shift()?.(request);
  }

  next(timeoutMs: number): Promise<RecordedRequest> {
    const ready = this.requests[this.handedOut];
    if (ready) {
      this.handedOut++;
      return Promise.resolve(ready);
    }
    return new Promise((resolve, reject) => {
      const take = (request: RecordedRequest) => {
        clearTimeout(timer);
        this.handedOut++;
        resolve(request);
      };
      const timer = setTimeout(() => {
        this.waiting = this.waiting.filter(other => other !== take);
        reject(new Error(`No model request came within ${timeoutMs} ms.`));
      }, timeoutMs);
      this.waiting.push(take);
    });
  }

  clear(): void {
    this.requests = [];
    this.handedOut = 0;
  }
}
