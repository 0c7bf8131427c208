import { unlessAborted } from '../ground/abort.ts';

type Call = (...args: unknown[]) => unknown;

/**
 * Stores, browsers and services of other processes may never answer. A turn that was stopped does not wait for them for
 * ever: whatever still waits then fails, so that its code ends there and nothing of it can reach a later turn.
 */
export class Patience {
  #end = new AbortController();

  /** From here until `renew`, all that is waited for fails, and so does every new call. */
  lose(): void {
    this.#end.abort();
  }

  renew(): void {
    this.#end = new AbortController();
  }

  /** The same dependencies, whose services are waited for with this patience. */
  limit<Dependencies extends object>(dependencies: Dependencies): Dependencies {
    const limited = Object.entries(dependencies).map(([name, member]) => [name, this.#limited(name, member)]);
    return Object.fromEntries(limited);
  }

  #limited(name: string, member: unknown): unknown {
    if (typeof member === 'function') return this.#call(member as Call);
    if (!member || !/(?:Repo|Service)$/.test(name)) return member;
    // Around an object of its own: a frozen service would insist on its very operations.
    return new Proxy(Object.create(member), {
      get: (_target, key) => {
        const operation: unknown = Reflect.get(member, key);
        return typeof operation === 'function' ? this.#call(operation.bind(member)) : operation;
      },
    });
  }

  #call(operation: Call): Call {
    return (...args) => {
      const { signal } = this.#end;
      signal.throwIfAborted();
      const outcome = operation(...args);
      return outcome instanceof Promise ? unlessAborted(signal, () => outcome) : outcome;
    };
  }
}
