/*
 * Checks with a faked clock that a change of the list restarts the timers of the toasts in it, and
 * that a duration of 0 never runs out. Each rerender lets React apply the pending state before the
 * list is read.
 */
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { ToastList, type ToastView } from './ToastList.tsx';

beforeEach(() => {
  // Only the timeouts are faked; other timing functions stay real for React and the browser.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

const toast = (id: string, durationMs: number): ToastView => ({ id, message: id, kind: 'info', durationMs });
/**
 * Set anew on each render of the example, so it can be called only after the first one.
 */
let add: (toast: ToastView) => void;

function Example() {
  const [toasts, setToasts] = useState([toast('first', 8000), toast('stays', 0)]);
  add = added => setToasts(all => [...all, added]);
  return <ToastList toasts={toasts} onRemove={id => setToasts(all => all.filter(one => one.id !== id))} />;
}

const shown = () => [...document.querySelectorAll('[role=status]')].map(element => element.textContent);

test('a toast that comes gives the others their whole time again', async () => {
  const screen = await render(<Example />);
  vi.advanceTimersByTime(5000);
  add(toast('second', 8000));
  await screen.rerender(<Example />);

  // The first toast is now 12,900 ms old, past its 8,000, but only 7,900 have gone by since the
  // second one came.
  vi.advanceTimersByTime(7900);
  await screen.rerender(<Example />);
  expect(shown()).toEqual(['first', 'stays', 'second']);

  // At 8,100 ms after the restart, both timed toasts are over.
  vi.advanceTimersByTime(200);
  await screen.rerender(<Example />);
  expect(shown()).toEqual(['stays']);

  vi.advanceTimersByTime(100_000);
  await screen.rerender(<Example />);
  expect(shown()).toEqual(['stays']);
});
