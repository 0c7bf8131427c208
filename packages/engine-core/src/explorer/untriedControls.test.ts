/*
 * Checks which controls `tellUntriedControls` names after a run, using page outlines and steps
 * written by hand. `explore` plays steps on one start page and asks twice, since controls that
 * were told are remembered on the turn. The tests that need a new outline at each step push their
 * messages themselves. Order matters throughout: a step is first noted as a use, and only then is
 * the outline that it brought read.
 */
import { expect, test } from 'vitest';
import { newExplorer } from './explorer.fixture.ts';
import { tellUntriedControls } from './untriedControls.ts';

const LEDGER = 'https://budget.test/accounts/12';
const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');
const payees = 'Kroger Shell Netflix Costco Landlord Employer Pharmacy Bakery Cinema'.split(' ');
/**
 * Many cases share this outline, and the expected list of the first test settles them: the
 * disabled "Merge cells" and the options of the calendar are not told, "✕" is told by its title,
 * and the two "Invite" entries of the guests count as one.
 */
const PAGE = `
- toolbar "Format":
  - button "B"
  - button "Italic"
  - button "Merge cells" [disabled]
  - button "format_color_fill"
  - button "Redo"
  - button "✕" [title=Clear format]
- combobox "Month":
${months.map(name => `  - option "${name}ember"`).join('\n')}
- combobox "Kind":
  - option "Form" [selected]
  - option "List"
- generic [ref=e7] [cursor=pointer]:
  - img "Funnel"
- generic [ref=e8] [cursor=pointer]: Filter
- listbox "March":
${['Mon', 'Tue', 'Wed']
  .map(
    day =>
      `  - generic:\n${months
        .slice(0, 7)
        .map(name => `    - option "${day}day in ${name}"`)
        .join('\n')}`,
  )
  .join('\n')}
- group "Repeat":
  - radio "Never" [checked]
  - radio "Weekly"
- table "Payees":
${payees.map((name, index) => `  - row "${name}":\n    - button "${name}"\n    - button "Edit" [ref=p${index}]`).join('\n')}
- table "Guests":
  - row "Ada":
    - generic [cursor=pointer]: Ada
    - generic [cursor=pointer]: Invite
  - row "Bo":
    - generic [cursor=pointer]: Bo Lee
    - generic [cursor=pointer]: Invite
- table "Rules":
  - row "Shell is petrol":
    - button "Edit" [ref=r1]
- menu "File":
  - menuitem "Export as… Ctrl+E"
  - menuitem "PrintCtrl+P"`;

/**
 * The id ties a step to the names stored for it in `namesUsed`, so both must be the same. The
 * steps carry no snapshot, which leaves the start page as the outline; reading such a step also
 * ends the time in which its controls count as just come.
 */
async function explore(steps: { name?: string; args: object; names?: string[] }[], url = LEDGER) {
  const { runtime, session, messages } = newExplorer();
  runtime.turn.startPage = { url, pageSnapshot: PAGE };
  for (const [index, { name = 'click_at', args, names = [] }] of steps.entries()) {
    const id = `m${index}`;
    runtime.loopEvidence.namesUsed.set(id, names);
    const step = { id, sessionId: session.id, role: 'system' as const, timestamp: 1, url };
    messages.push({ ...step, actionName: name, actionArgs: { ...args } });
  }
  // A page that the agent only passed.
  messages.push({
    ...{ id: 'last', sessionId: session.id, role: 'system', timestamp: 1, actionName: 'navigate' },
    ...{ url: 'https://budget.test/help', a11ySnapshotText: '- button "Print this page"' },
  });
  // Both calls share one runtime, and the second must run after the first, because it shows that
  // nothing is told twice.
  const tell = () => tellUntriedControls(runtime, session.id);
  return { told: await tell(), toldAgain: await tell() };
}

// Each step names its control in another way: by stored names, by the intent alone, by reference,
// by label, and by the keys pressed. Ctrl and P use up "Print", whose shortcut stands in the menu.
test('what stands unused on a screen of the work is told by its place, and neither data nor what was used', async () => {
  const { told, toldAgain } = await explore([
    { args: { x: 5, y: 5 }, names: ['Italic (Ctrl+I)', 'I'] },
    { args: { x: 9, y: 5, intent: 'Click the redo arrow' } },
    { args: { ref: 'p3' } },
    { name: 'type_text_at', args: { label: 'Month', text: 'Mayember' } },
    { name: 'key_combination', args: { keys: ['Control', 'p'] } },
  ]);
  // Radio and combobox rank before the menu item, and buttons come last, the lowest on the page
  // first. "Filter" still stands beside "Kind", because grouping puts all finds of a place where
  // its first one was. The options of "Kind" are missing, as the unopened list stands for them.
  expect(told).toEqual([
    'in "Repeat": "Weekly"',
    'on the page itself: "Kind", "Filter"',
    'in "File": "Export as…"',
    'in "Rules": "Edit"',
    'in "Guests": "Invite"',
    'in "Format": "Clear format"',
  ]);
  expect(toldAgain).toEqual([]);
});

test('after hundreds of steps, what was used first still counts', async () => {
  // "List" has to be used along with "Kind": once the list itself counts as used, it no longer
  // stands in for its options.
  const used = [
    'Clear format',
    'Kind',
    'List',
    'Month',
    'Filter (2)',
    'Weekly',
    'Export as…',
    'Print',
    'Italic',
    'Redo',
    'Invite',
  ];
  // The two "Edit" buttons are used by reference, because a name leads only to the place where it
  // was seen last, which here is the table of rules.
  const first = [
    ...used.map(label => ({ args: { label } })),
    { args: { ref: 'r1' } },
    { args: { ref: 'p0' } },
  ];
  // With the 13 steps before them, these make 313 uses, so the early ones count only if the whole
  // run is read.
  const later = Array.from({ length: 300 }, () => ({ args: { label: 'Filter' } }));
  expect((await explore([...first, ...later])).told).toEqual([]);
});

test('a control stays the same one below another heading, and where only a change is told', async () => {
  const { runtime, session, messages } = newExplorer();
  const month = (name: string) =>
    `- main:\n  - heading "${name}"\n  - button "week"\n  - button "Add event"\n  - button "Print"\n  - heading "Notes"`;
  const step = { sessionId: session.id, role: 'system' as const, timestamp: 1, url: LEDGER };
  const click = { ...step, actionName: 'click_at' };
  // "week" and "Add event" are each used under one heading and seen again under another, so they
  // would be told if a new heading made them new controls. "Next" matches nothing on the page.
  // That leaves "Print", told under the heading where it was seen last, whose inner quotes are
  // kept.
  messages.push(
    { ...step, id: 'm0', a11ySnapshotText: month('May') },
    { ...click, id: 'm1', actionArgs: { label: 'week' }, a11ySnapshotText: month('June') },
    { ...click, id: 'm2', actionArgs: { label: 'Add event' }, a11ySnapshotText: '- button "Add event"' },
    { ...click, id: 'm3', actionArgs: { label: 'Next' }, a11ySnapshotText: month('Sale of "July"') },
  );
  expect(await tellUntriedControls(runtime, session.id)).toEqual([`in "Sale of "July"": "Print"`]);
});

test('an option that only comes when its name is typed was used', async () => {
  const { runtime, session, messages } = newExplorer();
  const step = { sessionId: session.id, role: 'system' as const, timestamp: 1, url: LEDGER };
  const a11ySnapshotText = '- listbox:\n  - option "Lead"\n  - option "Leader"';
  // A use counts for the screen that was read before it, so the second and third step are sure to
  // count for this page, and two are needed before anything on it is told. The typed text must
  // equal the name of an option, which is why "Leader" remains.
  for (const id of ['m1', 'm2', 'm3'])
    messages.push({
      ...step,
      id,
      actionName: 'type_text_at',
      actionArgs: { text: 'Lead' },
      a11ySnapshotText,
    });
  expect(await tellUntriedControls(runtime, session.id)).toEqual(['on the page itself: "Leader"']);
});
