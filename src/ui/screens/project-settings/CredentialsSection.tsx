/*
 * Shows the credentials of a project from two sources: its own, read from the shared store, and a
 * pool kept in this component's state. ListSection starts the load of both when it mounts. A
 * removal or addition in the pool comes back through the callbacks given to TeamAccounts and
 * AddCredential. Pressing Delete on a row merely remembers the entry; the dialog that this opens
 * does the deleting when accepted.
 */
import { loginOf, otherPasswordsOf } from '@zorvanta/engine-core';
import {
  appStore,
  type CredentialEntry,
  type CredentialPool,
  credentialsAtom,
  getCredentialPool,
  loadCredentialsAction,
} from '@zorvanta/platform';
import { quoteNames } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { TIME } from '../../kit/times.ts';
import { deleteAccount } from '../../parts/account/accounts.ts';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import { AddCredential } from './AddCredential.tsx';
import { ListSection } from './ListSection.tsx';
import styles from './settings.module.css';
import { TeamAccounts } from './TeamAccounts.tsx';

/** The accounts that tests sign in with. */
export function CredentialsSection({ projectId }: { projectId: string }) {
  const credentials = useAtomValue(credentialsAtom)[projectId] ?? [];
  // Until the first load ends, the pool counts as empty and the user as not allowed to administer
  // it.
  const [pool, setPool] = useState<CredentialPool>({ items: [], canAdminister: false });
  const [toDelete, setToDelete] = useState<CredentialEntry>();
  const login = toDelete && loginOf(toDelete);
  // Worked out on each render from the remembered entry. With no entry or no login the list is
  // empty, and the dialog leaves out its sentence on other ways to sign in.
  const others = login ? otherPasswordsOf(toDelete.name, credentials) : [];
  // Both sources count: 2 own credentials and 3 in the pool make 5, and the "none yet" text needs
  // both to be empty.
  const count = credentials.length + pool.items.length;
  // Rejects when the pool can't be fetched, leaving the old one in place. The section's load
  // passes that on to ListSection, which shows it with a retry.
  const loadPool = async () => setPool(await getCredentialPool(projectId));
  // Takes the entry out locally, without another fetch, and keeps canAdminister as it was.
  const dropFromPool = (removed: string) =>
    setPool(known => ({ ...known, items: known.items.filter(({ id }) => id !== removed) }));
  return (
    <ListSection
      label="Project credentials"
      load={() => Promise.all([appStore.set(loadCredentialsAction, projectId), loadPool()])}
      count={count}
    >
      <p className={styles.hint}>
        The identity a test plan signs in with. Stored encrypted; values are never sent to AI.
      </p>
      {count === 0 && <p>No credentials yet.</p>}
      {credentials.length > 0 && (
        <ul className={styles.items}>
          {credentials.map(credential => (
            <li key={credential.id}>
              <SettingRow
                title={<span className={styles.name}>{credential.name}</span>}
                description={
                  (['', credential.name].includes(loginOf(credential))
                    ? ''
                    : `Signs in as ${loginOf(credential)} · `) +
                  `Updated ${TIME.format(credential.updatedAt)}`
                }
              >
                <Button
                  size="sm"
                  variant="ghost"
                  aria-label={`Delete ${credential.name}`}
                  onClick={() => setToDelete(credential)}
                >
                  Delete
                </Button>
              </SettingRow>
            </li>
          ))}
        </ul>
      )}
      <TeamAccounts projectId={projectId} pool={pool} onRemoved={dropFromPool} />
      <AddCredential
        projectId={projectId}
        credentials={credentials}
        pool={pool}
        // What was added is stored, whatever becomes of the list.
        onPoolChange={() => loadPool().catch(() => {})}
      />
      {toDelete && (
        <DeletionDialog
          title="Delete credential"
          onAccept={() => deleteAccount(toDelete)}
          onClose={() => setToDelete(undefined)}
        >
          {`Delete credential "${toDelete.name}"?`}
          {others.length > 0 && ` Agents can still sign in as ${login} with ${quoteNames(others)}.`}
        </DeletionDialog>
      )}
    </ListSection>
  );
}
