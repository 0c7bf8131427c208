// When two calls count as the same action, although a model rarely repeats itself to the letter.
import { actionsOf, browserActionsOf } from '../contracts/actionKinds.ts';
import type { ToolCall } from '../contracts/loop.ts';
import { checksum } from '../reading/quickHash.ts';
import { actionFingerprint } from './actionFingerprint.ts';

/** Give time to the app. */
export const WAITS: ReadonlySet<string> = new Set([
  ...actionsOf('wait'),
  ...['wait_5_seconds', 'signal_step'],
]);

/** Look at the app, and are no attempts at anything. */
export const LOOKS = actionsOf('look', 'open');

export const SCROLL_ACTIONS: ReadonlySet<string> = new Set([
  ...actionsOf('scroll', 'swipe'),
  'scroll_to_top',
]);

/** They may lead on, through a text or from field to field, although a page's outline stays the same. */
export const LEAVES_NO_TRACE: ReadonlySet<string> = new Set([
  ...WAITS,
  ...LOOKS,
  ...SCROLL_ACTIONS,
  // The buttons of a phone lead to another screen.
  ...browserActionsOf('key'),
]);

/** Clicks that miss by less aim at the same thing. In units of the 0 to 1000 scale. */
const GRID = 50;

type Args = Record<string, unknown>;

/** What of an action's arguments tells it from others of its kind, where that is not all of them. */
const KEY_PARTS: Readonly<Record<string, (args: Args) => string>> = {
  click_at: aim,
  double_click_at: aim,
  right_click_at: aim,
  hover_at: aim,
  type_text_at: aim,
  scroll_at: args => `${aim(args)},${asText(args.direction)}`,
  wait_for_element: args => asText(args.textContent),
  run_js: args => runJsScriptSignature(args.code),
  mobile_tap: point,
  mobile_long_press: point,
  mobile_swipe: args => asText(args.direction),
};

export function buildKey({ name, args }: ToolCall): string {
  const keyPart = Object.hasOwn(KEY_PARTS, name) ? KEY_PARTS[name] : undefined;
  return keyPart ? `${name}:${keyPart(args ?? {})}` : actionFingerprint(name, args);
}

function aim(args: Args): string {
  const { label, ref } = args;
  // Every row of a list may have its own "Delete".
  if (ref) return `ref=${asText(ref)}`;
  return label ? `label=${asText(label).trim().toLowerCase()}` : point(args);
}

function point({ x, y }: Args): string {
  return `${toGrid(x)},${toGrid(y)}`;
}

function toGrid(coordinate: unknown): number {
  return Math.round((Number(coordinate) || 0) / GRID) * GRID;
}

function asText(value: unknown): string {
  return String(value ?? '');
}

// ---- Scripts

const READS_LINKS = /\bdocument\.links\b|getelementsbytagname\( ?(["'`])a\1 ?\)/;
const READS_BUTTONS = /\bdocument\.buttons\b|getelementsbytagname\( ?(["'`])button\1 ?\)/;
/** The limit keeps a long script with many open quotes from taking seconds. */
const SELECTOR_QUERY = /queryselectorall\( ?(["'`])(.{0,1000}?)\1 ?\)/g;
const PAGE_FACTS: readonly [fact: string, reads: RegExp][] = [
  ['document.title', /\bdocument\.title\b/],
  ['location.pathname', /\blocation\.pathname\b/],
  ['location.href', /\blocation\.href\b/],
];

/** Scripts that look through the same kind of elements are one action, however their code differs. */
export function runJsScriptSignature(code: unknown): string {
  const script = toJsonText(code)
    .toLowerCase()
    .replace(/\\(["'])/g, '$1')
    .replace(/\s+/g, ' ')
    .trim();

  const targets = new Set<string>();
  if (READS_LINKS.test(script)) targets.add('links');
  if (READS_BUTTONS.test(script)) targets.add('buttons');
  for (const [, , selector = ''] of script.matchAll(SELECTOR_QUERY)) {
    for (const target of selectorTargets(selector)) targets.add(target);
  }
  if (targets.size > 0) return `dom:${[...targets].sort().join('+')}`;

  const pageFact = PAGE_FACTS.find(([, reads]) => reads.test(script));
  return pageFact ? `dom:${pageFact[0]}` : `code=${scriptSignature(code)}`;
}

const SELECTOR_TARGETS: readonly [target: string, named: RegExp][] = [
  ['buttons', /(?:^|[,\s>+~])button(?=$|[,\s.#:[>+~])|\[role="button"\]/],
  ['click-handlers', /\[onclick\]/],
  ['links', /(?:^|[,\s>+~])a(?=$|[,\s.#:[>+~])|\[role="link"\]|\[href\]/],
];

/** The kinds of elements that a selector finds, sorted. */
export function selectorTargets(selector: string): string[] {
  const lowerCase = selector.toLowerCase();
  return SELECTOR_TARGETS.filter(([, named]) => named.test(lowerCase)).map(([target]) => target);
}

/** Length and checksum. */
export function scriptSignature(code: unknown): string {
  const text = toJsonText(code);
  return `${text.length}:${checksum(text)}`;
}

function toJsonText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value ?? '');
}
