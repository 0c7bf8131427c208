/*
 * Runs the rating row in a real browser page, with the web client and the telemetry sink replaced
 * by mocks. The first test follows one rating through a cancelled dialog, a failed request, a
 * retry and a fresh mount; the second checks that nothing is drawn without a web client. Storage
 * is emptied before each test, since a remembered rating would hide the buttons.
 */
import { NoOpSink } from '@zorvanta/engine-core';
import { setTelemetrySink, setWebClient, startPlatform } from '@zorvanta/platform';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ChatPlaceContext } from './cardChat.ts';
import { MessageFeedback } from './MessageFeedback.tsx';

const fetch = vi.fn(async (_path: string, _init?: RequestInit) => new Response());
/**
 * Stands in for the sink's `emit`, while the other methods stay those of the no-op sink.
 */
const emit = vi.fn();

beforeAll(() => startPlatform());
beforeEach(() => {
  localStorage.clear();
  setWebClient({ fetch });
  setTelemetrySink(Object.assign(new NoOpSink(), { emit }));
});
afterEach(() => setWebClient(undefined));

test('a rating is sent once and remembered, and one that does not arrive can be sent again', async () => {
  // Read at each request, so flipping it later lets the very same dialog succeed on its second
  // try.
  let isOffline = true;
  const sent: unknown[] = [];
  fetch.mockImplementation(async (path, init) => {
    if (isOffline) throw new Error('offline');
    if (path === '/api/feedback') sent.push(JSON.parse(init?.body as string));
    return new Response();
  });
  const row = (
    <ChatPlaceContext value={{ projectId: 'p1', sessionId: 's1' }}>
      <MessageFeedback messageId="m1" sessionId="s1" />
    </ChatPlaceContext>
  );
  // Escape closes the dialog without sending, and the button must no longer be pressed: choosing a
  // rating is not yet giving it.
  const first = await render(row);
  await page.getByRole('button', { name: 'Positive' }).click();
  await userEvent.keyboard('{Escape}');
  await expect
    .element(page.getByRole('button', { name: 'Positive' }))
    .toHaveAttribute('aria-pressed', 'false');

  await page.getByRole('button', { name: 'Negative' }).click();
  await page.getByRole('textbox', { name: 'Feedback details' }).fill('  too slow with password kettle ');
  await page.getByRole('button', { name: 'Submit' }).click();
  await expect.element(page.getByText('offline')).toBeVisible();
  // The text is not typed again before the retry, so the assertion below also proves that the
  // failed attempt kept it. It arrives trimmed and with the word after "password" masked.
  isOffline = false;
  await page.getByRole('button', { name: 'Submit' }).click();
  await expect.element(page.getByRole('img', { name: 'Feedback submitted' })).toBeVisible();
  expect(sent).toEqual([
    { messageId: 'm1', sessionId: 's1', rating: 'negative', freeText: 'too slow with password •••' },
  ]);
  expect(emit.mock.calls.map(([event]) => event.action)).toEqual(['feedback_shown', 'feedback_submitted']);

  // A new mount has no component state left, so the check mark can only come from what was stored.
  await first.unmount();
  const second = await render(row);
  await expect.element(page.getByRole('img', { name: 'Feedback submitted' })).toBeVisible();
  await second.rerender(<MessageFeedback messageId="m2" sessionId="s1" />);
  await expect.element(page.getByRole('button', { name: 'Positive' })).toBeVisible();
});

test('in local-only use no rating is asked for, since nobody would get it', async () => {
  setWebClient(undefined);
  const { container } = await render(<MessageFeedback messageId="m1" sessionId="s1" />);
  expect(container.textContent).toBe('');
  expect(container.childElementCount).toBe(0);
});
