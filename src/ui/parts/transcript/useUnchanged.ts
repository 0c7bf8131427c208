import { useCallback, useRef } from 'react';

/** Gives the same object for as long as nothing in it has changed. */
export function useUnchanged<Value>(value: Value, isEqual: (a: Value, b: Value) => boolean): Value {
  const kept = useRef(value);
  if (!isEqual(kept.current, value)) kept.current = value;
  return kept.current;
}

/** One function for the life of the component that calls the newest one given; nothing where none is given. */
export function useStableCallback<Args extends unknown[]>(
  callback: (...args: Args) => void,
): (...args: Args) => void;
export function useStableCallback<Args extends unknown[]>(
  callback: ((...args: Args) => void) | undefined,
): ((...args: Args) => void) | undefined;
export function useStableCallback<Args extends unknown[]>(callback: ((...args: Args) => void) | undefined) {
  const latest = useRef(callback);
  latest.current = callback;
  const stable = useCallback((...args: Args) => latest.current?.(...args), []);
  return callback && stable;
}
