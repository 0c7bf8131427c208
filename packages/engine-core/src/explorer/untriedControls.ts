// What an agent has seen and never used: agents that keep such lists themselves lose many calls to it.
import type { ChatMessage } from '@zorvanta/shared-types';
import { actionsOf, INPUTS } from '../contracts/actionKinds.ts';
import { messageOf } from '../errors/errorText.ts';
import { pageKey } from '../reading/urls.ts';
import { textOf, withoutNumbers, wordsOnly } from '../reading/words.ts';
import { controlsOn, keyOf, keysOf, type SeenControl } from './seenControls.ts';
import type { Explorer } from './types.ts';

/** The most promising first: kinds, modes and options hold what the ordinary way leaves out. */
const RANKS = [
  'menuitemradio menuitemcheckbox radio switch checkbox combobox slider option',
  'menuitem tab',
  'button',
].map(roles => new Set(roles.split(' ')));
const rankOf = ({ role }: SeenControl): number => RANKS.findIndex(roles => roles.has(role));

const MOST_TOLD = 10;
/** So that one long menu does not hide all the others. */
const OF_ONE_PLACE = 3;
/** Who has done less on a screen was only passing through. */
const FEWEST_DEEDS = 2;

/** Told by the place where each is found. What was told once is not told again. `latest` are steps not stored yet. */
export async function tellUntriedControls(
  runtime: Explorer,
  sessionId: string,
  latest: readonly ChatMessage[] = [],
): Promise<string[]> {
  const { loopEvidence, turn } = runtime;
  const seen = new SeenScreens(loopEvidence.namesUsed);
  seen.read(turn.startPage?.url, turn.startPage?.pageSnapshot);
  for (const message of [...(await readSteps(runtime, sessionId)), ...latest]) {
    seen.noteUse(message);
    seen.read(message.url, message.a11ySnapshotText);
  }
  const told = choose(seen.untried().filter(({ key }) => !turn.toldControls.has(key)));
  for (const { key } of told) turn.toldControls.add(key);
  const places = Map.groupBy(told, ({ inside }) => (inside ? `in "${inside}"` : 'on the page itself'));
  return [...places].map(([place, found]) => `${place}: ${found.map(({ name }) => `"${name}"`).join(', ')}`);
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

/** Many menus open under the pointer. */
const DEEDS = actionsOf(...INPUTS, 'hover');
const KEYS = actionsOf('key');

/** Goes through a run step by step, as its agent did. */
class SeenScreens {
  readonly #namesUsed: ReadonlyMap<string, readonly string[]>;
  /** By screen and place, the latest last. */
  readonly #controls = new Map<string, SeenControl & { screen: string }>();
  /** What each reference stands for now. */
  readonly #refs = new Map<unknown, string>();
  /** Where each name was seen last. */
  readonly #names = new Map<string, string>();
  readonly #used = new Set<string>();
  readonly #pressed = new Set<string>();
  /** Lists only open when somebody types into them. */
  readonly #typed = new Set<string>();
  readonly #deeds = new Map<string, number>();
  #screen = '';
  /** Whoever has just opened a menu is about to use it. */
  #justCome = new Set<string>();

  constructor(namesUsed: ReadonlyMap<string, readonly string[]>) {
    this.#namesUsed = namesUsed;
  }

  read(url = '', outline = ''): void {
    this.#screen = withoutNumbers(pageKey(url) ?? this.#screen);
    this.#justCome = new Set();
    for (const control of controlsOn(outline)) {
      const named = this.#names.get(`${this.#screen}|${control.key}`);
      // Where only changes are told, the part in which it stands may be left out.
      const known = !control.part && named;
      // What stands above all headings is the same on every screen.
      const key = known || [control.key, ...(control.inside ? [this.#screen, control.part] : [])].join('|');
      if (!this.#controls.delete(key)) this.#justCome.add(key);
      this.#controls.set(key, { ...control, key, screen: this.#screen });
      if (control.ref) this.#refs.set(control.ref, key);
      for (const name of [control.key, `${this.#screen}|${control.key}`]) this.#names.set(name, key);
      const isTyped = control.role === 'option' && this.#typed.has(control.key);
      if (control.isChosen || isTyped) this.#used.add(key);
    }
  }

  noteUse({ id, actionName = '', actionArgs: args = {} }: ChatMessage): void {
    if (!DEEDS.has(actionName)) return;
    this.#deeds.set(this.#screen, (this.#deeds.get(this.#screen) ?? 0) + 1);
    if (KEYS.has(actionName) && Array.isArray(args.keys)) this.#pressed.add(keysOf(args.keys));
    for (const text of [args.text, args.value]) if (text) this.#typed.add(keyOf(textOf(text)));
    const byRef = this.#refs.get(args.ref);
    for (const key of byRef ? [byRef] : this.#keysNamed(id, args)) this.#used.add(key);
  }

  #keysNamed(id: string, { label, text, value, intent }: Record<string, unknown>): string[] {
    const names = [label, text, value, ...(this.#namesUsed.get(id) ?? [])].flatMap(name =>
      textOf(name).split(','),
    );
    const named = names.flatMap(name => this.#names.get(keyOf(name)) ?? []);
    if (named.length > 0 || label) return named;
    // Of an icon that the page does not name, only the agent says what it is.
    const said = ` ${withoutNumbers(wordsOnly(textOf(intent)))} `;
    return [...this.#names].flatMap(([name, key]) => (said.includes(` ${name} `) ? key : []));
  }

  /** The latest first. */
  untried(): SeenControl[] {
    const all = [...this.#controls.values()].reverse();
    const untried = all.filter(
      ({ key, screen, shortcut = '' }) =>
        !this.#used.has(key) &&
        !this.#justCome.has(key) &&
        !this.#pressed.has(shortcut) &&
        (this.#deeds.get(screen) ?? 0) >= FEWEST_DEEDS,
    );
    // A list that was never opened stands for its options.
    const lists = new Set(untried.flatMap(({ role, name }) => (role === 'combobox' ? name : [])));
    return untried.filter(({ inside }) => !lists.has(inside));
  }
}

function choose(controls: readonly SeenControl[]): SeenControl[] {
  const counts = new Map<string, number>();
  const placed = controls
    .toSorted((one, other) => rankOf(one) - rankOf(other))
    .map(control => {
      const count = counts.get(control.inside) ?? 0;
      counts.set(control.inside, count + 1);
      return { control, turn: Math.floor(count / OF_ONE_PLACE) };
    });
  return placed
    .toSorted((one, other) => one.turn - other.turn)
    .slice(0, MOST_TOLD)
    .map(({ control }) => control);
}
