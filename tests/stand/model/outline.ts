import type { Conversation } from './conversation.ts';

export interface OutlineElement {
  role: string;
  name: string;
  ref: string;
}

// A line may hold a whole record, and a cell in it has no other role than that. Names that hold a colon or a quote are
// themselves quoted, with their single quotes doubled.
const ELEMENT =
  /(?:\b([a-z]+)(?: "((?:[^"\\]|\\.)*)")?|"((?:[^"\\]|\\.)*)")(?: \[(?!ref=)[^\]]*\])* \[ref=([^\]]+)\]/g;

/** The elements of an accessibility outline that an action can target, from top to bottom. */
export function outlineElements(outline: string): OutlineElement[] {
  return outline.split('\n').flatMap(line =>
    [...line.matchAll(ELEMENT)].map(([, role = 'cell', named = '', cell = named, ref = '']) => {
      const written = /^\s*- '/.test(line) ? cell.replaceAll("''", "'") : cell;
      return { role, name: written.replace(/\\(.)/g, '$1'), ref };
    }),
  );
}

/** The newest text of the conversation that holds an outline, if any. */
export const currentOutline = (conversation: Conversation): string | undefined =>
  outlinesIn(conversation).at(-1);

/** Oldest first. Later ones may hold only what has changed. */
export function outlinesIn(conversation: Conversation): string[] {
  const texts = conversation.messages.flatMap(message =>
    message.parts.flatMap(part => {
      if (part.kind === 'text') return [part.text];
      return part.kind === 'toolResult' ? textsIn(part.result) : [];
    }),
  );
  return texts.filter(text => text.includes('[ref='));
}

/**
 * The reference of the first element with this role and name, in an outline or in the newest one of a
 * conversation. A text must be the whole name. What is not there is an error that lists what is.
 */
export function findRef(where: Conversation | string, role: string, name: string | RegExp): string {
  const outline = typeof where === 'string' ? where : currentOutline(where);
  if (outline === undefined) throw new Error('The conversation holds no outline with references yet.');
  const elements = outlineElements(outline);
  const sameRole = elements.filter(element => element.role === role);
  const found = sameRole.find(element =>
    typeof name === 'string' ? element.name === name : name.test(element.name),
  );
  if (found) return found.ref;
  const present = sameRole.map(element => `"${element.name}"`).join(', ') || 'none';
  throw new Error(`The outline has no ${role} ${name}. Elements of this role: ${present}.`);
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (typeof value !== 'object' || value === null) return [];
  return Object.values(value).flatMap(textsIn);
}
