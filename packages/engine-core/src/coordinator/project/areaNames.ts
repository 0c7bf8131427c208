// One area goes by several names: plans, child agents, the model and the user each write their own, in any language.
import type { PlanItem, ScopeArea, ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { remembering } from '../../reading/remembering.ts';

/** Before the name of an area whose draft a discovery wrote. */
export const SMOKE_PREFIX = 'Smoke: ';

const MAX_CHARS = 10_000;
/** Also finds the words of scripts that leave no blanks between them. */
const SEGMENTS = new Intl.Segmenter('en', { granularity: 'word' });
/** In lower case, without marks. */
export const wordsOfName = remembering(200_000, text => {
  const plain = text.slice(0, MAX_CHARS).normalize('NFKC').toLowerCase().replaceAll('_', ' ');
  return [...SEGMENTS.segment(plain)].flatMap(({ segment, isWordLike }) => (isWordLike ? [segment] : []));
});

/** "Checkout page" and "Login page" have nothing in common. */
const NAMELESS = new Set(
  [
    'the an and of for to with page pages screen flow form area section view tab test tests',
    'der die das und für mit seite bereich formular la le les et de du des pour el los las página pantalla',
    'и для страница экран раздел форма ページ 画面 フォーム 页面 頁面 页 頁',
  ]
    .join(' ')
    .split(' '),
);

const withoutSmoke = (label: string): string => label.replace(/^\s*smoke:\s*/i, '');

/** Equal for names that differ in nothing but case, marks and blanks: "Log-in" is "Login". */
export function areaLabelKey(label = ''): string {
  const name = withoutSmoke(label);
  return wordsOfName(name).join('') || name.trim();
}

/** 3: the same name; 2: one within the other; 1: most words in common; 0: different areas. */
function closeness(one = '', other = ''): 0 | 1 | 2 | 3 {
  const [key, otherKey] = [areaLabelKey(one), areaLabelKey(other)];
  if (!key || !otherKey) return 0;
  if (key === otherKey) return 3;
  const [words, otherWords] = [one, other].map(name => wordsOfName(withoutSmoke(name)));
  if (isWithin(words!, otherWords!) || isWithin(otherWords!, words!)) return 2;
  const [naming, otherNaming] = [namingWords(words!), namingWords(otherWords!)];
  const shared = naming.filter(word => otherNaming.some(each => areFormsOfOneWord(word, each))).length;
  return shared >= Math.min(2, naming.length, otherNaming.length) ? 1 : 0;
}

const isWithin = (words: readonly string[], others: readonly string[]): boolean =>
  words.length > 0 && ` ${others.join(' ')} `.includes(` ${words.join(' ')} `);

function namingWords(words: readonly string[]): string[] {
  const naming = words.filter(word => !NAMELESS.has(word));
  return [...new Set(naming.length > 0 ? naming : words)];
}

/** "order" and "orders", "корзина" and "корзине", "Warenkorb" and "Warenkorbseite" */
function areFormsOfOneWord(one: string, other: string): boolean {
  if (one === other) return true;
  if (/\d/.test(one + other)) return false;
  let stem = 0;
  while (one[stem] && one[stem] === other[stem]) stem++;
  const [short, long] = [one.slice(stem), other.slice(stem)].toSorted((a, b) => a.length - b.length);
  if (stem >= 3 && !short && (long === 's' || NAMELESS.has(long!))) return true;
  return stem >= 4 && long!.length <= 2;
}

/** Equal for "Cart", "The cart" and "Cart area". */
export const namingWordsKey = (name: string): string =>
  namingWords(wordsOfName(withoutSmoke(name))).join(' ');

/** Whoever has the name of another one counts as one more try at the same. */
export function distinctName(name: string, others: readonly { label: string }[]): string {
  const taken = new Set(others.map(({ label }) => areaLabelKey(label)));
  let distinct = name;
  for (let number = 2; taken.has(areaLabelKey(distinct)); number += 1) distinct = `${name} (${number})`;
  return distinct;
}

export const areaNamesMatch = (one: string | undefined, other: string | undefined): boolean =>
  closeness(one, other) > 0;

/**
 * What goes by the name of an area, and only what fits it best: next to "Settings", "User settings" is another area,
 * without it the same.
 */
export function matchesOfArea<Item>(
  items: Iterable<Item>,
  areaName: string | undefined,
  nameOf: (item: Item) => string | undefined,
): Item[] {
  const byCloseness = Map.groupBy(items, item => closeness(nameOf(item), areaName));
  return byCloseness.get(3) ?? byCloseness.get(2) ?? byCloseness.get(1) ?? [];
}

/** The plans of the areas that the user named, in their own order. */
export function plansOfAreas(plans: readonly PlanItem[], areaNames: Iterable<string>): PlanItem[] {
  const wanted = new Set([...areaNames].flatMap(name => matchesOfArea(plans, name, ({ area }) => area)));
  return plans.filter(plan => wanted.has(plan));
}

export const findAreaExactFirst = (
  areas: readonly ScopeArea[],
  planArea: string | undefined,
): ScopeArea | undefined => matchesOfArea(areas, planArea, ({ name }) => name)[0];

/** Unless the area is known to have been found beyond the request. */
export const planIsUserNamed = (
  { areas }: Pick<ScopeCheckpointData, 'areas'>,
  plan: Pick<PlanItem, 'area'>,
): boolean => findAreaExactFirst(areas, plan.area)?.origin !== 'discovered';

/** Whether a text, such as an issue's, may concern one of the areas. In doubt it does, so that no known defect is forgotten. */
export function hasAnyTokenMatch(text: string, areaNames: readonly string[]): boolean {
  const words = wordsOfName(text);
  const telling = [...new Set(words)].filter(isTelling);
  return areaNames.some(name => {
    const nameWords = wordsOfName(withoutSmoke(name));
    const naming = namingWords(nameWords).filter(isTelling);
    return (
      isWithin(nameWords, words) || telling.some(word => naming.some(each => areFormsOfOneWord(word, each)))
    );
  });
}

/** Short words stand in every text; those of Chinese and Japanese are short. */
const isTelling = (word: string): boolean =>
  /\p{L}/u.test(word) && word.length >= (/[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}]/u.test(word) ? 2 : 3);
