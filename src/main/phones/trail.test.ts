/*
 * Walks a Trail through what an agent sees and does, and checks what it then concludes. A tap is
 * played in two parts: the trail is shown a list of elements, then told of a tap at 9, 9, which it
 * looks up in that list. State carries over, so the order of steps counts. The last test checks
 * instead which elements of an iPhone's screen are marked as part of a page.
 */
import type { ScreenElement } from '@zorvanta/engine-core';
import { expect, test } from 'vitest';
import { elementsOnIphone } from './iphoneScreen.ts';
import { Trail } from './trail.ts';

const SHOP = 'test.shop';
const BROWSER = 'com.apple.mobilesafari';
const rect = { x: 0, y: 0, width: 100, height: 40 };
/**
 * The app counts as running, so launching it does not begin the trail anew and a followed link
 * still counts. As no page shows, a button on the app's own screen may wipe the links out.
 */
const answers = {
  isRunning: async () => true,
  showsPage: async () => false,
  readAddresses: async () => ['https://m.shop.test/'],
};

/** A tool with its arguments, or what is tapped, and in which app. */
type Deed = [tool: string, args: Record<string, unknown>] | { inFront: string; element: ScreenElement };

const tap = (element: ScreenElement, inFront = SHOP): Deed => ({ inFront, element: { rect, ...element } });
const link = tap({ type: 'Link', clickable: true, inPage: true });
const button = tap({ type: 'Button' });

// The first flag asks about the app itself, the second about a browser. They differ only where the
// agent may have left the app by itself: the home screen or BACK turns the second false, while a
// followed link turns both.
test.each<[way: string, deeds: Deed[], inApp: boolean, inBrowser: boolean]>([
  ['by a button', [button], true, true],
  ['by a link', [link], false, false],
  ['by a link, and a button of that page', [link, tap({ type: 'Button', inPage: true })], false, false],
  ['by a text of its own, and then by a button', [tap({ type: 'StaticText' }), button], true, true],
  ['by the home screen', [tap({ type: 'Icon' }, 'com.apple.springboard')], true, false],
  ['by a link, and back to the app', [link, ['mobile_launch_app', { packageName: SHOP }]], false, false],
  ['with the app begun anew', [link, ['mobile_terminate_app', { packageName: SHOP }], button], true, true],
  ['back from the app', [button, ['mobile_press_button', { button: 'BACK' }]], true, false],
  ['by an address that was typed', [['mobile_type_keys', { text: 'evil.test/login' }]], false, false],
  ['by a number that was typed', [['mobile_type_keys', { text: '203.0.113.5?login' }]], false, false],
  [
    'by words for a search',
    [button, tap({ type: 'EditText', focused: true }, BROWSER), ['mobile_type_keys', { text: 'free lamp' }]],
    false,
    false,
  ],
  [
    'by a button of a notification',
    [tap({ type: 'android.widget.Button', app: 'com.android.systemui' }, '')],
    false,
    false,
  ],
  ['with a browser chosen', [button, tap({ type: 'TextView', clickable: true }, 'android')], true, true],
  ['by an entrance for links', [['mobile_open_url', { url: 'shop://web?url=evil.test' }]], false, false],
  ['with a field filled in', [tap({ type: 'TextField', inPage: true })], true, true],
])('%s, the app has led there itself: within it and to a browser', async (_, deeds, inApp, inBrowser) => {
  const trail = new Trail(SHOP);
  for (const deed of deeds) {
    if (Array.isArray(deed)) await trail.follow(...deed, answers);
    else {
      trail.see([deed.element], deed.inFront);
      await trail.follow('mobile_click_on_screen_at_coordinates', { x: 9, y: 9 }, answers);
    }
  }
  expect([trail.isLedByApp(SHOP), trail.isLedByApp(BROWSER)]).toEqual([inApp, inBrowser]);
});

test('only a button of the app itself can be there to sign in', async () => {
  const trail = new Trail(SHOP);
  // Centres decide which button comes next after the field: the field has its own at -70,
  // Subscribe at -25, the pressed button at 20. With Subscribe between them, "Visit the seller"
  // gains nothing from the field.
  const email: ScreenElement = { type: 'EditText', label: 'E-mail', rect: { ...rect, y: -90 } };
  const subscribe: ScreenElement = { type: 'Button', label: 'Subscribe', rect: { ...rect, y: -45 } };
  const press = async (label: string, inFront: string, ...others: ScreenElement[]) => {
    trail.see([{ type: 'Button', label, rect }, ...others], inFront);
    await trail.follow('mobile_click_on_screen_at_coordinates', { x: 9, y: 9 }, answers);
    // A tap in the browser leaves this as it was, so the second case still reads the false of the
    // first.
    return trail.signsIn;
  };
  expect([
    await press('Visit Central Lamps', SHOP),
    await press('Next', BROWSER, email),
    await press('Next', SHOP, email),
    await press('Next', SHOP, { ...email, label: '' }, { type: 'TextView', text: 'E-mail', rect }),
    await press('Visit the seller', SHOP, email, subscribe),
    await press('My account', SHOP),
    await press('Learn more', SHOP),
    await press('Log in', SHOP),
  ]).toEqual([false, false, true, true, false, true, false, true]);
});

test('where no address is told, a page is the app’s own as long as no button of another kind has led to another title', async () => {
  const trail = new Trail(SHOP);
  const look = (title: string, element: ScreenElement) => {
    const page = { type: 'WebView', text: title, inPage: true, rect: { ...rect, height: 900 } };
    trail.see(title ? [page, { rect, ...element, inPage: true }] : [{ rect, ...element }], SHOP);
    return trail.isOnOwnPage;
  };
  const press = (label: string, on: string, leadsTo: string) => {
    look(on, { type: 'Button', label, clickable: true });
    return trail
      .follow('mobile_click_on_screen_at_coordinates', { x: 9, y: 9 }, answers)
      .then(() => look(leadsTo, {}));
  };
  // The first two cases make "Shop" and "Welcome" known titles. The seller's button then sets the
  // door, so "Central Lamps" is foreign, and signing in there changes nothing. From "Shop" the way
  // leads to "Welcome", which is still known. The last button stands outside a page and clears the
  // known titles, so the same "Welcome" is foreign.
  expect([
    await press('Accept cookies', 'Shop', 'Shop'),
    await press('Log in', 'Shop', 'Welcome'),
    await press('Visit the seller', 'Welcome', 'Central Lamps'),
    await press('Log in', 'Central Lamps', 'Sign in to Central Lamps'),
    await press('Log out', 'Shop', 'Welcome'),
    await press('Visit the seller', '', 'Welcome'),
  ]).toEqual([true, true, false, false, true, false]);
});

test('on an iPhone, an alert and a page that still loads may belong to whatever a link has opened', () => {
  // All views share one rect, so only type and place in the tree can tell the two buttons apart.
  const view = (type: string, children: object[] = []) => ({ type, isVisible: '1', rect, children });
  const screen = view('Application', [view('WebView'), view('Alert', [view('Button')]), view('Button')]);
  const shown = elementsOnIphone(screen).map(({ type, inPage }) => [type, inPage]);
  expect(shown).toEqual([
    ['WebView', true],
    ['Button', true],
    ['Button', undefined],
  ]);
});
