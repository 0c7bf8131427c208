// The controls of a page, each with the place where it stands: "Edit" beside an account and "Edit" beside a payee are two.
import { clipped, withoutNumbers, wordsOnly } from '../reading/words.ts';

export interface SeenControl {
  /** What the control is called in whatever place, and the named part of the page in which it stands, if there is one. */
  key: string;
  part: string;
  name: string;
  role: string;
  ref: string | undefined;
  shortcut: string | undefined;
  /** Where people find it: in this part, or below this heading. Empty for the page itself. */
  inside: string;
  /** It stands as it was chosen, or did so until now. */
  isChosen: boolean;
}

interface Line {
  depth: number;
  role: string;
  name: string;
  marks: string;
  /** The line that encloses it. */
  parent: Line | undefined;
  /** The latest heading in it. */
  heading?: string;
  /** The one above this line, beside it. */
  under?: string;
}

/** Names may hold quotation marks themselves. */
const LINE = /^(\s*)- '?(\w+)(?: "(.*?)"(?=$|[':]| [[→]))?((?: \[[^\]]*\])*)'?:?(?: (.*))?$/;
/** Of a button that is only a sign, such as "✕". */
const TITLE = /\[title=([^\]]+)\]/;
const CONTROLS: ReadonlySet<string> = new Set(
  'menuitemradio menuitemcheckbox radio switch checkbox combobox slider option menuitem tab button'.split(
    ' ',
  ),
);
/** What scripts make of them, people click as well. */
const PLAIN: ReadonlySet<string> = new Set('generic img text paragraph listitem strong'.split(' '));
const PLACES: ReadonlySet<string> = new Set(
  'menu menubar dialog toolbar tablist radiogroup group combobox listbox region form table grid list'.split(
    ' ',
  ),
);
const RECORDS: ReadonlySet<string> = new Set('row listitem article treeitem option'.split(' '));
const ROWS: ReadonlySet<string> = new Set(['row']);
const LISTS: ReadonlySet<string> = new Set(['listbox', 'combobox']);
const LONGEST_NAME = 60;

export function controlsOn(outline: string): SeenControl[] {
  const controls = linesOf(outline).flatMap(line => {
    const role = isClickable(line) ? 'button' : line.role;
    return CONTROLS.has(role) ? { line, role } : [];
  });
  const names = new Map<Line | undefined, string[]>();
  for (const { line } of controls) {
    const list = listOf(line);
    names.set(list, [...(names.get(list) ?? []), line.name]);
  }
  return controls
    .filter(({ line }) => isTelling(line) && !isData(line, names.get(listOf(line))!))
    .map(({ line, role }) => {
      const { name, marks, parent } = line;
      const shortcut = SHORTCUT.exec(name)?.[1];
      return {
        key: keyOf(name),
        // "Delete 1 order?" and "Delete 2 orders?" are one dialog.
        part: withoutNumbers(placeOf(parent, partName)).replace(/s\b/g, ''),
        name: name.replace(SHORTCUT, ''),
        role,
        ref: /\[ref=(\w+)\]/.exec(marks)?.[1],
        shortcut: shortcut && keysOf([shortcut]),
        inside: placeOf(line, ({ parent: box, under }) => box && (partName(box) || under || box.heading)),
        isChosen: /\[(?:not )?(?:checked|(?:looks=)?selected)\]/.test(marks),
      };
    });
}

function linesOf(outline: string): Line[] {
  const open: Line[] = [];
  return outline.split('\n').flatMap(text => {
    const [, blanks = '', role, quoted, marks = '', value = ''] = LINE.exec(text) ?? [];
    if (!role) return [];
    while ((open.at(-1)?.depth ?? -1) >= blanks.length) open.pop();
    const parent = open.at(-1);
    const [, title] = TITLE.exec(marks) ?? [];
    const name = title ?? quoted ?? (PLAIN.has(role) ? value : '');
    const line: Line = { depth: blanks.length, role, name, marks, parent, under: parent?.heading };
    if (role === 'heading' && parent) parent.heading = name || value;
    open.push(line);
    return [line];
  });
}

const isClickable = ({ role, marks, parent }: Line): boolean =>
  PLAIN.has(role) &&
  marks.includes('[cursor=pointer]') &&
  !(parent && (parent.marks.includes('[cursor=pointer]') || CONTROLS.has(parent.role)));

/** Icons without a text are often called by their file or font, which nobody finds on the page. */
const isTelling = ({ name, marks }: Line): boolean =>
  name.length <= LONGEST_NAME &&
  /\p{L}{3}|\p{Lo}/u.test(name) &&
  !/^\S*[_.]\S+$/.test(name) &&
  !/\[\w*disabled\]/.test(marks);

/** Headings change with what the page shows, such as the month of a calendar, and so name no part. */
const partName = ({ role, name }: Line): string => (PLACES.has(role) ? name : '');

function placeOf(line: Line | undefined, nameOf: (box: Line) => string | undefined): string {
  for (let box = line; box; box = box.parent) {
    const name = nameOf(box);
    if (name) return clipped(name, LONGEST_NAME);
  }
  return '';
}

// ---- Data

/** What holds the record in which a control stands. Calendars put the days of each week into a box of their own. */
function listOf(line: Line): Line | undefined {
  const record = around(line, RECORDS);
  return (record?.role === 'option' && around(record, LISTS)) || record?.parent;
}

function around(line: Line, roles: ReadonlySet<string>): Line | undefined {
  for (let box: Line | undefined = line; box; box = box.parent) if (roles.has(box.role)) return box;
  return undefined;
}

/** A choice among more is one of data, such as months or customers. */
const MOST_KINDS = 8;

/**
 * What each record has belongs to the app, and so do a few entries that each have a name of their own. But a text in a table
 * that opens its row is that row's name.
 */
function isData(line: Line, inList: readonly string[]): boolean {
  if (!listOf(line) || inList.indexOf(line.name) !== inList.lastIndexOf(line.name)) return false;
  const isTextInRow = PLAIN.has(line.role) && around(line, ROWS) !== undefined;
  return isTextInRow || new Set(inList).size > MOST_KINDS;
}

// ---- Names

/** As in "Bold (Ctrl+B)", or "CopyCtrl+C" where only the page's style sets the two apart. */
const SHORTCUT =
  /(?<=.)[\s(]*((?:(?:ctrl|control|cmd|meta|alt|shift)\s?\+\s?|[\u2303\u2318\u2325\u21e7])+[^\s)]+)\)?$/i;

/** "Delete row 3" and "Delete row 4" are one, and so are "Filter" and "Filter (2)". */
export const keyOf = (name: string): string =>
  withoutNumbers(wordsOnly(name.replace(SHORTCUT, '').replace(/\b\d+\b/g, ' ')));

const SAME_KEYS: Record<string, string> = {
  ...{ '\u2303': 'control', ctrl: 'control', '\u2318': 'meta', cmd: 'meta', command: 'meta' },
  ...{ '\u2325': 'alt', option: 'alt', '\u21e7': 'shift', del: 'delete' },
};

export const keysOf = (keys: readonly unknown[]): string =>
  keys
    .join('+')
    .toLowerCase()
    .split(/[\s+-]+|(?<=[\u2303\u2318\u2325\u21e7])/)
    .map(key => SAME_KEYS[key] ?? key)
    .sort()
    .join('+');
