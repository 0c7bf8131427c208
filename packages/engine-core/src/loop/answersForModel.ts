// What the conversation keeps of the calls of one answer. The agent reads it all at once, so what a later call shows
// anyway would only hide the news.
import type { InlineDataPart, TracePart } from '@zorvanta/shared-types';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { ToolCall, ToolCallAnswer, ToolResponse } from '../contracts/loop.ts';
import { rememberPage } from '../trace/earlierPage.ts';
import { isInlineDataPart } from '../trace/parts.ts';

// ---- Pictures

const WRITES = actionsOf('write');
/** Each is paid for, and after so many an agent had better look before it went on. */
const MOST_PICTURES = 4;

/** The pictures stand apart from the results that they belong to. */
export function partsShown(answers: readonly ToolCallAnswer[], calls: readonly ToolCall[]): TracePart[] {
  const pictures = [...answers.keys()].filter(index => hasPicture(answers[index]!));
  // What a click opened may be gone by the end, and nowhere else to be seen. What was typed into a form is still there.
  const telling = pictures.filter((index, place) => {
    const { name, args } = calls[index] ?? {};
    return place === pictures.length - 1 || !WRITES.has(name ?? '') || args?.pressEnter === true;
  });
  const kept = new Set(telling.slice(-MOST_PICTURES));
  let shown: InlineDataPart | undefined;
  return answers.flatMap(({ parts = [], response }, index) => {
    const call = calls[index];
    return parts.flatMap((part): TracePart[] => {
      if (!isInlineDataPart(part)) return [part];
      if (!kept.has(index)) return [];
      const name = call && nameOf(call, response);
      if (shown && shown.inlineData.data === part.inlineData.data) {
        shown._caption = `${shown._caption?.slice(0, -1)}, and still after ${name}:`;
        return [];
      }
      shown = { ...part, _caption: `After ${name}:` };
      return [shown];
    });
  });
}

const hasPicture = ({ parts = [] }: ToolCallAnswer): boolean => parts.some(isInlineDataPart);

function nameOf({ name, args }: ToolCall, { clickTarget, typedIntoField }: ToolResponse): string {
  if (Array.isArray(args.keys)) return `${name} ${args.keys.join('+')}`;
  const target = args.label ?? clickTarget?.accessibleName ?? typedIntoField;
  return typeof target === 'string' && target !== '' ? `${name} "${target}"` : name;
}

// ---- Pages

/** Of several whole outlines of one address the last stays; the others only say what was different then. */
export function withoutRepeatedPages(answers: readonly ToolCallAnswer[]): ToolCallAnswer[] {
  const later = new Map<unknown, string>();
  return answers
    .toReversed()
    .map(answer => {
      const { url, pageSnapshot, snapshotKind } = answer.response;
      if (!url || typeof pageSnapshot !== 'string' || snapshotKind === 'incremental') return answer;
      const shown = later.get(url);
      const differences = shown && describeDifferences(pageSnapshot, shown);
      if (differences) return { ...answer, response: asChange(answer.response, differences) };
      later.set(url, pageSnapshot);
      return answer;
    })
    .toReversed();
}

const asChange = (response: ToolResponse, pageSnapshot: string): ToolResponse => ({
  ...response,
  pageSnapshot,
  snapshotKind: 'incremental',
});

/** Nothing when the pages have little in common, or show it in another order: a list may have been sorted in between. */
function describeDifferences(outline: string, later: string): string | undefined {
  // What came and went before a look is no part of the page.
  const [page = '', meanwhile] = outline.split(MEANWHILE);
  const [before, after] = [page.split('\n'), later.split(MEANWHILE)[0]!.split('\n')];
  const [{ own: then, common }, { own: since, common: commonNow }] = [
    compareLines(before, after),
    compareLines(after, before),
  ];
  if (then.length + since.length > before.length / 3 || common.join('\n') !== commonNow.join('\n'))
    return undefined;
  const hasChanged = then.length + since.length > 0;
  return [
    `[The page as it is shown further down${hasChanged ? ', but' : ''}]`,
    ...(then.length > 0 ? ['[with:]', ...rememberPage(then.join('\n'))] : []),
    ...(since.length > 0 ? ['[without:]', ...rememberPage(since.join('\n'))] : []),
    ...(meanwhile ? [meanwhile] : []),
  ].join('\n');
}

const MEANWHILE = /\n+(?=\[Between screenshots\])/;

/** Equal lines are counted: a cart may hold the same thing twice. */
function compareLines(lines: readonly string[], others: readonly string[]) {
  const counts = new Map<string, number>();
  for (const line of others) counts.set(plain(line), (counts.get(plain(line)) ?? 0) + 1);
  const own: string[] = [];
  const common: string[] = [];
  for (const line of lines.filter(plain)) {
    const left = counts.get(plain(line)) ?? 0;
    counts.set(plain(line), left - 1);
    if (left > 0) common.push(plain(line));
    else own.push(line);
  }
  return { own, common };
}

/** References are new whenever a page loads, and the focus says nothing of it. */
const plain = (line: string): string => line.replace(/ \[(?:ref=[^\]]*|active|cursor=pointer)\]/g, '').trim();
