/*
 * Works on plans as a user does, by mouse, keyboard and clipboard, and checks that the page, the
 * sidebar and the repository agree afterwards. Most tests open a saved plan, change it as text or
 * through its buttons, and then read the stored record. Failures are staged by a spy that spoils a
 * single call of the repository and lets the next one through. The last two tests render the list
 * of steps alone, with results made by hand. Plans stay in the shared project from test to test,
 * so checks of the list look at its beginning or at names of their own.
 */
import {
  appStore,
  changeChatDraftAction,
  getPlatform,
  loadProjectTestPlansAction,
  setWebClient,
  testPlansAtom,
} from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { newAttachment } from '../../../../packages/engine-core/src/runtime/attachments.fixture.ts';
import { FakeWebService } from '../../../../packages/platform/src/records/cloud/webService.fixture.ts';
import { PlanSteps } from '../../parts/plan/PlanSteps.tsx';
import { routePaths } from '../../routePaths.ts';
import { sampleRun } from '../design/sampleRuns.ts';
import { expectAccessible, openWindow, projectId } from '../stage.fixture.tsx';
import { button, openPlan, savePlan, startPlansStage } from './plansStage.fixture.tsx';

beforeAll(startPlansStage);

test('a plan is rewritten as text, and neither leaving the page nor a full disk takes what was written', async () => {
  // The text of the editor does not show verbatimInput. It has to survive the rewriting all the
  // same, because the line of this step is left as it was.
  const typed: PlanStep = { text: 'Type the name Ann', type: 'action', verbatimInput: 'Ann' };
  const { router, path, stored } = await openPlan('Guest checkout', [
    { text: '[Save] is enabled', type: 'action' },
    typed,
  ]);
  await userEvent.click(button('Edit steps'));
  const text = page.getByRole('textbox', { name: 'Steps', exact: true });
  await expect.element(text).toHaveFocus();
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}3. Verify it{Enter}- It is saved');
  await expectAccessible();

  await router.navigate('/');
  // The editor must be gone before the return, or its old text would pass for one that was kept.
  await expect.element(text).not.toBeInTheDocument();
  await router.navigate(path);
  await expect
    .element(text)
    .toHaveValue('1. [Save] is enabled\n2. Type the name Ann\n3. Verify it\n- It is saved');

  // One save fails and the next reaches the real method. The second click on Save types nothing
  // again, so it can succeed only if the failed one left the text in place.
  vi.spyOn(getPlatform().data.testPlans, 'change').mockRejectedValueOnce(new Error('The disk is full'));
  await userEvent.click(button('Save'));
  await expect.element(page.getByText('The disk is full', { exact: false })).toBeVisible();
  await userEvent.click(button('Save'));
  // Edit steps is there again when the editor has closed, and it gets the focus that would
  // otherwise be lost with the text box.
  await expect.element(button('Edit steps')).toHaveFocus();
  // The line with a dash has become a strict criterion of the third step, and the two older steps
  // have come back exactly as they were.
  expect((await stored())?.steps).toEqual([
    { text: '[Save] is enabled', type: 'action' },
    typed,
    { text: 'Verify it', type: 'verify', criteria: [{ check: 'It is saved', strict: true }] },
  ]);

  await userEvent.click(button('Edit steps'));
  // An empty text is refused, and the refusal must not harm the plan: Cancel shows the saved steps
  // again.
  await userEvent.clear(text);
  await userEvent.click(button('Save'));
  await expect.element(page.getByText('A plan needs at least one step', { exact: false })).toBeVisible();
  await userEvent.click(button('Cancel'));
  await expect.element(page.getByText('It is saved')).toBeVisible();
});

test('a list that is pasted into a text that a step enters stays a part of it, and can be undone', async () => {
  const step: PlanStep = { text: 'Enter the text', type: 'action', verbatimInput: 'Dear\nAnn' };
  const { stored } = await openPlan('Letter', [step]);
  await userEvent.click(button('Edit steps'));
  const text = page.getByRole('textbox', { name: 'Steps', exact: true });
  await expect.element(text).toHaveFocus();
  const area = text.element() as HTMLTextAreaElement;
  const before = area.value;
  // Selects from "Dear" to the end, which is the whole value that the step enters, over both of
  // its lines.
  area.setSelectionRange(before.indexOf('Dear'), before.length);
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'To do:\n- one\n\n2. two');
  // A browser inserts nothing for a paste event that a script has made. Whatever arrives in the
  // text was put there by the page's own handling of the event.
  const paste = () =>
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  paste();
  // One Control and Z has to take back the whole paste, which works only if the page inserts it in
  // a way that the browser's undo knows.
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(text).toHaveValue(before);
  paste();
  // The caret stands behind "2. two" after the paste. ArrowUp leads to the empty line above it,
  // and Enter begins a new line there for "- three".
  await userEvent.keyboard('{ArrowUp}{Enter}- three');
  await userEvent.click(button('Save'));
  await expect.element(button('Edit steps')).toBeVisible();
  // Dashes, numbers and the empty line look like steps and criteria, yet all of it stays in the
  // one value. The plan still has a single step.
  expect((await stored())?.steps).toEqual([{ ...step, verbatimInput: 'To do:\n- one\n\n- three\n2. two' }]);
});

test('the file below a step is the one that it uploads, and the user hears of one that nobody has', async () => {
  // The path follows from the name: "cv.pdf" is stored as "chat/cv.pdf". The attachment further
  // down uses the same pattern, so the two can be compared.
  const file = (originalName: string) => ({ storedPath: `chat/${originalName}`, originalName });
  const { id, stored } = await openPlan('Application', [
    { text: 'Attach cv.pdf', type: 'action', fileAssets: [file('cv.pdf')] },
  ]);
  await userEvent.click(button('Edit steps'));
  const text = page.getByRole('textbox', { name: 'Steps', exact: true });
  await expect.element(text).toHaveValue('1. Attach cv.pdf\n   File: cv.pdf');
  const save = async (steps: string) => {
    await userEvent.fill(text, steps);
    await userEvent.click(button('Save'));
  };
  // The sentence names one file and the line below it another. The editor asks about this instead
  // of choosing one of them.
  await save('1. Attach letter.pdf\n   File: cv.pdf');
  await expect.element(page.getByText('speaks of "letter.pdf"', { exact: false })).toBeVisible();
  // Now both lines agree, but no file of that name is known yet, which is a different complaint.
  await save('1. Attach letter.pdf\n   File: letter.pdf');
  await expect.element(page.getByText('There is no file "letter.pdf"', { exact: false })).toBeVisible();
  const attached = newAttachment('letter.pdf', 'Dear', { localPath: 'chat/letter.pdf' });
  // The draft of the chat is kept under the id of the plan here. Attaching the file there is what
  // makes its name known to the editor.
  appStore.set(changeChatDraftAction, {
    sessionId: id,
    change: draft => ({ ...draft, attachments: [attached] }),
  });
  // The text is not typed again. It was right before, and the attachment alone turns the refusal
  // into a save.
  await userEvent.click(button('Save'));
  await expect.element(button('Edit steps')).toBeVisible();
  expect((await stored())?.steps[0]?.fileAssets).toEqual([file('letter.pdf')]);
});

test('the editor shows which value it will compare exactly, and that value is stored', async () => {
  const { stored } = await openPlan('Total', [{ text: 'Open the basket', type: 'action' }]);
  await userEvent.click(button('Edit steps'));
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}2. Verify it{Enter}- The total{Enter}→ €9.00');
  const readings = page.getByRole('list', { name: 'How arrows are read' });
  // The reading is shown while the text is still being written, before anything is saved.
  await expect.element(readings).toHaveTextContent('Step 2: The total — must be exactly €9.00');
  await expectAccessible();
  await userEvent.click(button('Save'));
  // The arrow is a sign for the editor and is not stored: "→ €9.00" becomes the expected value
  // "€9.00" of the criterion above it.
  const criteria = [{ check: 'The total', strict: true, expectedValue: '€9.00' }];
  await expect.poll(async () => (await stored())?.steps[1]?.criteria).toEqual(criteria);
});

test('a plan gets a label and a name by keyboard, and gives way to the list when the sidebar deletes it', async () => {
  const { router, stored } = await openPlan('Newsletter', [{ text: 'Open the shop', type: 'action' }]);
  await userEvent.click(button('Edit labels'));
  await expect.element(page.getByRole('textbox', { name: 'Search or create label' })).toHaveFocus();
  await userEvent.keyboard('Smoke');
  await expectAccessible();
  // No label "Smoke" was chosen from a list. Enter creates it and puts it on the plan in one go.
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('checkbox', { name: 'Smoke' })).toBeChecked();
  await expect.poll(async () => (await stored())?.labels).toHaveLength(1);
  await userEvent.keyboard('{Escape}');

  // The title is a button that turns into a field, and what is typed takes the place of the old
  // name.
  await userEvent.click(button('Newsletter'));
  await userEvent.keyboard('Sign-up{Enter}');
  await expect.element(page.getByTestId('sidebar-test-plan').getByText('Sign-up')).toBeVisible();
  await expectAccessible();

  await userEvent.click(button('Delete test plan "Sign-up"'));
  await userEvent.click(button('Delete'));
  // The page of a plan that no longer exists must not stay open, also when the deletion came from
  // the sidebar beside it.
  await expect.poll(() => router.state.location.pathname).toBe(routePaths.testPlans(projectId));
  expect(await stored()).toBeNull();
  expect(appStore.get(testPlansAtom)[projectId]?.map(({ title }) => title)).not.toContain('Sign-up');
});

test('a plan that a team shares says who changed it last, and its runs can be kept private', async () => {
  // With a web client the plans count as shared. It is taken away when the test ends, even if it
  // fails, so that the tests after it are without a team again.
  setWebClient(new FakeWebService());
  onTestFinished(() => setWebClient(undefined));
  const id = await savePlan('Gift wrap', [{ text: 'Open the shop', type: 'action' }]);
  const { testPlans } = getPlatform().data;
  // This goes to the repository and past the store, as a change by somebody else would. The plans
  // have to be loaded again before the page can know of it.
  await testPlans.change(id, plan => ({ ...plan, lastEditedBy: 'u-anna', lastEditedByName: ' Anna ' }));
  await appStore.set(loadProjectTestPlansAction, projectId);
  await openWindow(routePaths.testPlan(projectId, id));
  await expect.element(page.getByText('Last edited by Anna')).toBeVisible();
  const access = page.getByRole('switch', { name: 'Team access' });
  // The test has never set teamAccess, so a plan without a setting counts as open to the team.
  await expect.element(access).toBeChecked();
  await userEvent.click(access);
  await expect.element(access).not.toBeChecked();
  await expectAccessible();
  expect(await testPlans.get(id)).toMatchObject({ teamAccess: false });
});

test('what is changed in a plan that another window has deleted is not shown as saved', async () => {
  await openPlan('Gift cards', [{ text: 'Open the shop', type: 'action' }]);
  // The repository answers null when there is no plan to change. The answer is given once, for the
  // renaming below.
  vi.spyOn(getPlatform().data.testPlans, 'change').mockResolvedValueOnce(null);
  await userEvent.click(button('Gift cards'));
  await userEvent.keyboard('Vouchers{Enter}');
  await expect.element(page.getByText(/This test plan has been deleted/)).toBeVisible();
  // The old name is back, so the page does not claim a title that was never stored.
  await expect.element(button('Gift cards')).toBeVisible();
});

test('the keyboard moves a plan in the sidebar, and no plan that it does not show loses its place', async () => {
  // Saved from G to A, because the latest plan stands first: the list then begins with A and ends
  // with G.
  for (const name of ['G', 'F', 'E', 'D', 'C', 'B', 'A']) await savePlan(name, []);
  await openWindow(routePaths.testPlans(projectId));
  const list = page.getByRole('list', { name: 'Test plans' });
  // Reads the first seven entries alone, as the plans of the other tests stand below them.
  const order = () =>
    list
      .getByRole('link')
      .elements()
      .map(({ textContent }) => textContent)
      .slice(0, 7)
      .join('');
  await expect.poll(order).toBe('ABCDEFG');
  const entry = page.getByTestId('sidebar-test-plan').getByText('D', { exact: true }).element();
  // The keys act on the entry that has the focus. Each Alt and ArrowUp moves D up by one: ABCDEFG,
  // ABDCEFG, ADBCEFG.
  (entry.closest('a') as HTMLElement).focus();
  await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}');
  await expect.poll(order).toBe('ABDCEFG');
  await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}');
  await expect.poll(order).toBe('ADBCEFG');
  // Loading the plans again shows that the order was stored and did not just live in the sidebar.
  await appStore.set(loadProjectTestPlansAction, projectId);
  expect(order()).toBe('ADBCEFG');

  // A key that is held down comes again before a long list has been drawn anew.
  const last = list.getByRole('link', { name: 'G', exact: true }).element();
  const press = { key: 'ArrowUp', altKey: true, bubbles: true };
  last.dispatchEvent(new KeyboardEvent('keydown', press));
  // This lets waiting promises go on but gives the browser no time to draw, so the second key
  // meets a list that may still show the old order.
  await Promise.resolve();
  last.dispatchEvent(new KeyboardEvent('keydown', press));
  // Both ends are allowed: EGF if one press counted and GEF if both did. What may not happen is
  // that a plan disappears or that the first four change places.
  await expect.poll(order).toMatch(/^ADBC(EGF|GEF)$/);
});

test('a plan that fails is in the sidebar, however many stand before it', async () => {
  // Saved before the five others, so it stands behind all of them by age.
  const testPlanId = await savePlan('Broken for days', []);
  for (const name of ['5', '4', '3', '2', '1']) await savePlan(`Fine ${name}`, []);
  const run = sampleRun({ id: 'broken', testPlanId, projectId, createdAt: Date.now(), status: 'failed' });
  // Stored before the window opens, so the failure has to be found when the plans are loaded.
  await getPlatform().data.testPlanRuns.upsert(run);
  await openWindow(routePaths.testPlans(projectId));
  const listed = page.getByTestId('sidebar-test-plan');
  await expect.element(listed.getByText('Broken for days')).toBeVisible();
  // There are at least six plans and five places. The failing one takes one of them, and the list
  // does not grow for it.
  expect(listed.elements()).toHaveLength(5);
});

test('a run without a verdict has not skipped what it has done', async () => {
  const steps = ['Open', 'Search', 'Buy'].map((text): PlanStep => ({ text, type: 'action' }));
  const row = { status: 'skipped', synthesized: true } as const;
  // Step 1 was reached and step 2 was not, though both have the status "skipped". Step 3 has no
  // result at all and must not be counted as skipped, which leaves one such mark.
  const results = [
    { ...row, stepIndex: 1, reached: true },
    { ...row, stepIndex: 2 },
  ];
  const shown = await render(<PlanSteps steps={steps} projectId={projectId} stepResults={results} />);
  await expect.element(shown.getByRole('img', { name: 'Done, not judged' })).toBeVisible();
  expect(shown.getByRole('img', { name: 'Skipped' }).elements()).toHaveLength(1);
});

test('while a plan runs, a failed step is never ticked', async () => {
  const steps = ['Open', 'Search', 'Buy', 'Pay'].map((text): PlanStep => ({ text, type: 'action' }));
  const failed = { stepIndex: 2, status: 'failed', note: 'Nothing was found' } as const;
  const shown = await render(
    <PlanSteps steps={steps} projectId={projectId} stepResults={[failed]} activeStepIndex={3} />,
  );
  const marks = () =>
    shown
      .getByRole('img')
      .elements()
      .map(mark => mark.ariaLabel);
  // Step 1 has no result but lies before the active step 3, so it counts as done. Step 2 lies
  // before it as well and still keeps its failure. Step 4 is yet to come and has no mark, hence
  // three entries for four steps.
  expect(marks()).toEqual(['Done, not judged', 'Failed', 'Running']);
  await expect.element(shown.getByText('Nothing was found')).toBeVisible();
});
