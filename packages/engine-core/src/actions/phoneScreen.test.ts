/*
 * Checks what PhoneScreen makes of the elements a phone lists: a readable page, what has changed
 * since the last look, and which control a tap hits or should follow. Many tests send several
 * looks through one screen, and their order matters, because a result depends on what was shown
 * before and on the swipe that led from one look to the next. `touch` and `aimAnew` are then asked
 * about the screen shown last.
 */
import { expect, test } from 'vitest';
import type { ScreenElement } from '../contracts/mobileService.ts';
import { PhoneScreen } from './phoneScreen.ts';

const size = { width: 100, height: 200 };
const at = (y: number, height = 10) => ({ x: 0, y, width: 100, height });
const text = (words: string, y: number): ScreenElement => ({
  type: 'widget.TextView',
  text: words,
  rect: at(y),
});
const field = (value: string, y: number): ScreenElement => ({
  ...{ type: 'android.widget.EditText', label: 'Note', text: value, focused: true, rect: at(y) },
});
/**
 * The picture stays the same unless a test passes another one, so that by default only the
 * elements can make a difference.
 */
const look = (screen: PhoneScreen, elements: ScreenElement[], swiped?: string, picture = 'P') =>
  screen.show({ elements, picture, size, swiped });

test('a screen reads like a page, in the words of Android and of iOS', () => {
  const shown = look(new PhoneScreen(), [
    { type: 'android.webkit.WebView', text: 'Title', rect: at(0, 200) },
    text('Total\n€57.00', 0),
    field('Two', 10),
    { type: 'android.widget.CheckBox', text: 'Gift', checked: true, rect: at(20) },
    { type: 'Switch', label: 'News', value: '1', rect: at(30) },
    { type: 'XCUIElementTypeButton', label: 'Pay', name: 'Pay', enabled: false, rect: at(40) },
    { type: 'android.view.ViewGroup', clickable: true, rect: at(50) },
    { type: 'android.view.View', label: 'Help', clickable: true, rect: at(50) },
    { type: 'Button', label: 'Home', name: 'Home', value: '1', rect: at(60) },
    { type: 'Button', label: 'Cart', name: 'Cart', value: '2 items', rect: at(60) },
  ]);
  expect(shown.snapshotKind).toBe('full');
  // Ten elements give eight lines. The WebView around everything leaves none, nor does the
  // nameless group that has the same area as "Help". A value of "1" reads as checked on a switch
  // and as selected on a button, while "2 items" is kept as words.
  expect(shown.aiSnapshot!.split('\n')).toEqual([
    '- text: Total €57.00',
    '- textbox "Note": Two',
    '- checkbox "Gift" [checked]',
    '- switch "News" [checked]',
    '- button "Pay" [disabled]',
    '- button "Help"',
    '- button "Home" [selected]',
    '- button "Cart": 2 items',
  ]);
});

test('what was scrolled out of view is still on the page, until something else happens', () => {
  const screen = new PhoneScreen();
  const bar = text('Menu', 190);
  look(screen, [text('Milk', 0), text('Bread', 50), bar]);
  const scrolled = look(screen, [text('Bread', 0), text('Tea', 50), bar], 'up');
  // "Bread" is in both looks and has moved from y 50 to y 0, which places "Milk" above it. "Menu"
  // has stayed at y 190 and so still comes last. The pattern takes the last word of each line.
  expect(scrolled.aiSnapshot!.match(/\w+$/gm)).toEqual(['Milk', 'Bread', 'Tea', 'Menu']);
  expect(scrolled.changes, 'the app has done nothing').toBeUndefined();

  // Swiped away, and what is below moves up.
  const swiped = look(screen, [text('Tea', 0), bar], 'left');
  // A swipe to the side is no scrolling, so what is no longer listed counts as gone instead of
  // being kept.
  expect(swiped.aiSnapshot).not.toContain('Bread');
  expect(swiped.changes).toContainEqual({ what: 'gone', role: 'text', name: 'Bread' });
  // To pull a list down may refresh it, and then an entry can be gone for good.
  look(screen, [text('Milk', 0), text('Tea', 50)]);
  // "Tea" moves up from y 50 to y 0 although the finger went down, so this was no scrolling back.
  expect(look(screen, [text('Tea', 0)], 'down').aiSnapshot).not.toContain('Milk');
});

/**
 * Covers the right half only, while a text spans the whole width. A tap at x 75 therefore lies on
 * both where they share a row.
 */
const button = (words: string, y: number): ScreenElement => ({
  ...{ type: 'widget.Button', text: words, clickable: true, rect: { ...at(y), x: 50, width: 50 } },
});

const rows = (...names: string[]) =>
  names.flatMap((name, index) => [text(name, 10 * index), button('Remove', 10 * index)]);

const room = (number: number, y: number) => [text(`Room ${number}`, y), text('free', y), button('Book', y)];

/**
 * The name stands above, the count and its "+" ten lower: for "Soup" at y 0 and y 10, for "Rice"
 * at y 20 and y 30.
 */
const meals = (...counts: number[]) =>
  counts.flatMap((count, index) => {
    const y = 20 * index;
    return [text(['Soup', 'Rice'][index]!, y), text(String(count), y + 10), button('+', y + 10)];
  });

// The tap is at x 75, y 15 throughout, so what is meant is whatever spans y 10 to 20 in the first
// listing. In the result, `instead` names what has taken that place, and is empty if nothing has.
test.each<[what: string, before: ScreenElement[], after: ScreenElement[], hit: object]>([
  [
    'a finger follows what has moved',
    [button('Cancel', 0), button('Pay', 10)],
    [text('Soup', 0), button('Cancel', 10), button('Pay', 20)],
    { x: 75, y: 25, clickTarget: { text: 'Pay' } },
  ],
  [
    'also where other rows have the same button',
    rows('Ana', 'Ben', 'Cem'),
    rows('Ben', 'Cem'),
    { y: 5, clickTarget: { beside: 'Ben' } },
  ],
  [
    'also to the last one of them',
    rows('Ana', 'Ben'),
    rows('Ben'),
    { y: 5, clickTarget: { text: 'Remove' } },
  ],
  [
    'nothing takes the place of what has gone',
    rows('Ana', 'Ben', 'Cem', 'Dan'),
    rows('Ana', 'Cem', 'Dan'),
    { instead: 'Remove' },
  ],
  ['nor does a row that is new', rows('Ana', 'Ben'), rows('Ana', 'Eva'), { instead: 'Remove' }],
  [
    'a number beside it may count up',
    [text('1', 0), button('+', 0), text('2', 10), button('+', 10)],
    [text('1', 0), button('+', 0), text('3', 10), button('+', 10)],
    { y: 15, clickTarget: { text: '+', beside: '3' } },
  ],
  [
    'also where another row says by now what this one has said',
    meals(1, 0),
    meals(2, 1),
    { y: 15, clickTarget: { text: '+', beside: 'Soup, 2' } },
  ],
  [
    'and where a message has come above it',
    [text('Clean?', 0), button('Yes', 10), text('Friendly?', 20), button('Yes', 30)],
    [text('Saved', 0), text('Clean?', 10), button('Yes', 20), text('Friendly?', 30), button('Yes', 40)],
    { y: 25, clickTarget: { text: 'Yes' } },
  ],
  [
    'who adds a thing once more does not get the next one',
    [text('Lamp', 0), button('Add', 10), text('Mug', 20), button('Add', 30)],
    [text('Lamp', 0), button('+', 10), text('Mug', 20), button('Add', 30)],
    { y: 15, clickTarget: { text: '+' } },
  ],
  ['a bare place is not tapped', [text('Shop', 0), button('Pay', 10)], [text('Shop', 0)], { instead: '' }],
  [
    'of rooms that are all alike, the number counts',
    [...room(11, 0), ...room(12, 10)],
    [...room(10, 0), ...room(11, 10), ...room(12, 20)],
    { y: 25, clickTarget: { beside: 'Room 12, free' } },
  ],
  [
    'a menu may open where something else stood',
    [text('Ana', 10)],
    [button('Rename', 10)],
    { y: 15, clickTarget: { text: 'Rename' } },
  ],
])('once the screen is another one, %s', (_what, before, after, hit) => {
  const screen = new PhoneScreen();
  look(screen, before);
  // The finger keeps its distance from the control's edge: "Pay" moves from y 10 to y 20, and the
  // tap from 15 to 25. With `false`, a control that is new in that place may be hit, such as the
  // "+" that an "Add" has turned into, as the agent's own deeds may have brought it.
  expect(screen.aimAnew({ x: 75, y: 15 }, after, false)).toMatchObject(hit);
});

test.each([
  ['a dialog that comes', [text('Shop', 0), button('Rate us', 10)], { instead: 'Rate us' }],
  ['a screen without it', [text('Shop', 0)], { instead: '' }],
  ['a second less on it', [text('Shop', 0), button('Pay (8)', 10)], { clickTarget: { text: 'Pay (8)' } }],
])('while an agent only thinks, %s takes no tap that was meant for something else', (_what, after, hit) => {
  const screen = new PhoneScreen();
  look(screen, [text('Start', 0), button('Pay (9)', 10)]);
  // With `true`, nothing was done since the look, so a control of another name is refused even in
  // the same place. "Pay (9)" and "Pay (8)" differ only in their number and count as the same one.
  expect(screen.aimAnew({ x: 75, y: 15 }, after, true)).toMatchObject(hit);
});

test('a list goes on until somebody has tried to scroll on in vain', () => {
  const screen = new PhoneScreen();
  const list = { type: 'widget.ScrollView', scrollable: true, rect: at(0, 200) };
  const [top, end] = [
    [text('Milk', 0), text('Bread', 50), list],
    [text('Bread', 0), text('Tea', 50), list],
  ];
  // A look that says nothing of more to come counts as `false` here.
  const goesOn = (elements: ScreenElement[], swiped?: string) =>
    look(screen, elements, swiped).goesOn ?? false;
  // The calls run from left to right on one screen. The first swipe up still brings something new,
  // the second changes nothing and so proves the end. Swiping back down does not undo that
  // knowledge.
  expect([goesOn(top), goesOn(end, 'up'), goesOn(end, 'up'), goesOn(top, 'down')]).toEqual([
    ...[true, true, false, false],
  ]);
  // Another screen starts anew, with nothing known of its end.
  expect(goesOn([text('Other', 0), list])).toBe(true);
});

test('who scrolls on at the end of a list, or only looks again, has still seen all of it', () => {
  const screen = new PhoneScreen();
  const end = [text('Bread', 0), text('Tea', 50)];
  // Of a screen that moves, the phone tells nothing at first.
  look(screen, []);
  const start = [text('Milk', 0), text('Bread', 50)];
  expect(screen.show({ elements: start, picture: 'P', size, isUntouched: true }).aiSnapshot).toContain(
    'Milk',
  );
  // First the end is reached, then a swipe goes nowhere, then somebody merely looks. "Milk" is out
  // of view in all three and has to stay on the page.
  const [first, ...again] = [
    look(screen, end, 'up'),
    look(screen, end, 'up'),
    screen.show({ elements: end, picture: 'P', size, isUntouched: true }),
  ].map(({ aiSnapshot }) => aiSnapshot);
  expect(first).toContain('Milk');
  expect(again).toEqual([first, first]);
  // Whatever else is done may have taken it away, such as to open the app anew.
  expect(look(screen, end).aiSnapshot).not.toContain('Milk');
});

test('of a screen that the phone did not tell nothing has gone, and nothing is known', () => {
  const screen = new PhoneScreen();
  look(screen, [text('Milk', 0)]);
  const { changes, isOther, aiSnapshot, unread } = look(screen, [], 'up', 'another');
  // `toEqual` passes over properties that are undefined, so this also demands that the first three
  // are undefined, in spite of the swipe and the other picture.
  expect({ changes, isOther, aiSnapshot, unread }).toEqual({ unread: 'blank' });
});

test('a row that was cut off at an edge is the same one', () => {
  const screen = new PhoneScreen();
  const row = (words: string, y: number, height: number) => ({ ...text(words, y), rect: at(y, height) });
  look(screen, [row('Milk', 0, 90), row('Bread', 90, 90), row('Tea', 180, 20)]);
  // Only edges inside the screen tell how far the list has moved. The lower edge of "Bread" goes
  // from 180 to 30 and the upper edge of "Tea" likewise, both by 150, while the upper edge of
  // "Bread" is cut off and moves by 90 only.
  const { aiSnapshot } = look(screen, [row('Bread', 0, 30), row('Tea', 30, 90), row('Rice', 120, 80)], 'up');
  expect(aiSnapshot!.match(/\w+$/gm)).toEqual(['Milk', 'Bread', 'Tea', 'Rice']);
});

test('each row of a list keeps its own words, however often others say the same', () => {
  const screen = new PhoneScreen();
  const orders = [
    'Lamp',
    'Sent',
    'Mug',
    'Open',
    'Fern',
    'Sent',
    'Vase',
    'Sent',
    'Pen',
    'Open',
    'Ink',
    'Sent',
  ];
  /** The title, and three orders below it. */
  const shown = (first: number) =>
    orders.slice(2 * first, 2 * first + 6).map((words, index) => text(words, 40 + 20 * index));
  const read = (first: number, swiped?: string) =>
    look(screen, [text('Orders', 0), ...shown(first)], swiped).aiSnapshot!.match(/\w+$/gm);
  read(0);
  read(2, 'up');
  // The heading does not scroll, so it is read just before the first row in view, after the rows
  // that have left at the top. With "Fern" as the first in view, two orders of two words each come
  // before it.
  const all = [...orders.slice(0, 4), 'Orders', ...orders.slice(4)];
  expect(read(3, 'up')).toEqual([...orders.slice(0, 6), 'Orders', ...orders.slice(6)]);
  // Scrolling back keeps what has left at the bottom as well, here "Ink" and its "Sent".
  expect(read(2, 'down')).toEqual(all);
});

test('a tap is known by its control, and only by what is there', () => {
  const screen = new PhoneScreen();
  look(screen, [
    { type: 'android.view.ViewGroup', clickable: true, rect: at(0, 200) },
    { type: 'android.view.ViewGroup', clickable: true, rect: at(0, 20) },
    text('Anna', 0),
    text('2 messages', 10),
    text('Version 3', 150),
  ]);
  const name = (y: number) => screen.touch(50, y)?.accessibleName;
  expect([name(5), name(155)]).toEqual(['Anna 2 messages', 'Version 3']);
  // Only the group over the whole screen lies here. It would lend its name to any tap, so it does
  // not count as a control that was hit, and y 155 gives the text alone.
  expect(screen.touch(50, 100)).toBeUndefined();
});

test.each<[phone: string, app: string | undefined, hit: string]>([
  ['on Android, a round button over a list takes the tap', 'com.notes', 'New note'],
  ['on an iPhone, the bar takes it that is listed before the rows beneath it', undefined, 'Edit'],
])('%s', (_what, app, hit) => {
  const screen = new PhoneScreen();
  // Lies wholly inside the larger button, so the tap at x 85, y 155 is on both. Only `app` differs
  // between the two cases: with it the control listed later wins, without it the earlier one,
  // whatever their sizes.
  const small = { ...button('Edit', 150), rect: { x: 80, y: 152, width: 12, height: 8 } };
  const large = { ...button('New note', 150), rect: { x: 75, y: 145, width: 20, height: 20 } };
  look(
    screen,
    [text('Shopping', 150), small, large].map(element => ({ ...element, app })),
  );
  expect(screen.touch(85, 155)?.text).toBe(hit);
});

test.each<[phone: string, told: ScreenElement]>([
  ['Android', { type: 'android.widget.Switch', checked: false }],
  ['iOS', { type: 'Switch', value: '0' }],
])('a switch without a name is told by its row, on %s', (_phone, told) => {
  const screen = new PhoneScreen();
  const knob = { ...told, rect: { x: 80, y: 20, width: 20, height: 10 } };
  look(screen, [text('Settings', 0), { ...text('Dark mode', 20), rect: { ...at(20), width: 60 } }, knob]);
  // The name stays empty and the words of the row are told separately. "Settings" stands above the
  // row and is not among them.
  expect(screen.touch(90, 25)).toMatchObject({ accessibleName: '', beside: 'Dark mode' });
});

test.each([
  ['in its row', 0],
  ['above it', 20],
  ['below it', -15],
])('of several controls with one name a tap tells the words %s', (_, distance) => {
  const screen = new PhoneScreen();
  const entry = (words: string, y: number): ScreenElement[] => [
    { ...text(words, y), rect: { x: 0, y, width: 50, height: 10 } },
    {
      type: 'android.widget.Button',
      text: 'Delete',
      rect: { x: 60, y: y + distance, width: 40, height: 10 },
    },
  ];
  const pay = { type: 'android.widget.Button', text: 'Pay', rect: at(180) };
  look(screen, [...entry('Milk', 20), ...entry('Bread', 60), pay]);
  // Five below the upper edge is the middle of each button. At a distance of 20, the first
  // "Delete" is ten away from "Milk" and from "Bread" alike, so closeness alone would not decide.
  expect([20, 60].map(y => screen.touch(70, y + distance + 5)?.beside)).toEqual(['Milk', 'Bread']);
  // No other control is called "Pay", so the property is left out altogether.
  expect(screen.touch(70, 185)).not.toHaveProperty('beside');
});

test('nobody calls a tap dead where only a picture may have changed', () => {
  const screen = new PhoneScreen();
  const same = [text('Lamp', 0)];
  look(screen, same);
  expect(look(screen, same, undefined, 'P').isOther).toBe(false);
  // The elements are the same and the picture is not, which leaves the question open: neither
  // `true` nor `false`.
  expect(look(screen, same, undefined, 'Q').isOther).toBeUndefined();
  expect(look(screen, [text('Lamps', 0)]).isOther).toBe(true);
  const game = { type: 'android.view.SurfaceView', rect: at(0, 200) };
  expect(look(screen, [game]).canvasDominant).toBe(true);
  expect(look(screen, []).unread, 'the phone told nothing').toBe('blank');
});
