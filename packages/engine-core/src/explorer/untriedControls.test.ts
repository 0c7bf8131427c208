import { expect, test } from 'vitest';
import type { EvidenceAction } from '../contracts/loop.ts';
import { newExplorer } from './explorer.fixture.ts';
import { tellUntriedControls } from './untriedControls.ts';

const FIRST_PAGE = `
- toolbar "Format":
  - button "B"
  - button "Italic"
  - button "Merge cells" [disabled]
  - button "format_color_fill"
  - button "Insert picture"
  - button "Redo"
- combobox "Kind":
  - option "Form" [selected]
  - option "List"
- button "Print preview"
- heading "Paper"
- combobox "Size":
  - option "Small" [selected]
  - option "Large"
- group "Repeat":
  - radio "Never" [checked]
  - radio "Daily"
  - radio "Weekly"
- button "Open file 3"
- button "Open file 4"`;
const MENU = `
- menu "File":
  - menuitem "Export as… Ctrl+E"
  - menuitem "PrintCtrl+P"
  - menuitem "Close all"`;

const clicked = (accessibleName: string, text = accessibleName) => ({
  clickTarget: { tag: 'button', role: '', text, accessibleName, disabled: false },
});

async function explore(uses: Partial<EvidenceAction>[]) {
  const { runtime, session, messages } = newExplorer();
  const step = { sessionId: session.id, role: 'system' as const, timestamp: 1 };
  runtime.turn.startPage = { pageSnapshot: FIRST_PAGE } as never;
  messages.push(
    { ...step, id: 'm1', actionArgs: { intent: 'Open the menu' }, a11ySnapshotText: MENU },
    { ...step, id: 'm2', actionName: 'key_combination', actionArgs: { keys: ['Control', 'p'] } },
    {
      ...{ ...step, id: 'm3', actionArgs: { intent: 'Right-click the row' } },
      a11ySnapshotText: '- menuitem "Hide row"\n- button "Italic"\n- radio "Never"',
    },
  );
  runtime.loopEvidence.actionsOfRun = uses.map(use => ({
    ...{ timestamp: 1, toolName: 'click_at', changes: [] },
    ...use,
  }));
  const tell = () => tellUntriedControls(runtime, session.id);
  return { told: await tell(), toldAgain: await tell() };
}

test('what was used by label, place, keyboard or as a value counts, and the rest is told where it is', async () => {
  const { told, toldAgain } = await explore([
    { label: 'Kind', typed: 'Board' },
    clicked('Italic (Ctrl+I)', 'I'),
    { ...clicked(''), intent: 'Click the redo arrow' },
    { label: 'Open file 3' },
    { label: 'Export as…' },
  ]);
  expect(told).toEqual([
    'in "Repeat": "Weekly", "Daily"',
    'in "Paper": "Size"',
    'in "Kind": "List"',
    'after "Right-click the row": "Hide row"',
    'in "File": "Close all"',
    'on the page where you began: "Print preview"',
    'in "Format": "Insert picture"',
  ]);
  expect(toldAgain).toEqual([]);
});
