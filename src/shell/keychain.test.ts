/*
 * Tests the encryption against an imitation of the system's keychain that can be locked in
 * different ways. Opening a second keychain on the same imitation stands for a restart: the key in
 * memory is gone, the stored entries remain. Fake timers let the tests pass the pause after a
 * failure without waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type KeychainEntry, openKeychain } from './keychain.ts';

/** The system's side. It outlives the application, which opens it anew at each start. */
class SystemKeychain {
  readonly entries = new Map<string, string>();
  /** What reading does while it is locked: most keychains fail, some answer that there is no such entry. */
  locked?: 'fails' | 'seems empty';
  unlocksWhenWritten = false;

  /**
   * Each call gives a new handle, but all handles read and write the same entries and the same
   * lock.
   */
  readonly open = (name: string): KeychainEntry => ({
    getPassword: async () => {
      if (this.locked === 'fails') throw new Error('The unlock dialog was dismissed');
      return this.locked ? null : (this.entries.get(name) ?? null);
    },
    setPassword: async text => {
      if (this.locked && !this.unlocksWhenWritten) throw new Error('The unlock dialog was dismissed');
      // A write that gets through unlocks the keychain, so the read that follows sees the entries
      // that were hidden.
      this.locked = undefined;
      this.entries.set(name, text);
    },
    deletePassword: async () => this.entries.delete(name),
  });
}

let system: SystemKeychain;
beforeEach(() => {
  system = new SystemKeychain();
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

it('reads after a restart what it encrypted before, and nothing that was altered or is not its own', async () => {
  const sealed = await openKeychain(system.open).encrypt('Grüße 🔑');
  expect(await openKeychain(system.open).decrypt(sealed)).toBe('Grüße 🔑');

  const altered = Buffer.from(sealed, 'base64');
  // Flips one bit of the encrypted content, which the authentication tag no longer matches.
  altered[altered.length - 1] ^= 1;
  const foreign = await openKeychain(new SystemKeychain().open).encrypt('x');
  for (const text of [altered.toString('base64'), foreign, 'short', '']) {
    await expect(openKeychain(system.open).decrypt(text)).rejects.toThrow();
  }
});

it.each([
  { locked: 'fails', unlocksWhenWritten: false, available: false },
  { locked: 'fails', unlocksWhenWritten: true, available: false },
  { locked: 'seems empty', unlocksWhenWritten: false, available: false },
  { locked: 'seems empty', unlocksWhenWritten: true, available: true },
] as const)('keeps its key when the keychain is locked: %o', async ({ available, ...lock }) => {
  const sealed = await openKeychain(system.open).encrypt('secret');

  // In the last row the trial entry unlocks the keychain, and the second look finds the old key.
  // In the others no key may be created, or the text sealed above would be lost.
  Object.assign(system, lock);
  const keychain = openKeychain(system.open);
  expect(await keychain.isAvailable()).toBe(available);

  system.locked = undefined;
  // A failed attempt is remembered for 10,000 ms; after that, the same keychain object asks again.
  vi.advanceTimersByTime(10_000);
  expect(await keychain.decrypt(sealed)).toBe('secret');
});

it('does not encrypt with a key that the keychain forgets', async () => {
  // Writing reports success but stores nothing, so reading the key back finds none.
  const forgetful = (name: string) => ({ ...system.open(name), setPassword: async () => {} });
  expect(await openKeychain(forgetful).isAvailable()).toBe(false);
});

it('does not ask for the keychain again at once when the user dismissed the dialog', async () => {
  system.locked = 'fails';
  const open = vi.fn(system.open);
  const keychain = openKeychain(open);
  for (let reads = 0; reads < 5; reads++) expect(await keychain.isAvailable()).toBe(false);
  // The clock stands still, so all five questions share the first failure.
  expect(open).toHaveBeenCalledOnce();
});
