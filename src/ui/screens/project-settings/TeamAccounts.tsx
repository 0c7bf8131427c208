import { type CredentialPool, deletePoolCredential, type PooledAccount } from '@zorvanta/platform';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import styles from './settings.module.css';

interface TeamAccountsProps {
  projectId: string;
  pool: CredentialPool;
  onRemoved: (id: string) => void;
}

const nameOf = ({ login, slot }: PooledAccount) => login || `Account ${slot + 1}`;

/** The accounts that everybody on the project can run with. With several in a role, as many tests sign in at once. */
export function TeamAccounts({ projectId, pool: { items, canAdminister }, onRemoved }: TeamAccountsProps) {
  const [toRemove, setToRemove] = useState<PooledAccount>();
  return (
    <>
      {[...Map.groupBy(items, ({ name }) => name)].map(([role, accounts]) => {
        const busy = accounts.filter(account => account.busy).length;
        const count = `${accounts.length} account${accounts.length === 1 ? '' : 's'}`;
        return (
          <section key={role}>
            <h3 className={styles.role}>
              {role}{' '}
              <span className={styles.hint}>{`team · ${count}${busy ? ` · ${busy} in use` : ''}`}</span>
            </h3>
            <ul className={styles.items}>
              {accounts.map(account => (
                <li key={account.id}>
                  <SettingRow
                    title={<span className={styles.name}>{nameOf(account)}</span>}
                    description={account.busy && 'in use by a running test'}
                  >
                    {canAdminister && (
                      <Button
                        size="sm"
                        variant="ghost"
                        aria-label={`Remove ${nameOf(account)} from ${role}`}
                        onClick={() => setToRemove(account)}
                      >
                        Remove
                      </Button>
                    )}
                  </SettingRow>
                </li>
              ))}
            </ul>
          </section>
        );
      })}
      {toRemove && (
        <DeletionDialog
          title="Remove team account"
          accept="Remove"
          busy="Removing..."
          onAccept={async () => {
            await deletePoolCredential(projectId, toRemove.id);
            onRemoved(toRemove.id);
          }}
          onClose={() => setToRemove(undefined)}
        >
          {`Remove ${nameOf(toRemove)} from "${toRemove.name}"?`}
        </DeletionDialog>
      )}
    </>
  );
}
