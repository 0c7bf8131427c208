// Buttons that say the same, as "Add" in each row of a list: people tell them apart by what stands beside them.
import type { Rectangle } from '../contracts/mobileService.ts';
import { gapBetween, isControl, isWithin, type Thing } from './phoneThings.ts';

export const LONGEST_NAME = 80;
/** Such as title, author and price. */
const MOST_WORDS = 3;

/** Texts by which people tell a control from others with its name. */
interface Beside {
  near?: readonly Thing[];
  row?: readonly Thing[];
}

const wordsIn = ({ near = [], row = [] }: Beside): string[] => [...near, ...row].map(({ name }) => name);

/** All that stands on one screen, by the names that people would give it. */
export class NamedThings {
  readonly #things: readonly Thing[];

  constructor(things: readonly Thing[]) {
    this.#things = things;
  }

  /** A thing of this screen, here and on the other one. Of buttons that say the same, what stands beside them tells which is which. */
  find(thing: Thing, other: NamedThings): [here: Thing[], there: Thing[]] {
    const name = this.nameOf(thing);
    const [here, there] = [this.namesakesOf(thing, name), other.namesakesOf(thing, name)];
    if (here.length < 2 && there.length < 2) return [here, there];
    const telling = this.#tellingWords(thing, here);
    if (telling.length > 0) {
      // Once a twin has another name, such as "+" for "Add", the next one stands by the words of both.
      const foreign = here.flatMap(each => (each === thing ? [] : this.#tellingWords(each, here)));
      // A message may have come besides, or a state be another one.
      const counts = there.map(each => {
        const { near, row } = other.#textsBeside(each);
        const nearby = wordsIn({ near });
        const own = nearby.slice(nearby.findLastIndex(words => foreign.includes(words)) + 1);
        return [...own, ...wordsIn({ row })].filter(words => telling.includes(words)).length;
      });
      const most = Math.max(1, ...counts);
      return [[thing], there.filter((_, index) => counts[index] === most)];
    }
    const words = this.wordsBeside(thing).join();
    return [
      here.filter(each => this.wordsBeside(each).join() === words),
      there.filter(each => other.wordsBeside(each).join() === words),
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
    const { near, row } = this.#textsBeside(thing);
    return [...wordsIn({ near }).filter(isTelling).slice(-1), ...wordsIn({ row }).filter(isTelling)];
  }

  wordsBeside(thing: Thing): string[] {
    return wordsIn(this.#textsBeside(thing));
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

  /** Of a control that its name may not tell from others: what stands in its row, and near it where that has no words. */
  #textsBeside(thing: Thing): Beside {
    const twins = this.namesakesOf(thing, this.nameOf(thing)).filter(isControl);
    if (!twins.includes(thing)) return {};
    const texts = this.#things.filter(
      other =>
        other.name &&
        !isWithin(other.area, thing.area) &&
        (!isControl(other) || isWithin(thing.area, other.area)),
    );
    const { y, height } = thing.area;
    const row = texts.filter(({ area }) => area.y < y + height && y < area.y + area.height);
    if (row.some(({ name }) => /\p{L}/u.test(name))) return { row };
    const others = texts.filter(text => !row.includes(text));
    return { near: this.#nearestOf(others, thing, twins), row };
  }

  /** Above it, or below it where each of its twins has its words there. The nearest one comes last. */
  #nearestOf(texts: readonly Thing[], thing: Thing, twins: readonly Thing[]): Thing[] {
    const places = new Map(this.#things.map((each, index) => [each, index]));
    const between = (one?: Thing, other?: Thing) => {
      const [from, to] = [one ? places.get(one)! : -1, other ? places.get(other)! : places.size];
      return texts.filter(text => from < places.get(text)! && places.get(text)! < to);
    };
    const around = twins.map((twin, index) => ({
      twin,
      above: between(twins[index - 1], twin).slice(-MOST_WORDS),
      below: between(twin, twins[index + 1])
        .slice(0, MOST_WORDS)
        .reverse(),
    }));
    const isBelow = around.every(
      ({ twin, above, below }) => gapBetween(twin, below.at(-1)) < gapBetween(twin, above.at(-1)),
    );
    const { above, below } = around[twins.indexOf(thing)]!;
    return isBelow ? below : above;
  }

  wordsWithin(area: Rectangle): string {
    return this.#things
      .filter(thing => thing.name && isWithin(thing.area, area))
      .map(({ name }) => name)
      .join(' ');
  }
}
