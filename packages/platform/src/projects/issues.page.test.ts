// Several chats meet one defect, and each files it. The user decides on it once.
import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { decideOnIssue } from '../chats/messages/decisions.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { issuesAtom, loadIssuesAction, updateIssueStatus } from './issues.ts';

const projectId = 'p1';
/**
 * The description is built from the title, so issues with the same title count as one defect here
 * and another title makes another defect.
 */
const issue = (id: string, title: string, status: IssueStatus): IssueRecord => ({
  ...{ id, projectId, status, title, description: `${title}, on every page.`, severity: 'high' },
  ...{ category: 'logical', confidence: 1, reproSteps: [], hasScreenshot: false, detectedAt: 1 },
  ...{ url: 'https://shop.test/cart', detectedInSessionId: id, createdAt: 1, updatedAt: 1 },
});

beforeAll(async () => {
  await startPlatform();
});
beforeEach(async () => {
  const { issues } = getPlatform().data;
  for (const { id } of await issues.list({ projectId })) await issues.delete(id);
  // Without an entry for the project, isShownAsStored takes the lists as never read and objects to
  // nothing. Tests that need its check run loadIssuesAction first.
  appStore.set(issuesAtom, {});
});

/**
 * Reads the stored records instead of the atoms, because drafts and pending issues are in no list.
 */
const statuses = async () => {
  const stored = await getPlatform().data.issues.list({ projectId });
  return Object.fromEntries(stored.map(({ id, status }) => [id, status]));
};

// A row gives the status of “known” before, the decision on “again”, and what is stored for both
// afterwards. In the first row “known” is confirmed already, so settleCopiesAction turns the newly
// confirmed “again” to pending. In the second “known” was dismissed, so “again” stays confirmed
// and “known” becomes pending.
test.each<[string, IssueStatus, IssueStatus, object]>([
  ['confirmed: the list has it once', 'confirmed', 'confirmed', { known: 'confirmed', again: 'pending' }],
  ['confirmed after all', 'dismissed', 'confirmed', { known: 'pending', again: 'confirmed' }],
  ['dismissed', 'confirmed', 'dismissed', { known: 'dismissed', again: 'dismissed' }],
  ['resolved', 'confirmed', 'resolved', { known: 'resolved', again: 'resolved' }],
  ['judged where nobody has before', 'draft', 'confirmed', { known: 'draft', again: 'confirmed' }],
])('what another chat knows is %s', async (_, before, decision, after) => {
  const { issues } = getPlatform().data;
  await issues.upsert(issue('known', 'The total is wrong', before));
  await issues.upsert(issue('again', 'The total is wrong', 'draft'));
  await issues.upsert(issue('other', 'The menu covers the price', 'confirmed'));
  await appStore.set(updateIssueStatus, { issueId: 'again', status: decision });
  expect(await statuses()).toEqual({ ...after, other: 'confirmed' });
});

test.each<IssueStatus>(['confirmed', 'draft'])(
  'what somebody else has decided on a %s issue since is seen before it is decided anew',
  async before => {
    const { issues } = getPlatform().data;
    await issues.upsert(issue('known', 'The total is wrong', before));
    await appStore.set(loadIssuesAction, projectId);
    // Written straight to the repository, so the lists in appStore still show what was loaded
    // before.
    await issues.upsert(issue('known', 'The total is wrong', 'dismissed'));
    const resolve = () => appStore.set(updateIssueStatus, { issueId: 'known', status: 'resolved' });
    await expect(resolve()).rejects.toThrow('dismissed');
    expect(await statuses()).toEqual({ known: 'dismissed' });
    expect(appStore.get(issuesAtom)[projectId]).toEqual([]);
    // The rejected attempt has put the stored issue into the dismissed list. List and record agree
    // now, so the same decision passes.
    await resolve();
    expect(await statuses()).toEqual({ known: 'resolved' });
  },
);

test('whoever dismisses a defect takes it from nobody who has confirmed it in another chat meanwhile', async () => {
  const { issues } = getPlatform().data;
  await issues.upsert(issue('theirs', 'The total is wrong', 'draft'));
  await issues.upsert(issue('own', 'The total is wrong', 'draft'));
  await appStore.set(loadIssuesAction, projectId);
  await issues.upsert(issue('theirs', 'The total is wrong', 'confirmed'));
  const dismiss = () => appStore.set(updateIssueStatus, { issueId: 'own', status: 'dismissed' });
  await dismiss();
  // “own” is stored as dismissed first. Settling then meets “theirs”, confirmed but not yet shown
  // as such, so it leaves that one alone, lists it and turns “own” to pending.
  expect(await statuses()).toEqual({ theirs: 'confirmed', own: 'pending' });
  expect(appStore.get(issuesAtom)[projectId]).toMatchObject([{ id: 'theirs' }]);
  // By now the list shows “theirs” as confirmed, so dismissing it along with “own” takes nobody by
  // surprise.
  await dismiss();
  expect(await statuses()).toEqual({ theirs: 'dismissed', own: 'dismissed' });
});

test.each<[IssueStatus, 'confirmed' | 'dismissed']>([
  ['draft', 'confirmed'],
  ['confirmed', 'dismissed'],
])('a decision on a %s issue is safe before a slow service has told of all others', async (before, now) => {
  const { issues } = getPlatform().data;
  const known = issue('known', 'The total is wrong', before);
  await issues.upsert(known);
  const card = { id: `card-${now}`, sessionId: 'chat', role: 'model', timestamp: 1 } as const;
  await chatRepo.addMessage(card);
  const answer = Promise.withResolvers<IssueRecord[]>();
  // The promise stays open during the decision. If decideOnIssue waited for the other issues to be
  // listed, the test would hang here.
  const listing = vi.spyOn(issues, 'list').mockReturnValue(answer.promise);
  await decideOnIssue(card, known, { now });
  // statuses() needs the real list as well.
  listing.mockRestore();
  expect(await statuses()).toEqual({ known: now });
  const stored = (await chatRepo.listMessages('chat')).find(({ id }) => id === card.id);
  expect(stored?.actionArgs).toMatchObject({ issueDecisions: { known: now } });
  // A settleCopies that still waits for this answer holds the lock of the project's issues, which
  // decisions in the next test need too.
  answer.resolve([]);
});

test('of one defect that is confirmed in two chats at once, one issue stays in the list', async () => {
  const { issues } = getPlatform().data;
  await issues.upsert(issue('one', 'The total is wrong', 'draft'));
  await issues.upsert(issue('other', 'The total is wrong', 'draft'));
  const confirm = (issueId: string) => appStore.set(updateIssueStatus, { issueId, status: 'confirmed' });
  await Promise.all([confirm('one'), confirm('other')]);
  // Which of the two wins depends on who gets the lock first, so only the sorted statuses are
  // compared.
  expect(Object.values(await statuses()).sort()).toEqual(['confirmed', 'pending']);
});
