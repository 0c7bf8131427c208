/*
 * Plays one path through the browser: the journal is filled, a new chat is opened, a proposal is
 * clicked, edited and sent, and the call that reaches the agent is checked. The entries have to be
 * stored before the page opens, because the proposals are read when the chat mounts.
 */
import {
  addJournalEntry,
  appStore,
  chatTabsOfProjectAtom,
  getAgentOrchestrator,
  getPlatform,
} from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createProject, openChatPage } from './chatStage.fixture.tsx';

/** `proposed` is what could be tested next. */
const addEntry = (projectId: string, id: string, timestamp: number, proposed?: string, issue?: string) =>
  addJournalEntry({
    ...{ id, projectId, timestamp, sessionId: 's1', turnIndex: 1, lane: '', goal: '' },
    ...{ coverage: [], entityStatesReached: [], skipped: [], proposals: [] },
    appMapDelta: { surfacesAdded: 0, entitiesAdded: 0, flowsAdded: 0, statesUpdated: 0 },
    ...(proposed && {
      smartActions: [
        { kind: 'cover_gap', entryId: id, label: proposed, why: 'Not tested yet', prompt: `${proposed} now` },
        ...(issue
          ? [
              {
                ...{ kind: 'reverify_finding' as const, entryId: id, label: issue },
                why: 'x',
                prompt: issue,
                issue,
              },
            ]
          : []),
      ],
    }),
  });

// Three entries, with timestamps 1, 2 and 3, make sure that only the middle one is offered: the
// first is older, and the last has no proposals.
test('a new chat offers what the latest test has proposed, and its agent learns what that rests on', async () => {
  const projectId = await createProject();
  await addEntry(projectId, 'older', 1, 'Test the cart');
  await addEntry(projectId, 'tested', 2, 'Test the returns', 'The total is wrong');
  // The issue has the same title as the second proposal of the entry 'tested'. Being resolved, it
  // should keep that proposal off the page, which is checked below.
  await getPlatform().data.issues.upsert({
    ...{ id: 'i', projectId, sourceSessionId: 's1', title: 'The total is wrong', status: 'resolved' },
    ...{ severity: 'high', category: 'logical', description: '', createdAt: 1, updatedAt: 1 },
  } as unknown as IssueRecord);
  // The newest entry, but without `smartActions`. It must not hide what 'tested' proposes.
  await addEntry(projectId, 'talk', 3);
  const { page } = await openChatPage(projectId);
  await userEvent.click(page.getByRole('button', { name: /Test the returns/ }));
  expect(page.getByText('Test the cart').query()).toBeNull();
  expect(page.getByText('The total is wrong').query()).toBeNull();
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toHaveFocus();
  const [sessionId = ''] = appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds;
  // The spy has to be in place before Enter is pressed, or the call would be missed.
  const send = vi.spyOn(await getAgentOrchestrator()!.getOrCreateAgent(sessionId), 'sendMessage');
  // Typed without clicking into the box first, so it also relies on the focus and on the cursor
  // standing behind the prompt.
  await userEvent.keyboard(', twice{Enter}');
  // Sending is asynchronous, hence the polling. The first argument is cut off; what remains is the
  // edited text, no attachments and the id of the entry behind the proposal.
  await expect
    .poll(() => send.mock.lastCall?.slice(1))
    .toEqual(['Test the returns now, twice', [], 'tested']);
});
