// What stands on a phone's screen: the texts and controls that people see, by role, name and place.
import type { OutlineNode } from '../browser/capture/outline.ts';
import type { Rectangle, ScreenElement } from '../contracts/mobileService.ts';

/** By the end of the type's name, on Android and on iOS. The first one counts. */
const ROLES: readonly [type: RegExp, role: string][] = [
  [/RadioButton$/, 'radio'],
  [/CheckBox$|CheckedTextView$/, 'checkbox'],
  [/Switch(?:Compat|Material)?$|ToggleButton$/, 'switch'],
  [/Button$|^Icon$/, 'button'],
  [/EditText$|TextField$|TextArea$|SearchField$|AutoCompleteTextView$/, 'textbox'],
  [/Spinner$/, 'combobox'],
  [/SeekBar$|Slider$/, 'slider'],
  [/Image(?:View)?$/, 'img'],
];
/** They have a name and hold something besides. */
const FIELDS = ['textbox', 'combobox', 'slider'];
/** Its text is the title of the page in it, which no screen shows. */
const UNSEEN = /WebView$/;

export interface Thing {
  role: string;
  name: string;
  /** What a field holds. */
  value: string;
  area: Rectangle;
  element: ScreenElement;
}

export const thingsOf = (elements: readonly ScreenElement[]): Thing[] =>
  elements.flatMap(element => thingOf(element) ?? []);

function thingOf(element: ScreenElement): Thing | undefined {
  const { type = '', text, label, name, value } = element;
  const area = areaOf(element);
  if (!area || UNSEEN.test(type)) return undefined;
  const role = ROLES.find(([ending]) => ending.test(type))?.[1] ?? (element.clickable ? 'button' : 'text');
  const called = tidy(label || name);
  if (FIELDS.includes(role)) return { role, area, element, name: called, value: tidy(text || value) };
  // That of an iPhone's switch only says whether it is on.
  const shown = tidy(text) || called || (role === 'switch' ? '' : tidy(value));
  // On an iPhone, the tab "Cart" holds "2 items".
  const holds = role === 'button' && value !== CHOSEN && tidy(value) !== shown;
  return { role, area, element, name: shown, value: holds ? tidy(value) : '' };
}

/** The value of an iPhone's switches that are on, and of its buttons that are chosen. */
const CHOSEN = '1';

const tidy = (text: unknown): string =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();

const isOn = ({ role, element }: Thing): boolean =>
  element.checked === true || (role === 'switch' && element.value === CHOSEN);

const isChosen = ({ role, element }: Thing): boolean =>
  element.selected === true || (role === 'button' && element.value === CHOSEN);

export const isControl = ({ role, element }: Thing): boolean =>
  !['text', 'img'].includes(role) || !!element.clickable;

export function nodesOf(things: readonly Thing[]): OutlineNode[] {
  return things.flatMap((thing): OutlineNode[] => {
    const { role, name, value, element } = thing;
    if (!name && ![...FIELDS, 'switch'].includes(role) && element.checked === undefined) return [];
    if (role === 'text') return [name];
    return [
      {
        role,
        name,
        ...(value && { text: value }),
        ...(isOn(thing) && { checked: true }),
        ...(isChosen(thing) && { selected: true }),
        ...(element.enabled === false && { disabled: true }),
      },
    ];
  });
}

export const keyOf = ({ role, name }: Thing): string => `${role} ${name}`;

/** Its words may count down, and it may move. */
export const isSame = (one: Thing, other: Thing): boolean =>
  one.role === other.role &&
  (one.name === other.name || (one.area.x === other.area.x && one.area.y === other.area.y));

/** From the end of the upper one to the start of the lower one. Negative where they share a row. */
export const gapBetween = ({ area: one }: Thing, { area: other }: Thing): number =>
  Math.max(one.y - other.y - other.height, other.y - one.y - one.height);

export const areaOf = ({ rect, coordinates }: ScreenElement): Rectangle | undefined => rect ?? coordinates;

export const sizeOf = ({ width, height }: Rectangle): number => width * height;

export const isWithin = (inner: Rectangle, outer: Rectangle): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height;
