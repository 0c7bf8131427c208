// Plans as models write them, where they mean the right thing in another form.
import { isRecord } from '@zorvanta/shared-types';
import { readJsonAnswer } from '../llm/jsonAnswer.ts';

const TEXTS: ReadonlySet<string> = new Set(['expectedValue', 'verbatimInput']);
const PARTS: ReadonlySet<string> = new Set(
  'draftTestCase steps criteria updates newStep newSteps files'.split(' '),
);

/**
 * Many write null for what they leave out, which would take away what a step has. Some write lists, records and numbers as text,
 * or 3 for the text "3". `name` is the field that holds it.
 */
export function asMeant<Written>(written: Written, name = ''): Written {
  const read = (): unknown => {
    if (typeof written === 'number') return TEXTS.has(name) ? String(written) : written;
    if (typeof written === 'string') return readText(written, name);
    if (Array.isArray(written)) return written.map(part => asMeant(part));
    if (!isRecord(written)) return written;
    const members = Object.entries(written).filter(([, value]) => value !== null);
    return Object.fromEntries(members.map(([key, value]) => [key, asMeant(value, key)]));
  };
  return read() as Written;
}

function readText(text: string, name: string): unknown {
  if (name === 'stepIndex') return Number(text) || text;
  const isPart = PARTS.has(name) && /^\s*[[{]/.test(text);
  return isPart ? asMeant(readJsonAnswer(text) ?? text) : text;
}
