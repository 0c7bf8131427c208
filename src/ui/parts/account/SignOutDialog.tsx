/*
 * Asks before signing out, and says what becomes of the chats and of changes that the cloud does
 * not have. It counts those changes first and draws nothing until the result is in. The text then
 * depends on that count and on whether the sign-out also deletes the local data. Once accepted, it
 * signs out and loads the page afresh.
 */
import {
  appStore,
  areAgentsAtWorkAtom,
  countUnsyncedChanges,
  signOut,
  signOutAndDelete,
} from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { DeletionDialog } from '../page/DeletionDialog.tsx';

/** Chats lie on this machine alone, so it says what becomes of them. To be drawn only while it is open. */
export function SignOutDialog({ deletes = false, onClose }: { deletes?: boolean; onClose: () => void }) {
  /** Null when nobody can tell. */
  const [unsynced, setUnsynced] = useState<number | null>();
  useEffect(() => void countUnsyncedChanges().then(setUnsynced), []);
  // Undefined means still counting, null means counted without a result. The dialog waits for the
  // first but opens with the second.
  if (unsynced === undefined) return null;
  return (
    <DeletionDialog
      title="Sign out"
      accept="Sign out"
      busy="Signing out..."
      onAccept={async () => {
        // Has to be over before the reload, which would cut it off.
        await (deletes ? signOutAndDelete() : signOut());
        // A reload keeps the address with its hash, so the hash is emptied first.
        location.hash = '';
        location.reload();
      }}
      onClose={onClose}
    >
      {appStore.get(areAgentsAtWorkAtom) && 'An agent is still working, and will be stopped. '}
      {deletes
        ? `Your chats, recordings and keys will be deleted from this device. ${warningOf(unsynced)}`
        : `Your chats stay on this device for when you sign in again, and nobody else sees them. ${noteOf(unsynced)} To delete them, sign out in the global settings.`}
    </DeletionDialog>
  );
}

const changes = (count: number): string => `${count} change${count === 1 ? '' : 's'}`;

/**
 * Deletion makes doubt worth telling: null gets a warning of its own, and just a certain 0 gets
 * none.
 */
function warningOf(unsynced: number | null): string {
  if (unsynced === 0) return '';
  if (unsynced === null)
    return 'There may be changes that haven’t been synced to the cloud. Sign out anyway?';
  return `You have ${changes(unsynced)} that haven't been synced to the cloud. Sign out anyway?`;
}

/**
 * Null and 0 both give nothing here, as this way of signing out leaves the data on the device.
 */
const noteOf = (unsynced: number | null): string =>
  unsynced ? `So do ${changes(unsynced)} that haven't been synced to the cloud.` : '';
