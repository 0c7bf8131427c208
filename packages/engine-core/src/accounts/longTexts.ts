// A file may hold thousands of words that might be secrets. A model reads of it what stands around accounts, and of a list
// only the first entries: the others are built alike, and hold the same in the same places.
import { breathe } from '../ground/breathe.ts';
import { ACCOUNT_WORDS, SECRET_NAME, speaksOfAccount } from './accountWords.ts';
import { overlap, type TypedSecret } from './obviousSecrets.ts';
import type { JudgedAccount } from './typedAccounts.ts';

interface Cell extends TypedSecret {
  /** Its place in all entries that are built like its own. */
  place: string;
  /** As rules see it. The values before `{"name": "Authorization", "value": "Bearer …"}` tell nothing of this one. */
  isSecret?: boolean;
}

const kindOf = ({ place, isSecret }: Cell): string => `${place}${isSecret ? ' secret' : ''}`;

interface Entry {
  start: number;
  text: string;
  cells: Cell[];
}

/** Some of a text, in one piece. */
interface Excerpt {
  text: string;
  /** Where its word at this place stands in the whole text. */
  startOf(start: number): number;
}

export interface LongText {
  excerpts: readonly Excerpt[];
  /** All of the accounts, once those in the excerpts are known, with their places in the whole text. */
  withOthers(told: readonly JudgedAccount[]): JudgedAccount[];
}

export async function readLongText(text: string): Promise<LongText> {
  const entries = await entriesOf(text);
  const others = await repetitionsIn(entries);
  const first = entries.filter(entry => !others.has(entry));
  const whole = excerptsOf(first);
  return {
    excerpts: whole.length > 1 ? excerptsOf(aroundAccounts(first)) : whole,
    withOthers: told => [...told, ...sameIn(entries, others, told)].sort((one, two) => one.start - two.start),
  };
}

// ---- Entries

/** Before each line, and what else may stand on one: members of an object, rows of a table and tags */
const ENTRY =
  /(?<=\n)|(?<=[{,][^\S\n]{0,9})(?="[^"\n]{1,60}"\s{0,3}:)|(?<=\),[^\S\n]{0,9})(?=\()|(?<=>)(?=<)/;
const LONGEST_ENTRY = 2000;
const SHORT_PARTS = /[\s\S]{1,1900}(?:[\s,;]|[\s\S]{100}|$)/g;
/** "  password: ", "TEST_PASSWORD=", "<password>" */
const NAME = /^\W{0,20}\p{L}[\p{L}\d_ .-]{0,40}["'`*]{0,3}\s{0,3}[:=>]\s{0,3}(?=\S)/u;
/** '"dana": {' */
const OPENS = /^(\W{0,20})(\p{L}[^\s"':]{0,60})["']?\s{0,3}:\s{0,3}[{[]?\s*$/u;
const MOST_WORDS = 4;

async function entriesOf(text: string): Promise<Entry[]> {
  const entries: Entry[] = [];
  const before = { list: 0, signs: '' };
  let start = 0;
  for (const line of text.split(ENTRY))
    for (const part of line.length > LONGEST_ENTRY ? line.match(SHORT_PARTS)! : [line]) {
      await breathe();
      entries.push({ start, text: part, cells: placedCells(part, start, before) });
      start += part.length;
    }
  return entries;
}

/** `before` tells of the entry before this one whether both are of one list. */
function placedCells(part: string, start: number, before: { list: number; signs: string }): Cell[] {
  if (part.length > LONGEST_ENTRY / 2 || part.trim() === '') return [];
  const [, lead, opened] = OPENS.exec(part) ?? [];
  if (opened) return [{ place: `${lead}…`, start: start + lead!.length, secret: opened }];
  const [name = ''] = NAME.exec(part) ?? [];
  const { signs, cells } = cellsOf(part.slice(name.length), start + name.length);
  if (name === '' && signs !== before.signs) before.list++;
  before.signs = name === '' ? signs : '';
  const sentences = cells.filter(({ secret }) => secret.split(/\s+/).length > MOST_WORDS);
  // Some tables have notes.
  const isTable = name === '' && cells.length > 2;
  const isSentence =
    (signs === '' && name === '') ||
    !/[\p{L}\d]/u.test(part) ||
    sentences.some(({ secret }) => !isTable || speaksOfAccount(secret));
  const build = isSentence ? part.replace(/\S*\d\S*/g, '0') : `${name || before.list} ${signs}`;
  const words = isSentence ? wordsOf(part, start) : cells;
  return words.map((cell, index) => ({ ...cell, place: `${build} ${index}` }));
}

/** But none within quotation marks. */
const BETWEEN = /("(?:[^"\n]|"")*"(?=\s*(?:[,;|\t}\]]|$)))|[,;|\t]|(?<=\S):(?=\S)|\s[/–-]\s/g;
function cellsOf(text: string, start: number): { signs: string; cells: TypedSecret[] } {
  const between = [...text.matchAll(BETWEEN)].filter(([, quoted]) => quoted === undefined);
  const ends = [...between.map(({ index }) => index), text.length];
  const cells = ends.map((end, index) => {
    const begin = index === 0 ? 0 : between[index - 1]!.index + between[index - 1]![0].length;
    const cell = text.slice(begin, end);
    return { start: start + begin + cell.search(/\S|$/), secret: cell.trim() };
  });
  return { signs: between.map(([sign]) => sign).join(''), cells };
}

/** The lines of a log may differ in some of their words alone. */
const wordsOf = (text: string, start: number): TypedSecret[] =>
  Array.from(text.matchAll(/\S+/g), ({ 0: secret, index }) => ({ start: start + index, secret }));

/** So many tell what stands in a place. */
const ENOUGH = 3;

async function repetitionsIn(entries: readonly Entry[]): Promise<Set<Entry>> {
  const seen = new Map<string, number>();
  const others = new Set<Entry>();
  for (const record of recordsOf(entries)) {
    await breathe();
    noteSecrets(record);
    const places = kindsIn(record);
    const isKnown = places.length > 0 && places.every(place => (seen.get(place) ?? 0) >= ENOUGH);
    for (const place of places) seen.set(place, (seen.get(place) ?? 0) + 1);
    for (const entry of isKnown ? record : []) others.add(entry);
  }
  return others;
}

function noteSecrets(record: readonly Entry[]): void {
  const cells = record.flatMap(each => each.cells);
  if (cells.some(({ secret }) => NAMES_ACCOUNT.test(secret))) for (const cell of cells) cell.isSecret = true;
}

/** What belongs together, such as the members of an object: the next one begins where a place comes back. */
function recordsOf(entries: readonly Entry[]): Entry[][] {
  const records: Entry[][] = [];
  let known: Set<string> | undefined;
  for (const entry of entries) {
    const places = kindsIn([entry]);
    if (!known || places.length === 0 || places.some(place => known!.has(place))) {
      records.push([]);
      known = new Set();
    }
    records.at(-1)!.push(entry);
    known = places.length > 0 ? new Set([...known, ...places]) : undefined;
  }
  return records;
}

const kindsIn = (entries: readonly Entry[]): string[] =>
  entries.flatMap(({ cells }) => cells.flatMap(cell => (cell.secret === '' ? [] : kindOf(cell))));

// ---- What a model reads

/**
 * Documents name accounts in some places, mostly below a heading. Who pastes one into a message writes in front of it or
 * behind it.
 */
function aroundAccounts(entries: readonly Entry[]): Entry[] {
  const paragraphs: Entry[][] = [[]];
  for (const entry of entries)
    if (entry.text.trim() !== '') paragraphs.at(-1)!.push(entry);
    else if (paragraphs.at(-1)!.length > 0) paragraphs.push([]);
  const isAboutAccount = paragraphs.map(paragraph => paragraph.some(({ text }) => NAMES_ACCOUNT.test(text)));
  const isOwn = (index: number) => index === 0 || index === paragraphs.length - 1;
  return paragraphs
    .filter((_, index) => isOwn(index) || isAboutAccount[index] || isAboutAccount[index - 1])
    .flat();
}
const NAMES_ACCOUNT = new RegExp(
  ['[^\\s@]@[^\\s@]', SECRET_NAME.source, ACCOUNT_WORDS.account, ACCOUNT_WORDS.signIn].join('|'),
  'iu',
);

const LONGEST_EXCERPT = 20_000;

function excerptsOf(entries: readonly Entry[]): Excerpt[] {
  const excerpts: Entry[][] = [];
  let length = Number.POSITIVE_INFINITY;
  for (const entry of entries) {
    if (length + entry.text.length > LONGEST_EXCERPT) {
      excerpts.push([]);
      length = 0;
    }
    excerpts.at(-1)!.push(entry);
    length += entry.text.length;
  }
  return excerpts.map(parts => ({
    text: parts.map(({ text }) => text).join(''),
    startOf(start) {
      let before = 0;
      const part = parts.find(({ text }) => {
        before += text.length;
        return start < before;
      })!;
      return part.start + part.text.length - (before - start);
    },
  }));
}

// ---- What the others hold

/** Where the login of a password stands in a list. */
interface Neighbour {
  place: string;
  step: 1 | -1;
  distance: number;
  around: Around;
}

/** What stands in a cell beside the word itself, such as quotation marks. */
type Around = [before: string, after: string];

interface Sample {
  account: JudgedAccount;
  around: Around;
  login: Neighbour | undefined;
}

function sameIn(
  entries: readonly Entry[],
  others: ReadonlySet<Entry>,
  told: readonly JudgedAccount[],
): JudgedAccount[] {
  const cells = entries.flatMap(entry => entry.cells);
  const found = told.flatMap(account => {
    const index = cells.findIndex(cell => overlap(cell, account));
    return cells[index]?.secret.includes(account.secret) ? { account, index } : [];
  });
  const samples = new Map<string, Sample>();
  const read = kindsIn(entries.filter(entry => !others.has(entry)));
  for (const [kind, alike] of Map.groupBy(found, ({ index }) => kindOf(cells[index]!))) {
    // Somebody may have noted one among other things.
    if (alike.length * 2 < read.filter(each => each === kind).length) continue;
    const { account, index } = alike.find(each => each.account.login) ?? alike[0]!;
    samples.set(kind, {
      account: { ...account, ...(!isOneKind(alike.map(each => each.account)) && OF_NOBODY) },
      around: aroundIn(cells[index]!.secret, account.secret),
      login: account.login ? neighbourOf(cells, index, account.login) : undefined,
    });
  }
  const unread = new Set([...others].flatMap(entry => entry.cells));
  return cells.flatMap((cell, index) => {
    const sample = unread.has(cell) ? samples.get(kindOf(cell)) : undefined;
    return sample && /[\p{L}\d]/u.test(cell.secret) ? accountIn(cells, index, sample) : [];
  });
}

/** In a list of tests some passwords are wrong. Each is typed where it stands, and nobody signs in with it elsewhere. */
const OF_NOBODY = { isValid: false, isWrong: false, isToSet: false };
const isOneKind = (accounts: readonly JudgedAccount[]): boolean =>
  new Set(accounts.map(({ isValid, isWrong, isToSet }) => [isValid, isWrong, isToSet].join())).size === 1;

function accountIn(cells: readonly Cell[], index: number, { account, around, login }: Sample): JudgedAccount {
  const { start, secret: text } = cells[index]!;
  const secret = within(text, around);
  const owner = login && findNeighbour(cells, index, login);
  // Whose it is cannot be told, so nobody could sign in with it.
  if (secret === undefined || (account.login && !owner)) return { start, secret: text, account: '' };
  return { ...account, start: start + around[0].length, secret, ...(owner && { login: owner }) };
}

function neighbourOf(cells: readonly Cell[], index: number, login: string): Neighbour | undefined {
  for (let distance = 0; distance <= FARTHEST; distance++)
    for (const step of [-1, 1] as const) {
      const cell = cells[index + step * distance];
      if (cell?.secret.includes(login))
        return { place: cell.place, step, distance, around: aroundIn(cell.secret, login) };
    }
  return undefined;
}
const FARTHEST = 30;

function findNeighbour(cells: readonly Cell[], index: number, login: Neighbour): string | undefined {
  const { place, step, distance, around } = login;
  // Some entries lack a member, and the next one's belongs to somebody else.
  for (let steps = 0; steps <= distance + 2; steps++) {
    const cell = cells[index + step * steps];
    if (cell?.place === place) return within(cell.secret, around);
  }
  return undefined;
}

function aroundIn(cell: string, word: string): Around {
  const start = Math.max(0, cell.indexOf(word));
  return [cell.slice(0, start), cell.slice(start + word.length)];
}

const within = (cell: string, [before, after]: Around): string | undefined =>
  cell.startsWith(before) && cell.endsWith(after) && cell.length > before.length + after.length
    ? cell.slice(before.length, cell.length - after.length)
    : undefined;
