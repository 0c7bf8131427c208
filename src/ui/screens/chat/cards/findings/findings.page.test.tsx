/*
 * Drives the findings card in a browser page and compares what it shows with the stores behind it:
 * issues, test plans, chat messages and runs. A test opens a chat on a sample conversation, then
 * acts through the card's buttons or directly on the stores, as another chat or window would. Some
 * tests unmount the page and open the chat again, to see what outlives the components. Decisions
 * are stored asynchronously, so most checks wait or poll, and the order of waiting and acting
 * matters.
 */
import { cardsOf, type FindingsMessageArgs, issueFromCard } from '@zorvanta/engine-core';
import {
  appStore,
  chatRepo,
  chatTabsOfProjectAtom,
  createTestPlanAction,
  decide,
  decisionsUnderWayAtom,
  deleteIssueAtom,
  dismissedIssuesAtom,
  getPlatform,
  issuesAtom,
  listedProjectsAtom,
  loadIssuesAction,
  resolvedIssuesAtom,
  storeRun,
  testPlansAtom,
  updateIssueStatus,
} from '@zorvanta/platform';
import type { IssueStatus } from '@zorvanta/shared-types';
import axe from 'axe-core';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { sampleRun } from '../../../design/sampleRuns.ts';
import { createProject, openChatPage } from '../../chatStage.fixture.tsx';

let projectId: string;

// The stores are shared by the whole file, so a new project for each test keeps the issues and
// plans of one out of the next.
beforeEach(async () => {
  projectId = await createProject();
});

const TOTAL = 'The total ignores the voucher';
const ZIP = 'The form takes a postcode of letters';

/**
 * With a message a new conversation is begun that ends in a findings card; without one the chat
 * that the project already has is opened again. It resolves once the card is visible, so callers
 * can look for rows at once. Rows are found by a part of their text, buttons by their exact name.
 */
async function openFindings(message?: string) {
  const { page, router } = await openChatPage(projectId, message);
  const card = page.getByRole('group', { name: 'Findings' });
  await expect.element(card).toBeVisible();
  const row = (title: string) => card.getByRole('listitem').filter({ hasText: title });
  const click = (title: string, name: string) =>
    userEvent.click(row(title).getByRole('button', { name, exact: true }));
  return { page, router, card, row, click };
}

/**
 * Reads projectId anew on each call and takes no argument, so it can be handed to expect.poll as
 * it is. A project whose issues are not in the store yet gives an empty list.
 */
const confirmed = () => appStore.get(issuesAtom)[projectId]?.map(({ title }) => title) ?? [];

test('what was decided is in the list of issues, and on the card when the chat is opened again', async () => {
  const first = await openFindings('findings');
  // As fast as a hand can: none of them may get lost.
  for (const [title, name] of [
    [TOTAL, 'Confirm'],
    [ZIP, 'Dismiss'],
  ] as const) {
    // A click on the element itself waits for nothing, so the second decision begins before the
    // first can be stored. With userEvent there would be time between them.
    (first.row(title).getByRole('button', { name, exact: true }).element() as HTMLElement).click();
  }
  await expect.element(first.row(TOTAL).getByText('Saved')).toBeVisible();
  // A dismissed issue stays out of this list, so TOTAL stands in it alone.
  await expect.poll(confirmed).toEqual([TOTAL]);
  await first.page.unmount();

  // The new card has no component state of the old one, so both decisions have to come from what
  // was stored.
  const { row, click } = await openFindings();
  await expect.element(row(TOTAL).getByText('Saved')).toBeVisible();
  await expect.element(row(ZIP).getByText('Dismissed')).toBeVisible();
  await click(TOTAL, 'Undo');
  // Undo goes away with the click. The focus has to move to the button that is there instead, or
  // someone at the keyboard would lose their place.
  await expect.element(row(TOTAL).getByRole('button', { name: 'Confirm' })).toHaveFocus();
  await expect.poll(confirmed).toEqual([]);
});

test('an issue that was confirmed elsewhere cannot be taken back here', async () => {
  const { row } = await openFindings('findings');
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  const messages = await chatRepo.listMessages(sessionId!);
  const card = messages.find(({ actionArgs }) => actionArgs?.type === 'findings')!;
  const { data } = card.actionArgs as unknown as FindingsMessageArgs;
  const issue = data.reported_issues!.find(({ title }) => title === TOTAL)!;
  // Agents note on their card what they know to be confirmed.
  await decide(card, args => ({ ...args, issueDecisions: { [issue.id]: 'confirmed' } }));
  // The issue keeps its id but belongs to another session. The card therefore shows it as saved,
  // without a way to undo what was not decided here.
  const fallbackIssue = issueFromCard(issue, { projectId, sessionId: 'another' });
  await appStore.set(updateIssueStatus, { issueId: issue.id, status: 'confirmed', fallbackIssue });
  await expect.element(row(TOTAL).getByText('Saved'), { timeout: 15_000 }).toBeVisible();
  // elements() looks at this moment and does not wait, so this must come after the wait for
  // "Saved", or it would pass before the row has changed.
  expect(row(TOTAL).getByRole('button', { name: 'Undo' }).elements()).toEqual([]);
});

test('an issue that was dismissed here, and taken back on another card, is open', async () => {
  const { card, row, click } = await openFindings('findings');
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  await click(TOTAL, 'Dismiss');
  await expect.element(row(TOTAL).getByText('Dismissed')).toBeVisible();
  const [{ data }] = cardsOf(await chatRepo.listMessages(sessionId!), 'findings') as [FindingsMessageArgs];
  const { id: issueId } = data.reported_issues!.find(({ title }) => title === TOTAL)!;
  const dismissed = () => appStore.get(dismissedIssuesAtom)[projectId];
  // The dismissal has to be in the store before it is taken back. Otherwise the change to pending
  // could come first and the dismissal would win.
  await expect.poll(dismissed).toContainEqual(expect.objectContaining({ id: issueId }));
  await appStore.set(updateIssueStatus, { issueId, status: 'pending' });
  await expect.element(row(TOTAL).getByRole('button', { name: 'Confirm' })).toBeVisible();
  // The verdict follows the issue: once it is open again, it counts against the release as before.
  await expect.element(card.getByRole('heading', { name: 'BLOCKERS FOUND' })).toBeVisible();
});

test('what the user decides in another chat, which has met the same defects, counts here', async () => {
  const { card, row } = await openFindings('findings');
  await expect.element(card.getByRole('heading', { name: 'BLOCKERS FOUND' })).toBeVisible();
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  const messages = await chatRepo.listMessages(sessionId!);
  const { data } = cardsOf(messages, 'findings')[0]!;
  // Hides the imported decide within this test. This one changes the list of issues and leaves the
  // card's message alone. The id is made different from the one on the card, so the card cannot
  // recognise the defect by its id.
  const decide = async (title: string, status: IssueStatus) => {
    const reported = data.reported_issues!.find(issue => issue.title === title)!;
    const issue = issueFromCard({ ...reported, id: `another-${title}` }, { projectId, sessionId: 'another' });
    await appStore.set(updateIssueStatus, { issueId: issue.id, status, fallbackIssue: issue });
  };
  await decide(TOTAL, 'confirmed');
  await decide(ZIP, 'dismissed');
  await expect.element(row(TOTAL).getByText('Saved')).toBeVisible();
  await expect.element(row(ZIP).getByText('Dismissed')).toBeVisible();
  // The decisions belong to the other chat, so this card may show them but not take them back.
  expect(row(TOTAL).getByRole('button', { name: 'Undo' }).elements()).toEqual([]);
  // A resolved issue no longer blocks, yet it does not clear the verdict either, since the
  // findings date from before it was resolved.
  await decide(TOTAL, 'resolved');
  await expect.element(row(TOTAL).getByText('Resolved')).toBeVisible();
  await expect.element(card.getByRole('heading', { name: 'NEEDS ATTENTION' })).toBeVisible();
});

test('what a colleague has resolved and agents meet again is news, though this window still lists it', async () => {
  const { page } = await openFindings('findings');
  const { activeSessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  const [card] = cardsOf(await chatRepo.listMessages(activeSessionId!), 'findings');
  const reported = card!.data.reported_issues!.find(({ title }) => title === TOTAL)!;
  await page.unmount();

  // From here on openFindings works in a second project. The first one was needed just to get hold
  // of an issue as agents report it.
  projectId = await createProject();
  // The list is loaded before the issue is changed behind its back, so that this window holds a
  // list that can go stale.
  await appStore.set(loadIssuesAction, projectId);
  const issue = issueFromCard({ ...reported, id: 'earlier' }, { projectId, sessionId: 'another' });
  await appStore.set(updateIssueStatus, { issueId: issue.id, status: 'confirmed', fallbackIssue: issue });
  // Goes past the store to the stored data: there the issue is resolved, while issuesAtom still
  // has it as confirmed. Setting it through updateIssueStatus would bring both in line and leave
  // nothing to test.
  await getPlatform().data.issues.change(issue.id, stored => ({
    ...stored,
    ...{ status: 'resolved', resolvedAt: Date.now() },
  }));
  const { row } = await openFindings('findings');
  // The defect was met again after it had been resolved, so it is open for a new decision and not
  // shown as saved.
  await expect.element(row(TOTAL).getByRole('button', { name: 'Confirm' })).toBeVisible();
});

test('an issue that agents elsewhere have reported shows its picture from there', async () => {
  const { row } = await openFindings('findings');
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  const messages = await chatRepo.listMessages(sessionId!);
  const card = messages.find(({ actionArgs }) => actionArgs?.type === 'findings')!;
  // The picture is carried in the URL itself, so it can be shown without a request.
  const screenshotUrl = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';
  // Changes the stored message, not the card on the screen; the open card has to pick up the new
  // data by itself.
  await decide<FindingsMessageArgs>(card, ({ data, ...args }) => {
    const reported_issues = data.reported_issues!.map(issue => ({ ...issue, screenshotUrl }));
    return { ...args, data: { ...data, reported_issues } };
  });
  await userEvent.click(row(TOTAL).getByTitle('View screenshot'));
  // Here page is the one imported from vitest/browser, as this test takes none from openFindings.
  // The dialog is looked for in the whole document, not inside the card.
  await expect.element(page.getByRole('dialog').getByRole('img').first()).toBeVisible();
});

// The spies are wrapped in functions because the table is built before the tests run. A spy made
// right there would already be in place for the others.
test.each([
  ['the list of issues', () => vi.spyOn(getPlatform().data.issues, 'upsert')],
  ['the chat', () => vi.spyOn(chatRepo, 'changeMessage')],
])('when %s cannot be stored, everything is as before, and the user is told', async (_, spyOn) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page, row, click } = await openFindings('findings');
  // The single rejection is set after the card has opened, so that the click meets it and not some
  // write made while the chat was being opened.
  const store = spyOn().mockRejectedValueOnce(new Error('full'));
  await click(TOTAL, 'Confirm');
  await expect.element(page.getByText(`Couldn't save what you decided on "${TOTAL}"`)).toBeVisible();
  await expect.element(row(TOTAL).getByRole('button', { name: 'Confirm' })).toBeVisible();
  expect(confirmed()).toEqual([]);
  // The counter has to come down after a failure too, or the decision would count as under way for
  // good.
  expect(appStore.get(decisionsUnderWayAtom)).toBe(0);
  store.mockRestore();
});

test('a decision for which the web service has to answer first is under way until it is stored', async () => {
  const { row, click } = await openFindings('findings');
  const { issues } = getPlatform().data;
  const answer = Promise.withResolvers<null>();
  // Holds back just the first call of change. The counter is still expected at 2 below, so the
  // decision on ZIP, made later, may not count as done before the one on TOTAL.
  vi.spyOn(issues, 'change').mockReturnValueOnce(answer.promise);
  await click(TOTAL, 'Confirm');
  await click(ZIP, 'Dismiss');
  // The row shows the decision at once, while its answer is still outstanding.
  await expect.element(row(TOTAL).getByText('Saved')).toBeVisible();
  expect(appStore.get(decisionsUnderWayAtom)).toBe(2);
  answer.resolve(null);
  await expect.poll(() => appStore.get(decisionsUnderWayAtom)).toBe(0);
  expect(confirmed()).toEqual([TOTAL]);
});

test('an issue that was deleted from the list can be decided on again', async () => {
  const { row, click } = await openFindings('findings');
  await click(TOTAL, 'Confirm');
  await expect.poll(confirmed).toEqual([TOTAL]);
  const [issue] = appStore.get(issuesAtom)[projectId]!;
  // With the issue gone from a list that could be read, the earlier confirmation counts no more,
  // and the row offers "Confirm" again.
  await appStore.set(deleteIssueAtom, { projectId, issueId: issue!.id });
  await expect.element(row(TOTAL).getByRole('button', { name: 'Confirm' })).toBeVisible();
});

test('a tested area is saved as a plan, which opens from there', async () => {
  const { router, row, click } = await openFindings('clean');
  await click('1. Search', 'Save test plan');
  await expect.element(row('1. Search').getByText('Saved')).toBeVisible();
  const [plan] = await getPlatform().data.testPlans.list({ projectId });
  // toMatchObject compares the length of arrays, so there must be exactly three steps. An empty
  // object accepts any step, and just the last one has its type checked.
  expect(plan).toMatchObject({ title: 'Search', steps: [{}, {}, { type: 'verify' }] });
  await click('1. Search', 'Open');
  expect(router.state.location.pathname).toContain(plan!.id);
});

test('a test in the size of a phone says so, and so does its plan', async () => {
  const { card, row, click } = await openFindings('clean');
  const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
  const messages = await chatRepo.listMessages(sessionId!);
  const message = messages.find(({ actionArgs }) => actionArgs?.type === 'findings')!;
  // Gives the first area the mobile layout in the stored message. The banner looks up the preset
  // with that key and takes its width and height, hence 390×844 below.
  await decide<FindingsMessageArgs>(message, ({ data, ...args }) => {
    const [first, ...others] = data.tested_areas;
    return { ...args, data: { ...data, tested_areas: [{ ...first!, layout: 'mobile' }, ...others] } };
  });
  await expect.element(card.getByText('Tested at 390×844: Search')).toBeVisible();
  await click('1. Search', 'Save test plan');
  await expect.element(row('1. Search').getByText('Saved')).toBeVisible();
  const [plan] = await getPlatform().data.testPlans.list({ projectId });
  // The plan has to keep the preset's key together with its measures, or it would no longer say at
  // which size the area was tested.
  expect(plan!.config).toMatchObject({ layoutPreset: 'mobile', screenWidth: 390, screenHeight: 844 });
});

test('what was confirmed stays so while the list of issues cannot be read', async () => {
  const first = await openFindings('findings');
  await first.click(TOTAL, 'Confirm');
  await expect.poll(confirmed).toEqual([TOTAL]);
  await first.page.unmount();
  // As after a restart.
  appStore.set(issuesAtom, {});
  // Resolved issues are emptied along with the others, so that nothing in memory can vouch for the
  // earlier confirmation.
  appStore.set(resolvedIssuesAtom, {});
  const list = vi.spyOn(getPlatform().data.issues, 'list').mockRejectedValue(new Error('busy'));
  // A hook restores the list even when an assertion fails, so that later tests can read issues
  // again.
  onTestFinished(() => list.mockRestore());
  const { row, click } = await openFindings();
  await click(ZIP, 'Confirm');
  // The store now knows ZIP alone. TOTAL must still show "Saved" below: its absence proves no
  // deletion as long as the list could not be read.
  await expect.poll(confirmed).toEqual([ZIP]);
  await expect.element(row(ZIP).getByText('Saved')).toBeVisible();
  await expect.element(row(TOTAL).getByText('Saved')).toBeVisible();
});

test('a saved plan counts as deleted only when all plans of the project are known', async () => {
  const first = await openFindings('clean');
  await first.click('1. Search', 'Save test plan');
  await expect.element(first.row('1. Search').getByText('Saved')).toBeVisible();
  await first.page.unmount();
  // As after a restart, where another plan is stored before the list could be read.
  appStore.set(testPlansAtom, {});
  // Without the project in this set, the plans in the store do not count as its full list.
  appStore.set(listedProjectsAtom, new Set());
  const list = vi.spyOn(getPlatform().data.testPlans, 'list').mockRejectedValue(new Error('busy'));
  onTestFinished(() => list.mockRestore());
  // Storing a plan gives the project an entry in the store that lacks the plan saved before. Taken
  // for the full list, it would turn the row to "Save again".
  await appStore.set(createTestPlanAction, { projectId, title: 'Other', steps: [] });
  const { row } = await openFindings();
  await expect.element(row('1. Search').getByText('Saved')).toBeVisible();
});

test('everything can be reached by keyboard and understood without eyes', async () => {
  const { page, card, click } = await openFindings('findings');
  await click(ZIP, 'Dismiss');
  await click('Search', 'Save test plan');
  await userEvent.click(card.getByRole('button', { name: 'Expand details' }).first());
  await expect.element(card.getByText('/api/basket/voucher', { exact: false })).toBeVisible();
  // axe judges colours as they are drawn at that moment, so text that is still fading in could be
  // reported for poor contrast.
  await expect.poll(() => document.getAnimations()).toEqual([]);
  const { violations } = await axe.run(page.container);
  // Reduced to the rule and the HTML it concerns, so that a failure names the element at once.
  expect(violations.map(({ id, nodes }) => [id, nodes.map(node => node.html)])).toEqual([]);

  // Counted from the details toggle that was clicked last: four stops lead to "Confirm" for TOTAL.
  // A control added or moved between them changes the number.
  await userEvent.keyboard('{Tab}{Tab}{Tab}{Tab}{Enter}');
  await expect.poll(confirmed).toEqual([TOTAL]);
  // No Tab comes before this Enter, so the focus must have gone to "Undo" by itself.
  await userEvent.keyboard('{Enter}');
  await expect.poll(confirmed).toEqual([]);
});

test('a card higher than the window opens at its verdict, and stays where the user decides', async () => {
  const { page, card } = await openFindings('large');
  await expect.element(card.getByRole('heading', { name: 'NEEDS ATTENTION' })).toBeInViewport();
  // It takes room from the chat.
  await expect.element(page.getByText("What's next")).toBeVisible();
  // nth counts from 0, so this is the twelfth open issue, far enough down to have others above it.
  const undecided = card.getByRole('button', { name: 'Confirm' }).nth(11);
  undecided.element().scrollIntoView({ block: 'center' });
  // Measured from the top of the window, so it changes both when the chat scrolls and when rows
  // above change their height.
  const placeOf = (button: Element) => button.closest('li')!.getBoundingClientRect().top;
  const place = placeOf(undecided.element());
  await userEvent.click(undecided);
  // The same defect stands above and below it as well, and there a line is enough from now on.
  await expect.poll(() => card.getByText('Saved').elements().length).toBeGreaterThan(1);
  // Rows above shrink to a line, which would pull this one up unless the scroll position makes up
  // for it. Zero digits allow a shift of less than half a pixel. element() throws on several
  // matches, so "Undo" must also stand on one row alone.
  expect(placeOf(card.getByRole('button', { name: 'Undo' }).element())).toBeCloseTo(place, 0);
});

// The two addresses swap roles, so that the outcome cannot hang on which of them is home.
test.each([
  ['https://shop.test', 'https://staging.shop.test'],
  ['https://staging.shop.test', 'https://shop.test'],
])(
  'a card that only a plan failing at %s has held back says so until it passes there, or is gone',
  async (home, elsewhere) => {
    const plan = { id: `${projectId}-checkout`, projectId, title: 'Checkout', steps: [] };
    await getPlatform().data.testPlans.upsert({ ...plan, createdAt: 1, updatedAt: 1 });
    const { card } = await openFindings('clean');
    const { activeSessionId: sessionId } = appStore.get(chatTabsOfProjectAtom)(projectId);
    const run = (id: string, status: 'passed' | 'failed') => {
      const place = home;
      return sampleRun({
        id: `${projectId}-${id}`,
        testPlanId: plan.id,
        projectId,
        status,
        place,
        createdAt: Date.now(),
      });
    };
    await storeRun(run('first', 'failed'));
    const messages = await chatRepo.listMessages(sessionId!);
    const message = messages.find(({ actionArgs }) => actionArgs?.type === 'findings')!;
    // Rebuilds the card as if the failing plan had held it back: the milder verdict is shown, and
    // the original one waits in once_they_pass.
    await decide<FindingsMessageArgs>(message, ({ data, ...args }) => {
      const verdict = { ...data.verdict, recommendation: 'conditional_ship' as const };
      const failing_plans = { ids: [plan.id], home, once_they_pass: data.verdict };
      return { ...args, data: { ...data, verdict, failing_plans } };
    });
    await expect.element(card.getByRole('heading', { name: 'NEEDS ATTENTION' })).toBeVisible();
    // A pass at another address says nothing about home, so the verdict must not move.
    await storeRun({ ...run('elsewhere', 'passed'), place: elsewhere });
    await expect.element(card.getByRole('heading', { name: 'NEEDS ATTENTION' })).toBeVisible();
    await storeRun(run('second', 'passed'));
    await expect.element(card.getByRole('heading', { name: 'NO BLOCKERS FOUND' })).toBeVisible();
    // The latest run at home counts: an earlier pass does not outweigh a newer failure.
    await storeRun(run('third', 'failed'));
    await expect.element(card.getByRole('heading', { name: 'NEEDS ATTENTION' })).toBeVisible();
    // An empty list, unlike a missing entry, says that the project has no plans. A plan that is
    // gone can hold nothing back, though its last run failed.
    appStore.set(testPlansAtom, all => ({ ...all, [projectId]: [] }));
    await expect.element(card.getByRole('heading', { name: 'NO BLOCKERS FOUND' })).toBeVisible();
  },
);
