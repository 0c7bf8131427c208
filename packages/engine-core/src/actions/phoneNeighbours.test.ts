/*
 * Checks that PhoneScreen tells controls of the same name apart by the words around them, and
 * finds the right one again once the listing has changed. The first listing goes to `show`,
 * `touch` then tells which words belong to the tapped control, and `aimAnew` gets a later listing
 * together with the old coordinates. The later listing is not passed to `show`, so that the aim is
 * still compared with the first sight.
 */
import { expect, test } from 'vitest';
import type { ScreenElement } from '../contracts/mobileService.ts';
import { PhoneScreen } from './phoneScreen.ts';

const size = { width: 100, height: 400 };

const text = (words: string, x: number, y: number, width: number): ScreenElement => ({
  ...{ type: 'widget.TextView', text: words, rect: { x, y, width, height: 10 } },
});

const button = (x: number, y: number, width: number): ScreenElement => ({
  ...{ type: 'widget.Button', text: 'Add', clickable: true, rect: { x, y, width, height: 10 } },
});

/** What an entry of a list consists of; its button comes last. */
type Layout = (name: string, place: number) => ScreenElement[];

const LAYOUTS: Record<string, Layout> = {
  'below its name': (name, place) => [text(name, 0, 30 * place, 100), button(0, 30 * place + 12, 100)],
  'beside words that all entries have': (name, place) => [
    ...[text(name, 0, 30 * place, 50), text('In stock', 0, 30 * place + 12, 50)],
    button(60, 30 * place + 12, 40),
  ],
  'in a grid': (name, place) => {
    // Two columns, filled row by row: place 1 lies at x 50, y 0, and place 2 at x 0, y 40.
    const [x, y] = [50 * (place % 2), 40 * Math.floor(place / 2)];
    return [text(name, x, y, 45), text('5 EUR', x, y + 12, 20), button(x + 25, y + 12, 20)];
  },
};

/**
 * With all texts first, the order of the listing would give them all to one button, so only places
 * can tell what belongs together.
 */
const LISTINGS: Record<string, (entries: ScreenElement[][]) => ScreenElement[]> = {
  'entry by entry': entries => entries.flat(),
  'all texts first': entries => [
    ...entries.flatMap(entry => entry.slice(0, -1)),
    ...entries.flatMap(entry => entry.slice(-1)),
  ],
};

test.each(
  Object.keys(LAYOUTS).flatMap(layout => Object.keys(LISTINGS).map(listing => [layout, listing] as const)),
)('a finger finds the button %s again, listed %s', (layout, listing) => {
  const show = (names: string[]) => {
    // Places start at 1, which leaves room for the title above the entries in the two layouts that
    // are lists.
    const entries = names.map((name, place) => LAYOUTS[layout]!(name, place + 1));
    return { entries, elements: [text('Shop', 0, 0, 100), ...LISTINGS[listing]!(entries)] };
  };
  const names = ['Lamp', 'Mug', 'Fern', 'Vase'];
  // "Pen" at the front moves all entries on by one place. Without "Fern", "Vase" moves up into its
  // place.
  const [before, after, less] = [
    ...[show(names), show(['Pen', ...names]), show(names.filter(name => name !== 'Fern'))],
  ] as const;
  for (const [index, name] of names.entries()) {
    const screen = new PhoneScreen();
    screen.show({ elements: before.elements, picture: 'P', size });
    const { x, y } = before.entries[index]!.at(-1)!.rect!;
    expect(screen.touch(x, y)!.beside, name).toContain(name);
    // One further on because of "Pen". The tap was at the button's corner and has to arrive at the
    // corner again: below its name, the button of "Lamp" goes from y 42 to y 72.
    const { x: newX, y: newY } = after.entries[index + 1]!.at(-1)!.rect!;
    expect(screen.aimAnew({ x, y }, after.elements, true), name).toMatchObject({ x: newX, y: newY });
    // The button of "Vase" now stands where that of "Fern" was. It has the same name and must
    // still be refused.
    if (name === 'Fern') expect(screen.aimAnew({ x, y }, less.elements, true)).toEqual({ instead: 'Add' });
  }
});

test('hours are told apart by themselves, whatever stands above them', () => {
  const show = (...hours: string[]) => [
    text('Free today', 0, 0, 100),
    ...hours.flatMap((hour, index) => [text(hour, 0, 20 + 20 * index, 50), button(60, 20 + 20 * index, 40)]),
  ];
  const screen = new PhoneScreen();
  screen.show({ elements: show('08:00', '09:00', '10:00'), picture: 'P', size });
  // The heading is nearest to the first button alone, so the others have no words near them. That
  // is why mere digits in a row may tell the buttons apart here.
  expect(screen.touch(80, 25)!.beside).toBe('08:00');
  expect(screen.aimAnew({ x: 80, y: 25 }, show('07:00', '08:00', '09:00'), true)).toMatchObject({ y: 45 });
  // "08:00" has gone and the button of "09:00" is in its place, which must not be tapped instead.
  expect(screen.aimAnew({ x: 80, y: 25 }, show('09:00', '10:00'), true)).toEqual({ instead: 'Add' });
});

const arrow = (x: number, y: number): ScreenElement => ({
  ...{ type: 'android.widget.ImageButton', clickable: true, rect: { x, y, width: 10, height: 10 } },
});

test.each<[what: string, shown: (words: string) => ScreenElement[], words: [string, string], beside: string]>(
  [
    [
      'the next month',
      month => [text('Calendar', 0, 0, 50), arrow(0, 20), text(month, 20, 20, 55), arrow(80, 20)],
      ['January', 'February'],
      'January',
    ],
    [
      'one more guest',
      guests => [
        ...[text('Adults', 0, 20, 40), arrow(50, 20), text(guests, 65, 20, 10), arrow(80, 20)],
        ...[text('Children', 0, 40, 40), arrow(50, 40), text('0', 65, 40, 10), arrow(80, 40)],
      ],
      ['1', '2'],
      'Adults, 1',
    ],
  ],
)('two arrows share the words of their row: %s, twice at one go', (_, shown, [before, after], beside) => {
  const screen = new PhoneScreen();
  screen.show({ elements: shown(before), picture: 'P', size });
  expect(screen.touch(85, 25)!.beside).toBe(beside);
  // The first tap has changed the word itself, so the second cannot insist on it. `false` stands
  // for a screen on which the agent has already done something.
  expect(screen.aimAnew({ x: 85, y: 25 }, shown(after), false)).toMatchObject({ x: 85, y: 25 });
});
