/*
 * Pins the delivery rules of the emitter: order, one-time listeners, subscriptions that change
 * midway, and failures. Emitting is synchronous, so results are checked right after the call,
 * except for a rejected promise.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TypedEmitter } from './emitter.ts';

interface Events {
  step: { number: number };
  done: { reason: string };
}

// Gives `console.error` back even when a test fails halfway.
afterEach(() => vi.restoreAllMocks());

test('listeners hear their own event in the order they subscribed, a one-time listener only once', () => {
  const emitter = new TypedEmitter<Events>();
  const heard: string[] = [];
  emitter.on('step', ({ number }) => heard.push(`first ${number}`));
  emitter.once('step', ({ number }) => {
    heard.push(`once ${number}`);
    // The one-time listener is removed before it runs, so this nested event does not reach it
    // again. The nested delivery ends first, which puts "last 2" before "last 1".
    if (number === 1) emitter.emit('step', { number: 2 });
  });
  emitter.on('step', ({ number }) => heard.push(`last ${number}`));

  expect(emitter.emit('done', { reason: 'nobody listens' })).toBe(false);
  expect(emitter.emit('step', { number: 1 })).toBe(true);
  expect(heard).toEqual(['first 1', 'once 1', 'first 2', 'last 2', 'last 1']);
});

test('subscriptions may change while an event is delivered', () => {
  const emitter = new TypedEmitter<Events>();
  const heard: string[] = [];
  const removed = () => heard.push('removed');
  // The listener can use `leaves` because it first runs after the assignment.
  const leaves = emitter.on('step', () => {
    heard.push('leaves');
    leaves();
    emitter.off('step', removed);
    emitter.on('step', () => heard.push('joined'));
  });
  emitter.on('step', removed);
  emitter.on('step', () => heard.push('stays'));

  emitter.emit('step', { number: 1 });
  // Delivery walks a copy, so "joined" has to wait, and "removed" is skipped because each entry is
  // looked up again before its turn.
  expect(heard).toEqual(['leaves', 'stays']);
  heard.length = 0;
  emitter.emit('step', { number: 2 });
  expect(heard).toEqual(['stays', 'joined']);
});

test('a failing listener is logged and keeps nobody else from hearing', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const emitter = new TypedEmitter<Events>();
  const heard: number[] = [];
  emitter.on('step', () => {
    throw new Error('broken screen');
  });
  emitter.on('step', async () => {
    throw new Error('broken later');
  });
  emitter.on('step', ({ number }) => heard.push(number));

  expect(() => emitter.emit('step', { number: 7 })).not.toThrow();
  expect(heard).toEqual([7]);
  // The rejection is reported only after `emit` has returned, hence the polling.
  await expect.poll(() => logged).toHaveBeenCalledTimes(2);
  // The error is the second argument, behind the message that names the event.
  expect(logged.mock.calls.map(call => (call[1] as Error).message)).toEqual([
    'broken screen',
    'broken later',
  ]);
});
