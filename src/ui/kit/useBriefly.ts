import { useEffect, useState } from 'react';

/** A value that goes away by itself, like the "Copied" on a button. */
export function useBriefly<Value>(durationMs = 2000): [Value | undefined, (value: Value) => void] {
  const [value, setValue] = useState<Value>();
  useEffect(() => {
    if (value === undefined) return;
    const timer = setTimeout(() => setValue(undefined), durationMs);
    return () => clearTimeout(timer);
  }, [value, durationMs]);
  return [value, setValue];
}
