// What an agent has seen and never used: agents that keep such lists themselves lose many calls to it.
import { type ChatMessage, isRecord } from '@zorvanta/shared-types';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { EvidenceAction } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { interactionsIn } from '../evidence/claims/interactions.ts';
import { type OutlineNode, readOutline } from '../reading/outline.ts';
import { clipped, textOf, withoutNumbers, wordsOnly } from '../reading/words.ts';
import type { Explorer } from './types.ts';

interface SeenControl {
  /** For telling controls apart and comparing them with those that were used. */
  key: string;
  name: string;
  role: string;
  shortcut: string | undefined;
  /** What it is part of, by name. */
  inside: string | undefined;
  /** What the agent did when it showed first; empty for the page on which it began. */
  after: string;
}

/** The most promising first: kinds, modes and options hold what the ordinary way leaves out. */
const RANKS = [
  'menuitemradio menuitemcheckbox radio switch checkbox combobox slider option',
  'menuitem tab',
  'button',
].map(roles => new Set(roles.split(' ')));
const rankOf = (role: string): number => RANKS.findIndex(roles => roles.has(role));

const MOST_TOLD = 10;
/** So that one long menu does not hide all the others. */
const OF_ONE_PLACE = 3;

/** Told by the place where each is found. What was told once is not told again. */
export async function tellUntriedControls(runtime: Explorer, sessionId: string): Promise<string[]> {
  const { loopEvidence, turn } = runtime;
  const messages = await readSteps(runtime, sessionId);
  const seen = controlsIn([
    { outline: turn.startPage?.pageSnapshot ?? '', after: '' },
    ...messages.map(({ a11ySnapshotText = '', actionArgs }) => ({
      outline: a11ySnapshotText,
      after: textOf(actionArgs?.intent),
    })),
  ]);
  const isUsed = usesOf(loopEvidence.actionsOfRun, messages);
  const untried = seen.filter(control => !isUsed(control));
  const lists = new Set(untried.flatMap(({ role, name }) => (role === 'combobox' ? name : [])));
  // A list that was never opened stands for its options.
  const isMeant = ({ key, inside = '' }: SeenControl) => !lists.has(inside) && !turn.toldControls.has(key);
  const told = choose(untried.filter(isMeant));
  for (const { key } of told) turn.toldControls.add(key);
  return describe(told);
}

async function readSteps(runtime: Explorer, sessionId: string): Promise<readonly ChatMessage[]> {
  try {
    return await runtime.baseDeps.chatRepo.listMessages(sessionId);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'The controls that were seen could not be read', details);
    return [];
  }
}

// ---- What was seen

const LONGEST_NAME = 60;
const PLACES: ReadonlySet<string> = new Set(
  'menu menubar dialog toolbar tablist radiogroup group combobox listbox region form'.split(' '),
);
/** What stands so already is in use. */
const CHOSEN: Record<string, string> = {
  ...{ radio: 'checked', menuitemradio: 'checked' },
  ...{ option: 'selected', tab: 'selected' },
};

/** The latest page first. "Delete row 3" and "Delete row 4" are one. */
function controlsIn(pages: readonly { outline: string; after: string }[]): SeenControl[] {
  const controls = new Map<string, SeenControl>();
  const chosen = new Set<string>();
  for (const { outline, after } of pages) {
    // The names of what lies around a line, and of the latest heading there.
    const around: { depth: number; place: string }[] = [{ depth: -1, place: '' }];
    for (const node of readOutline(outline)) {
      while (around.at(-1)!.depth >= node.depth) around.pop();
      const inside = around.findLast(({ place }) => place)?.place;
      if (node.role === 'heading') around.at(-1)!.place = node.name;
      around.push({ depth: node.depth, place: PLACES.has(node.role) ? node.name : '' });
      if (!isTelling(node)) continue;
      const control = readControl(node);
      if (node.states.includes(CHOSEN[node.role] ?? '')) chosen.add(control.key);
      if (!controls.has(control.key)) controls.set(control.key, { ...control, inside, after });
    }
  }
  return [...controls.values()].filter(({ key }) => !chosen.has(key)).reverse();
}

/** Icons without a text are often called by their file or font, which nobody finds on the page. */
const isTelling = ({ role, name, states }: OutlineNode): boolean =>
  rankOf(role) >= 0 &&
  name.length <= LONGEST_NAME &&
  /\p{L}{3}|\p{Lo}/u.test(name) &&
  !/^\S*[_.]\S+$/.test(name) &&
  !states.some(state => /disabled$/.test(state));

/** As in "Bold (Ctrl+B)", or "CopyCtrl+C" where only the page's style sets the two apart. */
const SHORTCUT =
  /(?<=.)[\s(]*((?:(?:ctrl|control|cmd|meta|alt|shift)\s?\+\s?|[\u2303\u2318\u2325\u21e7])+[^\s)]+)\)?$/i;

function readControl({ role, name }: Pick<OutlineNode, 'role' | 'name'>) {
  const shortcut = SHORTCUT.exec(name)?.[1];
  return {
    key: keyOf(name),
    name: name.replace(SHORTCUT, ''),
    role,
    shortcut: shortcut && keysOf([shortcut]),
  };
}

const keyOf = (name: string): string => withoutNumbers(wordsOnly(name.replace(SHORTCUT, '')));

const SAME_KEYS: Record<string, string> = {
  ...{ '\u2303': 'control', ctrl: 'control', '\u2318': 'meta', cmd: 'meta', command: 'meta' },
  ...{ '\u2325': 'alt', option: 'alt', '\u21e7': 'shift', del: 'delete' },
};

const keysOf = (keys: readonly unknown[]): string =>
  keys
    .join('+')
    .toLowerCase()
    .split(/[\s+-]+|(?<=[\u2303\u2318\u2325\u21e7])/)
    .map(key => SAME_KEYS[key] ?? key)
    .sort()
    .join('+');

// ---- What was used

/** By its label, by a place on the screen or by the keyboard. */
function usesOf(
  actions: readonly EvidenceAction[],
  messages: readonly ChatMessage[],
): (control: SeenControl) => boolean {
  const interactions = interactionsIn(actions);
  const names = interactions.flatMap(({ label, clickTarget, typed = '' }) => [
    ...[label, clickTarget?.accessibleName, clickTarget?.text, clickTarget?.retargetedTo?.text],
    ...typed.split(','),
  ]);
  const used = new Set(names.map((name = '') => keyOf(name)));
  // Of an icon that the page does not name, only the agent says what it is.
  const intents = interactions
    .filter(({ label }) => !label)
    .map(({ intent = '' }) => ` ${withoutNumbers(wordsOnly(intent))} `);
  const pressed = new Set(
    messages.flatMap(({ actionName = '', actionArgs }) =>
      KEYS.has(actionName) && isRecord(actionArgs) && Array.isArray(actionArgs.keys)
        ? keysOf(actionArgs.keys)
        : [],
    ),
  );
  return ({ key, shortcut }) =>
    used.has(key) ||
    (shortcut !== undefined && pressed.has(shortcut)) ||
    intents.some(intent => intent.includes(` ${key} `));
}

const KEYS = actionsOf('key');

// ---- What is told

function choose(controls: readonly SeenControl[]): SeenControl[] {
  const counts = new Map<string, number>();
  const ranked = controls.toSorted((one, other) => rankOf(one.role) - rankOf(other.role));
  const placed = ranked.map(control => {
    const place = placeOf(control);
    const count = counts.get(place) ?? 0;
    counts.set(place, count + 1);
    return { control, turn: Math.floor(count / OF_ONE_PLACE) };
  });
  return placed
    .filter(({ control, turn }) => turn === 0 || control.role !== 'option')
    .toSorted((one, other) => one.turn - other.turn)
    .slice(0, MOST_TOLD)
    .map(({ control }) => control);
}

const LONGEST_INTENT = 80;

function placeOf({ inside, after }: SeenControl): string {
  if (inside) return `in "${clipped(inside, LONGEST_NAME)}"`;
  return after ? `after "${clipped(after, LONGEST_INTENT)}"` : 'on the page where you began';
}

function describe(controls: readonly SeenControl[]): string[] {
  const places = Map.groupBy(controls, placeOf);
  return [...places].map(([place, found]) => `${place}: ${found.map(({ name }) => `"${name}"`).join(', ')}`);
}
