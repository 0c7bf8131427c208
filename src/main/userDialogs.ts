import type { HostQuestion } from '@zorvanta/shared/records';
import type { Emit } from './ipc/register.ts';

/** Asks the user in dialogs of the page. Those of the browser would hold up every agent until somebody answers. */
export class UserDialogs {
  readonly #emit: Emit;
  readonly #open = new Map<number, (accepted: boolean) => void>();
  #lastId = 0;

  constructor(emit: Emit) {
    this.#emit = emit;
  }

  /** Tells whether the user agreed; a message is only read. */
  ask(question: Omit<HostQuestion, 'id'>): Promise<boolean> {
    const id = ++this.#lastId;
    return new Promise(resolve => {
      this.#open.set(id, resolve);
      this.#emit('app:question', { id, ...question });
    });
  }

  answer(id: number, accepted: boolean): void {
    this.#open.get(id)?.(accepted === true);
    this.#open.delete(id);
  }

  /** A page that is gone takes its dialogs with it. */
  dismissAll(): void {
    for (const id of [...this.#open.keys()]) this.answer(id, false);
  }
}
