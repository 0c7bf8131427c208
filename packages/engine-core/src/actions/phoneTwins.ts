// Buttons that say the same, as "Add" in each row of a list: people tell them apart by what stands beside them.
import type { Rectangle } from '../contracts/mobileService.ts';
import { type Neighbours, neighboursOf } from './phoneNeighbours.ts';
import { isControl, isWithin, type Thing } from './phoneThings.ts';

export const LONGEST_NAME = 80;
const ALONE: Neighbours = { near: [], row: [], isToldByRow: false };

/** All that stands on one screen, by the names that people would give it. */
export class NamedThings {
  readonly #things: readonly Thing[];
  readonly #neighbours = new Map<Thing, Neighbours>();

  constructor(things: readonly Thing[]) {
    this.#things = things;
  }

  /** A thing of this screen, here and on the other one. Of buttons that say the same, what stands beside them tells which is which. */
  find(thing: Thing, other: NamedThings): [here: Thing[], there: Thing[]] {
    const name = this.nameOf(thing);
    const [here, there] = [this.namesakesOf(thing, name), other.namesakesOf(thing, name)];
    if (here.length < 2 && there.length < 2) return [here, there];
    // The same on both screens: once a row has another button, its words stand above that of the next one.
    const { isToldByRow } = this.#neighboursOf(thing);
    const telling = this.#tellingWords(thing, here);
    if (telling.length > 0) {
      // Once a twin has another name, such as "+" for "Add", the next one stands by the words of both.
      const foreign = here.flatMap(each => (each === thing ? [] : this.#tellingWords(each, here)));
      // A message may have come besides, or a state be another one.
      const counts = there.map(each => {
        const { near, row } = other.#neighboursOf(each);
        const own = near.slice(near.findLastIndex(words => foreign.includes(words)) + 1);
        return [...(isToldByRow ? [] : own), ...row].filter(words => telling.includes(words)).length;
      });
      const most = Math.max(1, ...counts);
      return [[thing], there.filter((_, index) => counts[index] === most)];
    }
    const words = this.wordsBeside(thing).join();
    return [
      here.filter(each => this.wordsBeside(each).join() === words),
      there.filter(each => other.wordsBeside(each, isToldByRow).join() === words),
    ];
  }

  /** Whether the other thing only has the same name, as the same button in the next row. */
  isTwin(thing: Thing, other: Thing | undefined, screen: NamedThings): boolean {
    const twins = this.namesakesOf(thing, this.nameOf(thing));
    const isNamesake = other?.role === thing.role && screen.nameOf(other) === this.nameOf(thing);
    return isNamesake && this.#tellingWords(thing, twins).length > 0;
  }

  /** What stands beside this one alone. A number counts up, and says by then what another row has said before. */
  #tellingWords(thing: Thing, twins: readonly Thing[]): string[] {
    const others = new Set(twins.flatMap(each => (each === thing ? [] : this.wordsBeside(each))));
    const isTelling = (words: string) => !/\d/.test(words) && !others.has(words);
    const { near, row, isToldByRow } = this.#neighboursOf(thing);
    return [...(isToldByRow ? [] : near.filter(isTelling).slice(-1)), ...row.filter(isTelling)];
  }

  wordsBeside(thing: Thing, isToldByRow = this.#neighboursOf(thing).isToldByRow): string[] {
    const { near, row } = this.#neighboursOf(thing);
    return [...(isToldByRow ? [] : near), ...row];
  }

  /** Where the other screen has it, and this one does not. */
  findMoved(thing: Thing, other: NamedThings): Thing[] {
    const [here, there] = this.find(thing, other);
    return there.filter(
      ({ area, element }) =>
        !element.covered && !here.some(each => each.area.x === area.x && each.area.y === area.y),
    );
  }

  namesakesOf({ role }: Thing, name: string): Thing[] {
    return this.#things.filter(other => other.role === role && this.nameOf(other) === name);
  }

  /** A row that can be tapped has its words in its parts. */
  nameOf({ name, area }: Thing): string {
    return (name || this.wordsWithin(area)).slice(0, LONGEST_NAME);
  }

  /** Of a control that its name may not tell from others. */
  #neighboursOf(thing: Thing): Neighbours {
    if (!this.#neighbours.has(thing)) {
      const twins = this.namesakesOf(thing, this.nameOf(thing)).filter(isControl);
      const all = neighboursOf(twins, this.#things);
      for (const [index, twin] of twins.entries()) this.#neighbours.set(twin, all[index]!);
    }
    return this.#neighbours.get(thing) ?? ALONE;
  }

  wordsWithin(area: Rectangle): string {
    return this.#things
      .filter(thing => thing.name && isWithin(thing.area, area))
      .map(({ name }) => name)
      .join(' ');
  }
}
