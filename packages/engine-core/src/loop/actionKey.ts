// When two calls count as the same action, although a model rarely repeats itself to the letter.
import { checksum } from '../runtime/quickHash.ts';

/** Revisit views by nature, so coming back to a known view means nothing after them. */
export const SCROLL_ACTIONS: ReadonlySet<string> = new Set([
  'scroll_document',
  'scroll_to_bottom',
  'scroll_to_top',
  'scroll_at',
  'mobile_swipe',
]);

/** Clicks that miss by less aim at the same thing. In units of the 0 to 1000 scale. */
const GRID = 50;

type Args = Record<string, unknown>;

/** What of an action's arguments belongs to its key; an action that is not listed is known by its name alone. */
const KEY_PARTS: Readonly<Record<string, (args: Args) => string>> = {
  click_at: refOrPoint,
  double_click_at: refOrPoint,
  right_click_at: refOrPoint,
  hover_at: refOrPoint,
  type_text_at: refOrPoint,
  scroll_at: args => `${refOrPoint(args)},${asText(args.direction)}`,
  scroll_document: args => asText(args.direction),
  wait_for_element: args => asText(args.textContent),
  run_js: args => runJsScriptSignature(args.code),
  mobile_tap: point,
  mobile_long_press: point,
  mobile_swipe: args => asText(args.direction),
  mobile_type_text: args => asText(args.text),
  mobile_press_button: args => asText(args.button),
  mobile_launch_app: args => asText(args.packageName),
  mobile_open_url: args => asText(args.url),
};

export function buildKey(name: string, args: Args): string {
  const keyPart = Object.hasOwn(KEY_PARTS, name) ? KEY_PARTS[name] : undefined;
  return keyPart ? `${name}:${keyPart(args)}` : name;
}

function refOrPoint(args: Args): string {
  const ref = asText(args.ref);
  return ref ? `ref=${ref}` : point(args);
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
