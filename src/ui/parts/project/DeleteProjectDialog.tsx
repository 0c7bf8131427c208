/*
 * Asks before a project is deleted and says what would go with it. The question stands at once
 * with an empty `loss`, and the sentence about the loss is filled in when the counts have been
 * read. Accepting runs the delete action in the shared store, and `onDeleted` follows once that
 * has finished.
 */
import {
  appStore,
  chatActivityOf,
  chatRepo,
  chatTabsOfProjectAtom,
  deleteProjectAction,
  getPlatform,
  isUsersChat,
  startingTestPlanIdsAtom,
} from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { DeletionDialog } from '../page/DeletionDialog.tsx';

interface DeleteProjectDialogProps {
  project: Pick<ProjectRecord, 'id' | 'name'>;
  onClose: () => void;
  onDeleted?: () => void;
}

export function DeleteProjectDialog({ project: { id, name }, onClose, onDeleted }: DeleteProjectDialogProps) {
  const [loss, setLoss] = useState('');
  useEffect(() => {
    // The question can be answered without it.
    describeLoss(id).then(setLoss, () => {});
  }, [id]);
  const remove = async () => {
    // Awaited so that `onDeleted` runs after the deletion, and not at all if the action throws.
    await appStore.set(deleteProjectAction, id);
    onDeleted?.();
  };
  return (
    <DeletionDialog title="Delete project" onAccept={remove} onClose={onClose}>
      {`Delete "${name}"? This cannot be undone. ${loss}`}
    </DeletionDialog>
  );
}

const AND = new Intl.ListFormat('en');

/** Empty for a project in which nothing was done. */
async function describeLoss(projectId: string): Promise<string> {
  const { testPlans, issues } = getPlatform().data;
  // The three lists are read side by side. If one of them fails, the whole description does, and
  // the dialog keeps its question without it.
  const [sessions, plans, confirmed] = await Promise.all([
    chatRepo.listSessions(projectId),
    testPlans.list({ projectId }),
    issues.list({ projectId, status: 'confirmed' }),
  ]);
  const counts = [
    [sessions.filter(isUsersChat).length, 'chat'],
    [plans.length, 'test plan'],
    [confirmed.length, 'issue'],
  ] as const;
  // Kinds with a count of zero drop out: 2 chats, 0 test plans and 1 issue give "2 chats and 1
  // issue will be deleted with it."
  const things = counts.flatMap(([count, thing]) =>
    count > 0 ? [`${count} ${thing}${count === 1 ? '' : 's'}`] : [],
  );
  const chats = appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds;
  const running = appStore.get(startingTestPlanIdsAtom);
  // Work counts in two forms: an open chat that is running, or a plan whose id is still among
  // those being started.
  const isAtWork =
    chats.some(chat => appStore.get(chatActivityOf(chat)).isRunning) ||
    plans.some(({ id }) => running.has(id));
  return [
    things.length > 0 && `${AND.format(things)} will be deleted with it.`,
    isAtWork && 'Its agents are at work and will be stopped.',
  ]
    .filter(Boolean)
    .join(' ');
}
