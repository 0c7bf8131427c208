// What stands in the calendar of a month lies over its days: in none of them, or only in the first of several.
import { parentOf } from '../elements/tree.ts';

const CELLS = '[role=cell], [role=gridcell]';
/** A whole year has fewer. Tables with more are read at each look, and took as long as all the rest of it. */
const MOST_CELLS = 600;
const FEWEST_DAYS = 5;
const FEWEST_WEEKS = 3;

interface Day {
  cell: Element;
  number: number;
}

/** Entries whose place in the outline does not tell their days, each with all that is around its text alone. */
export function* calendarEntries(): Generator<{ entry: Element[]; day: string }> {
  const weeks = findWeeks();
  if (weeks.length < FEWEST_WEEKS) return;
  for (const week of weeks) {
    const middles = week.map(({ cell }) => middleOf(cell));
    const daysOf = (entry: Element): Day[] => {
      const { left, right } = entry.getBoundingClientRect();
      return week.filter((_, index) => left <= middles[index]! && middles[index]! <= right);
    };
    const others = weeks.flatMap(other => (other === week ? [] : other[0]!.cell));
    for (const text of textsIn(partAround(week[0]!.cell, others))) {
      const entry = boxesOf(text).filter(each => each === text || daysOf(each).length < week.length);
      // The text may be much shorter than the bar that it stands in, and the cell around that as well.
      const days = entry.map(daysOf).reduce((most, each) => (each.length > most.length ? each : most));
      const isTold = days.length === 0 || (days.length === 1 && days[0]!.cell.contains(text));
      if (!isTold) yield { entry, day: [...new Set([days[0]!.number, days.at(-1)!.number])].join('-') };
    }
  }
}

/** Days that follow one another in a row. */
function findWeeks(): Day[][] {
  const weeks: Day[][] = [];
  const cells = document.querySelectorAll(CELLS);
  if (cells.length > MOST_CELLS) return weeks;
  for (const cell of cells) {
    const day = { cell, number: numberIn(cell) };
    const last = weeks.at(-1)?.at(-1);
    const follows =
      last &&
      (day.number === last.number + 1 || (day.number === 1 && last.number >= 28)) &&
      isRightOf(cell, last.cell);
    if (follows) weeks.at(-1)!.push(day);
    else weeks.push([day]);
  }
  return weeks.filter(week => week.length >= FEWEST_DAYS);
}

/** The first thing that a day says is its number. */
function numberIn(cell: Element): number {
  const text = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT).nextNode()?.textContent ?? '';
  return Number(/^\D*(\d{1,2})\D*$/.exec(text)?.[1] ?? 0);
}

const isRightOf = (cell: Element, other: Element): boolean => middleOf(cell) > middleOf(other);

function middleOf(element: Element): number {
  const { left, width } = element.getBoundingClientRect();
  return left + width / 2;
}

/** All that belongs to one week, and to no other. */
function partAround(cell: Element, others: readonly Element[]): Element {
  const around = parentOf(cell);
  return around && !others.some(other => around.contains(other)) ? partAround(around, others) : cell;
}

function* textsIn(part: Element): Generator<Element> {
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode())
    if (text.textContent?.trim() && text.parentElement) yield text.parentElement;
}

/** Around a text, as long as nothing else is said in them. */
function boxesOf(text: Element): Element[] {
  const around = parentOf(text);
  const isAlone = around?.textContent.trim() === text.textContent.trim();
  return around && isAlone ? [text, ...boxesOf(around)] : [text];
}
