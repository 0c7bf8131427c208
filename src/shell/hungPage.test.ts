import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CdpSession } from './cdp.ts';
import { endHangs } from './hungPage.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

function newPage() {
  const sent: string[] = [];
  const listeners = new Map<string, () => void>();
  let isHung = false;
  let wake = () => {};
  const page = {
    on: (event: string, listener: () => void) => void listeners.set(event, listener),
    async send(method: string) {
      // The watch's own question is left out of the list, so an empty list means that the page was
      // left alone.
      if (method !== 'Runtime.evaluate') sent.push(method);
      else if (isHung) await new Promise<void>(resolve => (wake = resolve));
    },
  } as unknown as CdpSession;
  const hang = (hung: boolean) => {
    isHung = hung;
    wake();
  };
  return { page, sent, hang, tell: (event: string) => listeners.get(event)?.() };
}

test('a page that hangs is ended after a minute; one that is slow or asks loses nothing', async () => {
  const { page, sent, hang, tell } = newPage();
  endHangs(page);
  // The first look asks at 5 s and those from 10 to 55 s miss: 10 misses, below the limit of 12.
  // Without the reset after an answer, the second round would pass it.
  for (let slow = 0; slow < 3; slow++) {
    hang(true);
    await vi.advanceTimersByTimeAsync(55_000);
    hang(false);
    await vi.advanceTimersByTimeAsync(10_000);
  }
  tell('Page.javascriptDialogOpening');
  hang(true);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(sent).toEqual([]);
  tell('Page.javascriptDialogClosed');
  // The question from before is still open, so all 12 looks in this minute miss, and the twelfth
  // ends the page.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sent).toEqual(['Page.crash']);
});
