/*
 * Draws one account form for each need and stores an account in the project when its form asks for
 * it. Needs and accounts belong together by place alone, so both lists must keep the same order.
 * What is typed goes up through `onChange`, while saving is handled here and its outcome returned
 * to the form.
 */
import type { ScopeNeed } from '@zorvanta/engine-core';
import { appStore, hostFailureText, showToast, trackEvent } from '@zorvanta/platform';
import { type Account, saveAccount } from '../../../../parts/account/accounts.ts';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import styles from './ScopeCheckpoint.module.css';
import { ScopeNeedInput, type ScopeNeedValue } from './ScopeNeedInput.tsx';

interface ScopeNeedsProps {
  needs: readonly ScopeNeed[];
  /** One for each need. */
  accounts: readonly ScopeNeedValue[];
  onChange: (place: number, changed: Partial<ScopeNeedValue>) => void;
}

/** Test accounts that the scope asks for. Each can be stored at once, or with the approval. */
export function ScopeNeeds({ needs, accounts, onChange }: ScopeNeedsProps) {
  const { projectId, sessionId } = useCardChat();
  const save = async (account: Account) => {
    try {
      await saveAccount(projectId, account);
    } catch (error) {
      showToast(appStore, `The account was not saved: ${hostFailureText(error)}`, { kind: 'error' });
      // Thrown again after the toast, because `ScopeNeedInput` would otherwise take the account as
      // saved.
      throw error;
    }
    const { name, secret } = account;
    // Only the lengths are reported, not the login or the password. This runs after a successful
    // save only.
    trackEvent('scope_credential_saved', sessionId, { nameLen: name.length, secretLen: secret.length });
  };
  return (
    <div className={styles.needs}>
      <h3 className={styles.heading}>Needs</h3>
      {needs.map((need, place) => (
        <ScopeNeedInput
          // biome-ignore lint/suspicious/noArrayIndexKey: two needs may be described alike.
          key={place}
          need={need}
          value={accounts[place] ?? { name: '', secret: '' }}
          onChange={changed => onChange(place, changed)}
          onSave={save}
        />
      ))}
    </div>
  );
}
