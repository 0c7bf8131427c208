import { isRecord } from '@zorvanta/shared-types';

/** What is stored does not change, but is sent again in every iteration. */
const intact = new WeakSet<object>();

/** A text that was cut within a character makes the whole request unreadable. */
export function wellFormed<Value>(value: Value): Value {
  const isObject = typeof value === 'object' && value !== null;
  if (isObject && intact.has(value)) return value;
  if (!isWellFormed(value)) return repaired(value) as Value;
  if (isObject) intact.add(value);
  return value;
}

function isWellFormed(value: unknown): boolean {
  if (typeof value === 'string') return value.isWellFormed();
  if (typeof value !== 'object' || value === null) return true;
  for (const key in value) {
    if (!isWellFormed((value as Record<string, unknown>)[key])) return false;
  }
  return true;
}

function repaired(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed();
  if (Array.isArray(value)) return value.map(repaired);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, repaired(member)]));
}
