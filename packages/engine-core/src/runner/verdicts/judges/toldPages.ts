// The pages of a run as a judge reads them: each record on a line, and of a page that resembles a later one only what
// differs. Small models overlook a changed word in a thousand lines that they read twice.
import { linesOfPage, pickLines } from '../../../evidence/claims/evidenceLines.ts';
import { foldRecords, markRows } from '../../../reading/foldedOutline.ts';
import { breathe } from '../breathe.ts';

export interface SeenPage {
  url?: string;
  outline: string;
  /** Only of a page whose text does not tell what it shows. */
  picture?: string;
  isChangedByAgent?: true;
}

/** What speaks for a check. */
export interface View {
  /** All that the check says. */
  about: string;
  /** How the app was before the last thing that was done to it. */
  before?: SeenPage;
  /** Oldest first; the last one judges it. */
  own: readonly SeenPage[];
}

export interface NumberedView {
  before?: number;
  own: number[];
}

interface Sheet {
  number: number;
  place: string[];
  lines: readonly string[];
  about: string[];
  /** Judges a check, or others are compared with it. */
  isWhole?: boolean;
  /** What it is compared with. */
  later?: Sheet;
}

const LONGEST_PAGE = 16_000;
const LONGEST_RUN = 120_000;

/** The numbers begin with 1. Pages that say the same are one. */
export async function tellPages(
  views: readonly View[],
  pictures: readonly string[],
): Promise<{ pages: string[]; views: NumberedView[] }> {
  const sheets = new Map<string, Sheet>();
  const sheetOf = async ({ url, outline, picture, isChangedByAgent }: SeenPage): Promise<Sheet> => {
    await breathe();
    const place = [
      ...(url ? [`Address: ${url}`] : []),
      ...(picture ? [`Shown by picture ${pictures.indexOf(picture) + 1}`] : []),
      ...(isChangedByAgent
        ? [
            'A script of the tester has changed this page, so it proves nothing, and the page before it counts',
          ]
        : []),
    ];
    const lines = foldRecords(linesOfPage(markRows(withoutMoves(outline))));
    const text = [...place, ...lines].join('\n');
    const sheet = sheets.get(text) ?? { number: sheets.size + 1, place, lines, about: [] };
    sheets.set(text, sheet);
    return sheet;
  };
  const numbered: NumberedView[] = [];
  for (const { about, before, own } of views) {
    const earlier = before && (await sheetOf(before));
    const seen: Sheet[] = [];
    for (const page of own) seen.push(await sheetOf(page));
    const latest = seen.at(-1)!;
    latest.isWhole = true;
    for (const sheet of earlier ? [earlier, ...seen] : seen) {
      sheet.about.push(about);
      // Who looks at several pages for one check finds the same one again and again.
      sheet.later ??= seen.findLast(({ place }) => place[0] === sheet.place[0]) ?? latest;
      sheet.later.isWhole = true;
    }
    const later = seen.map(({ number }) => number).toReversed();
    // The last one judges, also when it was seen before.
    numbered.push({ before: earlier?.number, own: [...new Set(later)].toReversed() });
  }
  return { pages: await writeSheets([...sheets.values()]), views: numbered };
}

const MOVES = /^(?:\[Between screenshots\]|(?:navigated|hash changed) to .*|scrolled by .*)$/gm;
/** They tell how the browser came to a page, and would set it apart from the same one a moment later. */
export const withoutMoves = (outline: string): string => outline.replace(MOVES, '');

async function writeSheets(sheets: readonly Sheet[]): Promise<string[]> {
  const told: (readonly string[])[] = [];
  for (const sheet of sheets) {
    await breathe();
    told.push((sheet.isWhole ? undefined : tellDifferences(sheet)) ?? sheet.lines);
  }
  const longest = shareOf(told.map(lines => lines.reduce((sum, line) => sum + line.trim().length, 0)));
  const written: string[] = [];
  for (const [index, { place, about }] of sheets.entries()) {
    await breathe();
    written.push([...place, ...pickLines(told[index]!, about.join('\n'), longest)].join('\n'));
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

// ---- Differences

/** Nothing when the page is another one, or has the same lines in another order. */
function tellDifferences({ lines, later }: Sheet): string[] | undefined {
  if (!later) return undefined;
  const [old, now] = [placesOf(lines), placesOf(later.lines)];
  const [gone, come] = [without(old, now), without(now, old)];
  if (gone.length + come.length > lines.length / 2 || !haveSameOrder(old, now)) return undefined;
  return [
    `The same as page ${later.number}${gone.length + come.length > 0 ? ', except for' : ''}`,
    ...(gone.length > 0 ? ['what stands only here:', ...withBoxes(lines, old, gone)] : []),
    ...(come.length > 0
      ? [`what stands only on page ${later.number}:`, ...withBoxes(later.lines, now, come)]
      : []),
  ];
}

/** A line by all that it stands in, and where that line is. */
type Places = Map<string, { index: number; box?: string }>;

function placesOf(lines: readonly string[]): Places {
  const places: Places = new Map();
  const alike = new Map<string, number>();
  const open: { depth: number; key: string }[] = [];
  for (const [index, line] of lines.entries()) {
    const depth = line.length - line.trimStart().length;
    while ((open.at(-1)?.depth ?? -1) >= depth) open.pop();
    const box = open.at(-1)?.key;
    const place = `${box ?? ''}\n${line.trim()}`;
    const count = (alike.get(place) ?? 0) + 1;
    alike.set(place, count);
    const key = `${place} ${count}`;
    places.set(key, { index, box });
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

function withBoxes(lines: readonly string[], places: Places, keys: readonly string[]): string[] {
  const wanted = new Set<number>();
  for (const start of keys) {
    for (let key: string | undefined = start; key !== undefined; key = places.get(key)!.box) {
      wanted.add(places.get(key)!.index);
    }
  }
  return lines.filter((_, index) => wanted.has(index));
}
