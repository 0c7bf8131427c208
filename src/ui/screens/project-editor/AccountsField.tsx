import { X } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { Button, IconButton } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { isComplete, type ProjectDraft } from './createEditedProject.ts';
import styles from './projectEditor.module.css';

interface AccountsFieldProps {
  draft: ProjectDraft;
  onChange: (changes: Partial<ProjectDraft>) => void;
}

/** The accounts that tests sign in with. */
export function AccountsField({ draft: { accounts, account }, onChange }: AccountsFieldProps) {
  const without = (name: string) => accounts.filter(other => other.name !== name);
  const add = () => {
    const name = account.name.trim();
    onChange({ accounts: [...without(name), { ...account, name }], account: { name: '', secret: '' } });
  };
  const addByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    // It would create the project.
    event.preventDefault();
    if (isComplete(account)) add();
  };
  return (
    <div className={styles.accounts}>
      <p className={styles.quiet}>Stored encrypted locally. Values never sent to AI.</p>
      {accounts.map(({ name }) => (
        <div key={name} className={styles.account}>
          {name}
          <IconButton
            size="sm"
            label={`Remove ${name}`}
            onClick={() => onChange({ accounts: without(name) })}
          >
            <X size={14} />
          </IconButton>
        </div>
      ))}
      <div className={styles.entry}>
        <Input
          aria-label="Name/username/email"
          placeholder="Name/username/email"
          autoComplete="off"
          spellCheck={false}
          value={account.name}
          onChange={({ target }) => onChange({ account: { ...account, name: target.value } })}
          onKeyDown={addByKey}
        />
        <Input
          aria-label="Secret value"
          type="password"
          autoComplete="new-password"
          placeholder="Secret value (password, seed phrase, PIN, etc.)"
          value={account.secret}
          onChange={({ target }) => onChange({ account: { ...account, secret: target.value } })}
          onKeyDown={addByKey}
        />
        <Button disabled={!isComplete(account)} onClick={add}>
          Add
        </Button>
      </div>
    </div>
  );
}
