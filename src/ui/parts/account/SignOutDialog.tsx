import { countUnsyncedChanges, signOut } from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { DeletionDialog } from '../project/DeletionDialog.tsx';

/** Chats lie on this machine alone, so it asks every time. To be drawn only while it is open. */
export function SignOutDialog({ onClose }: { onClose: () => void }) {
  /** Null when nobody can tell. */
  const [unsynced, setUnsynced] = useState<number | null>();
  useEffect(() => void countUnsyncedChanges().then(setUnsynced), []);
  if (unsynced === undefined) return null;
  return (
    <DeletionDialog
      title="Sign out"
      accept="Sign out"
      busy="Signing out..."
      onAccept={async () => {
        await signOut();
        location.hash = '';
        location.reload();
      }}
      onClose={onClose}
    >
      Your chats, recordings and keys will be deleted from this device. {warningOf(unsynced)}
    </DeletionDialog>
  );
}

function warningOf(unsynced: number | null): string {
  if (unsynced === 0) return '';
  if (unsynced === null)
    return 'There may be changes that haven’t been synced to the cloud. Sign out anyway?';
  const changes = `${unsynced} change${unsynced === 1 ? '' : 's'}`;
  return `You have ${changes} that haven't been synced to the cloud. Sign out anyway?`;
}
