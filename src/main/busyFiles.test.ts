import { expect, it, onTestFinished, vi } from 'vitest';
import { whenFree } from './busyFiles.ts';

/** Fails like the system as long as somebody has the file open. */
const openFor = (ms: number, code = 'EBUSY') => {
  const closed = Date.now() + ms;
  return async () => {
    if (Date.now() < closed) throw Object.assign(new Error(code), { code });
    return 'replaced';
  };
};

it.each([
  { platform: 'win32', ms: 1500, outcome: 'replaced', waited: 1500 },
  { platform: 'win32', ms: 60_000, outcome: 'EBUSY', waited: 2000 },
  { platform: 'win32', ms: 1500, code: 'ENOSPC', outcome: 'ENOSPC', waited: 0 },
  { platform: 'darwin', ms: 1500, code: 'EACCES', outcome: 'EACCES', waited: 0 },
  { platform: 'linux', ms: 1500, code: 'EACCES', outcome: 'EACCES', waited: 0 },
])(
  'on $platform, what a file in use for $ms ms refuses ends with $outcome after $waited ms',
  async ({ platform, ms, code, ...expected }) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const start = Date.now();
    const outcome = whenFree(openFor(ms, code), platform).catch((error: Error) => error.message);
    await vi.runAllTimersAsync();
    expect({ outcome: await outcome, waited: Date.now() - start }).toEqual(expected);
  },
);
