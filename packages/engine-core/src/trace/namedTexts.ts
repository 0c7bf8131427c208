// What a conversation speaks of by name: what the user or a plan puts in quotation marks, and what the agent has entered.
import type { TraceEntry } from '@zorvanta/shared-types';
import { quotesIn, textOf, unifyQuotes } from '../reading/words.ts';
import type { IsNamed } from './outlineStrip.ts';
import { isFunctionCallPart, isTextPart } from './parts.ts';
import { splitPageSnapshotTextSection } from './snapshotTexts.ts';

const SHORTEST = 3;
/** Of a name that is in so many lines, nobody means a certain one. */
const MOST_LINES = 10;

/** Reads the conversation when it is first asked: few pages have lists that are long enough. */
export function namedIn(trace: readonly TraceEntry[]): IsNamed {
  let names: Map<string, number> | undefined;
  return line => {
    names ??= new Map(namesIn(trace).map(name => [name, 0]));
    const text = line.toLowerCase();
    for (const [name, lines] of names) {
      if (lines === MOST_LINES || !text.includes(name)) continue;
      names.set(name, lines + 1);
      return true;
    }
    return false;
  };
}

const namesIn = (trace: readonly TraceEntry[]): string[] =>
  trace
    .flatMap(({ role, parts }) =>
      parts.flatMap((part): string[] => {
        if (isFunctionCallPart(part)) return [textOf(part.functionCall.args?.text)];
        if (!isTextPart(part) || role === 'model') return [];
        const words = splitPageSnapshotTextSection(part.text)?.prefix ?? part.text;
        return quotesIn(unifyQuotes(words)).map(({ quote }) => quote);
      }),
    )
    .map(name => name.toLowerCase())
    .filter(name => name.length >= SHORTEST);
