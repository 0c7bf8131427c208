/*
 * Redraws a small table at random and checks that a reference from an earlier outline still
 * resolves to what it stood for then, or to nothing. The page marks its elements with the record
 * they belong to, `look` pairs references with those marks, and `find` reads the mark of whatever
 * a reference resolves to now. The tests share one session and its page, so they rely on running
 * one after another.
 */
import { beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { resolveTarget } from './resolveTarget.ts';

const { service, openSession } = openAgentBrowser();
const { sessionId, act } = openSession();
let session: BrowserSession;

beforeAll(async () => {
  await act('screenshot');
  session = service.browserOf(sessionId)!;
});

const NAMES = 'Ann Bo Cy Dee Eve Flo Gus Hal Ida Jo Kay Leo Mia Ned Ola Pia Quin Rob Sue Tom'.split(' ');

interface Row {
  id: number;
  name: string;
  count: number;
}

/** Runs in the page. Like frameworks, it keeps the elements of a record or those of a place, or makes all anew. */
const draw = ({ rows, keeps }: { rows: Row[]; keeps: string }) => {
  const table = document.querySelector('table') ?? document.body.appendChild(document.createElement('table'));
  // Emptying the table first makes the lookup by id below find nothing, so every row is built from
  // scratch.
  if (keeps === 'nothing') table.replaceChildren();
  const shown = rows.map(({ id, name, count }, index) => {
    // Record 3 in the second place gets k3 when records keep their elements, else k1. By place, a
    // row that showed one record is thus rewritten to show another.
    const key = `k${keeps === 'records' ? id : index}`;
    const row = document.getElementById(key) ?? document.createElement('tr');
    if (!row.id)
      row.innerHTML = '<td><td><td><input type=checkbox><td><button>Edit</button><button>Sell</button>';
    row.id = key;
    for (const [cell, text] of [name, String(count)].entries())
      if (row.children[cell]!.textContent !== text) row.children[cell]!.textContent = text;
    for (const part of [row, ...row.querySelectorAll('*')])
      (part as HTMLElement).dataset.of =
        `${name} ${part.localName === 'button' ? part.textContent : part.localName}`;
    return row;
  });
  table.replaceChildren(...shown);
};

const find = async (args: { ref: string; label?: string }): Promise<string | undefined> => {
  const { element } = await resolveTarget({ session, action: 'click_at', args }, 'click');
  return element?.evaluate(each => (each as HTMLElement).dataset.of);
};

const look = async (goesOn: boolean) => {
  const { aiSnapshot = '' } = await act('snapshot', { intent: 'Look', goesOn });
  // With `goesOn` set, no new answer begins and the map stays empty, so the caller keeps its
  // earlier meanings.
  if (!goesOn) session.view.outlines.beginAnswer();
  const found = new Map<string, string>();
  for (const [, ref] of aiSnapshot.matchAll(/\[ref=(\w+)\]/g)) {
    const what = goesOn ? undefined : await find({ ref: ref! });
    if (what) found.set(ref!, what);
  }
  return found;
};

test.each([
  { keeps: 'places', isOneAnswer: true },
  { keeps: 'places', isUnseen: true },
  { keeps: 'records' },
  { keeps: 'nothing' },
  { keeps: 'nothing', isUnseen: true },
])('a reference means what the agent has read, or nothing: %j', async ({ keeps, isOneAnswer, isUnseen }) => {
  let seed = 7;
  const below = (limit: number) => {
    // A fixed seed makes each run repeat the same changes: 7 becomes 337897, so the first row,
    // Ann, gets the count 1.
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  let made = 0;
  const make = (): Row => ({ id: made, name: NAMES[made++]!, count: below(4) });
  let all = Array.from({ length: 6 }, make);
  let [from, size] = [0, 4];
  const changes = [
    () => (all = all.toReversed()),
    () => (all = all.toSorted((one, other) => one.count - other.count)),
    () => (all = all.toSpliced(below(all.length), 0, make())),
    () => (all = all.toSpliced(below(all.length), 1)),
    () => (all = all.map(row => ({ ...row, count: row.count + 1 }))),
    () => (from = from === 0 ? 2 : 0),
    () => (size = size === 4 ? 1 : 4),
  ];
  const show = () => session.page.evaluate(draw, { rows: all.slice(from, from + size), keeps });
  await session.page.goto('about:blank');
  await show();
  const known = await look(false);
  let reached = 0;
  for (let round = 0; round < 8; round += 1) {
    changes[below(changes.length)]!();
    await show();
    if (!isUnseen) for (const [ref, what] of await look(isOneAnswer === true)) known.set(ref, what);
    for (const [ref, what] of known) {
      const found = await find({ ref });
      expect([undefined, what]).toContain(found);
      if (found) reached += 1;
      // A row also narrows a label: with "Ann tr" read, the label Sell may reach only "Ann Sell".
      if (!what.endsWith(' tr')) continue;
      expect([undefined, what.replace('tr', 'Sell')]).toContain(await find({ ref, label: 'Sell' }));
    }
  }
  // Finding nothing passes each check above, so this makes sure that enough references still led
  // somewhere.
  expect(reached).toBeGreaterThan(5);
});
