// The pages of a run as a judge reads them: each record on a line, and of a page that resembles a later one only what
// differs. Small models overlook a changed word in a thousand lines that they read twice.
import { bare, linesOfPage, pickLines } from '../../../evidence/claims/evidenceLines.ts';
import { LEFT_SO } from '../../../grading/judges/passReview.ts';
import { breathe } from '../../../ground/breathe.ts';
import { foldRecords, markRows } from '../../../reading/foldedOutline.ts';
import type { Look } from '../../planRun.ts';

export type SeenPage = Partial<
  Pick<Look, 'url' | 'picture' | 'epoch' | 'isChangedByAgent' | 'outlineKind' | 'goesOn'>
> &
  Pick<Look, 'outline'> & {
    /** By the last action, before the tester loaded it anew. */
    isLeft?: boolean;
  };

/** What speaks for a check. */
export interface View {
  /** All that the check says. */
  about: string;
  /** How it was before an entry was made, or before anything was done. */
  start?: SeenPage;
  /** How the app was before the last thing that was done to it. */
  before?: SeenPage;
  /** Oldest first; the last one judges it. */
  own: readonly SeenPage[];
}

export interface NumberedView {
  start?: number;
  before?: number;
  own: number[];
  /** All pages on which one reads what its own ones show. */
  toldOn: number[];
}

interface Sheet {
  number: number;
  place: string[];
  lines: readonly string[];
  text: string;
  picture?: string;
  about: string[];
  /** Judges a check, or others are compared with it. */
  isWhole?: boolean;
  /** What it is compared with. */
  later?: Sheet;
  /** Where one reads what it has in common with that one. */
  toldOn?: Sheet;
  /** The one before the action that has led here. */
  before?: Sheet;
}

const LONGEST_PAGE = 16_000;
const LONGEST_CHANGE = 4000;
const LONGEST_GLANCE = 4000;
const LONGEST_RUN = 120_000;

/** The numbers begin with 1. Pages that say the same are one, unless something was done in between. */
export async function tellPages(
  views: readonly View[],
): Promise<{ pages: string[]; pictures: string[]; views: NumberedView[] }> {
  const sheets = new Map<string, Sheet>();
  const sheetOf = async (
    { url, outline, picture, epoch = 0, isChangedByAgent, outlineKind, goesOn, isLeft }: SeenPage,
    isLatest = false,
  ): Promise<Sheet> => {
    await breathe();
    const place = [
      ...(url ? [`Address: ${url}`] : []),
      ...(isLeft ? [LEFT_SO] : []),
      ...(isChangedByAgent
        ? [
            'A script of the tester has changed this page, so it proves nothing, and the page before it counts',
          ]
        : []),
      ...(outlineKind === 'incremental'
        ? ['Only what had just come or changed is told here. The actions tell what went']
        : []),
      ...(goesOn ? [isLatest ? 'More lay further down, where nobody had looked' : PART] : []),
    ];
    const lines = foldRecords(linesOfPage(markRows(withoutMoves(outline))));
    const text = [...place, ...lines].join('\n');
    const key = `${epoch}\n${text}`;
    const sheet = sheets.get(key) ?? { number: sheets.size + 1, place, lines, text, about: [] };
    sheet.picture = picture ?? sheet.picture;
    sheets.set(key, sheet);
    return sheet;
  };
  const numbered: (Omit<NumberedView, 'toldOn'> & { seen: readonly Sheet[] })[] = [];
  for (const { about, start, before, own } of views) {
    const first = start && (await sheetOf(start));
    const earlier = before && (await sheetOf(before));
    const seen: Sheet[] = [];
    for (const page of own) seen.push(await sheetOf(page, page === own.at(-1)));
    const latest = seen.at(-1);
    for (const sheet of [first ?? [], earlier ?? [], seen].flat()) {
      sheet.about.push(about);
      // Who looks at several pages for one check finds the same one again and again.
      sheet.later ??= seen.findLast(({ place }) => place[0] === sheet.place[0]) ?? latest;
      if (sheet.later) sheet.later.isWhole = true;
    }
    if (latest) Object.assign(latest, { isWhole: true, before: latest.before ?? earlier });
    const later = seen.map(({ number }) => number).toReversed();
    // The last one judges, also when it was seen before.
    numbered.push({
      ...{ start: first?.number, before: earlier?.number, seen },
      own: [...new Set(later)].toReversed(),
    });
  }
  const pictures = [...sheets.values()].flatMap(({ picture }) => picture ?? []);
  const pages = await writeSheets([...sheets.values()], pictures);
  return {
    pages,
    pictures,
    views: numbered.map(({ seen, ...view }) => ({
      ...view,
      toldOn: [...new Set(seen.flatMap(placesOfText))],
    })),
  };
}

const placesOfText = ({ number, toldOn }: Sheet): number[] => [
  number,
  ...(toldOn ? placesOfText(toldOn) : []),
];

/** What scrolling brings into view has not come since. */
const PART = 'This is the part of it that had been seen by then';

const MOVES =
  /^(?:\[Between screenshots\]|(?:navigated|hash changed) to .*|scrolled by .*|\s*- \[(?:\d+ unchanged|removed: .*)\])$/gm;
/** They tell how the browser came to a page, and would set it apart from the same one a moment later. */
export const withoutMoves = (outline: string): string => outline.replace(MOVES, '');

const UNREAD = 'No text of it could be read';

async function writeSheets(sheets: readonly Sheet[], pictures: readonly string[]): Promise<string[]> {
  const told: (readonly string[])[] = [];
  for (const sheet of sheets) {
    await breathe();
    const isUnread = sheet.lines.length === 0;
    told.push(isUnread ? [UNREAD] : (tellWhole(sheet, sheets) ?? tellDifferences(sheet) ?? sheet.lines));
  }
  const longest = shareOf(told.map(lines => lines.reduce((sum, line) => sum + line.trim().length, 0)));
  const written: string[] = [];
  for (const [index, sheet] of sheets.entries()) {
    await breathe();
    const about = sheet.about.join('\n');
    const head = [
      ...sheet.place,
      ...(sheet.picture ? [`Shown by picture ${pictures.indexOf(sheet.picture) + 1}`] : []),
      ...pickLines(tellChange(sheet), about, LONGEST_CHANGE),
    ];
    written.push([...head, ...pickLines(told[index]!, about, longest)].join('\n'));
  }
  return written;
}

/** How long a page may be. What short ones leave goes to the long ones. */
function shareOf(lengths: readonly number[]): number {
  let left = LONGEST_RUN;
  for (const [index, length] of [...lengths].sort((one, other) => one - other).entries()) {
    const share = left / (lengths.length - index);
    if (length > share) return Math.min(share, LONGEST_PAGE);
    left -= length;
  }
  return LONGEST_PAGE;
}

/** Nothing for a page that is only there to be compared. */
function tellWhole(sheet: Sheet, sheets: readonly Sheet[]): readonly string[] | undefined {
  if (!sheet.isWhole) return undefined;
  const twin = sheets.find(other => other.isWhole && other.text === sheet.text)!;
  if (twin.number >= sheet.number) return sheet.lines;
  sheet.toldOn = twin;
  return [`The same text as on page ${twin.number}`];
}

// ---- Differences

/** Nothing when the page is another one, or has the same lines in another order. */
function tellDifferences(sheet: Sheet): string[] | undefined {
  const { lines, later, picture } = sheet;
  const change = later && compare(lines, later.lines);
  if (!change) return undefined;
  sheet.toldOn = later;
  const { gone, come } = change;
  // Looks may differ all the same.
  const same = picture ? 'The same text as on page' : 'The same as page';
  return [
    `${same} ${later.number}${gone.length + come.length > 0 ? ', except for' : ''}`,
    ...(gone.length > 0 ? ['what stands only here:', ...gone] : []),
    ...(come.length > 0 ? [`what stands only on page ${later.number}:`, ...come] : []),
  ];
}

/** Of a long page of which all is told, nobody would find what has changed since. */
function tellChange({ lines, text, before }: Sheet): string[] {
  const change = text.length > LONGEST_GLANCE && before?.isWhole ? compare(before.lines, lines) : undefined;
  if (!change || change.gone.length + change.come.length === 0) return [];
  return [
    `All that has changed since page ${before!.number}:`,
    ...(change.gone.length > 0 ? ['what has gone:', ...change.gone] : []),
    ...(change.come.length > 0 ? ['what has come:', ...change.come] : []),
    'The page as it is:',
  ];
}

interface Change {
  /** Each with the lines that it stands in. */
  gone: string[];
  come: string[];
}

function compare(lines: readonly string[], later: readonly string[]): Change | undefined {
  const [old, now] = [placesOf(lines), placesOf(later)];
  const [gone, come] = [without(old, now), without(now, old)];
  if (gone.length + come.length > lines.length / 2 || !haveSameOrder(old, now)) return undefined;
  const [sizes, sizesNow] = [sizesOf(old, gone), sizesOf(now, come)];
  const isUneven = (box: string | undefined) => sizes.get(box) !== sizesNow.get(box);
  return { gone: withPlaces(lines, old, gone, isUneven), come: withPlaces(later, now, come, isUneven) };
}

/** A line by all that it stands in, where it is, and what comes before it in there. */
type Places = Map<string, { index: number; box?: string; previous?: string }>;

function placesOf(lines: readonly string[]): Places {
  const places: Places = new Map();
  const alike = new Map<string, number>();
  const latest = new Map<string | undefined, string>();
  const open: { depth: number; key: string }[] = [];
  for (const [index, line] of lines.entries()) {
    const depth = line.length - line.trimStart().length;
    while ((open.at(-1)?.depth ?? -1) >= depth) open.pop();
    const box = open.at(-1)?.key;
    const place = `${box ?? ''}\n${line.trim()}`;
    const count = (alike.get(place) ?? 0) + 1;
    alike.set(place, count);
    const key = `${place} ${count}`;
    places.set(key, { index, box, previous: latest.get(box) });
    latest.set(box, key);
    if (line.endsWith(':')) open.push({ depth, key });
  }
  return places;
}

const without = (places: Places, others: Places): string[] =>
  [...places.keys()].filter(key => !others.has(key));

function haveSameOrder(old: Places, now: Places): boolean {
  const stayed = [...old.keys()].filter(key => now.has(key));
  const later = [...now.keys()].filter(key => old.has(key));
  return stayed.every((key, index) => key === later[index]);
}

/** How many of the lines stand in each box. */
function sizesOf(places: Places, keys: readonly string[]): Map<string | undefined, number> {
  const sizes = new Map<string | undefined, number>();
  for (const key of keys) {
    const { box } = places.get(key)!;
    sizes.set(box, (sizes.get(box) ?? 0) + 1);
  }
  return sizes;
}

/**
 * The lines with all that they stand in. Of one that nothing has replaced, only its neighbour tells where it was: an entry
 * that is brought back may come to another place.
 */
function withPlaces(
  lines: readonly string[],
  places: Places,
  keys: readonly string[],
  isUneven: (box: string | undefined) => boolean,
): string[] {
  const wanted = new Map<number, string[]>();
  const ownKeys = new Set(keys);
  for (const start of keys) {
    for (let key: string | undefined = start; key !== undefined; key = places.get(key)!.box) {
      const { index } = places.get(key)!;
      if (!wanted.has(index)) wanted.set(index, [lines[index]!]);
    }
    const { index, box, previous } = places.get(start)!;
    if (!ENTRY.test(lines[index]!) || !isUneven(box) || (previous && ownKeys.has(previous))) continue;
    const where = previous ? `comes after ${bare(lines[places.get(previous)!.index]!)}` : 'comes first';
    wanted.set(index, [`${lines[index]!.replace(/\S.*/s, '')}[${where}]`, lines[index]!]);
  }
  return [...wanted].sort(([one], [other]) => one - other).flatMap(([, told]) => told);
}
const ENTRY = /^\s*- (?:listitem|row|group|article|option)\b/;
