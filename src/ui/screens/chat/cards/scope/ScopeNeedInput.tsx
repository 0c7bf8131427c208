/*
 * Draws the fields for one test account together with a button that stores it. The parent holds
 * all state, including whether the password is visible and whether saving is under way, and gets
 * each edit as a partial change. The outcome of `onSave` comes back the same way, so the button
 * can show it.
 */
import type { ScopeNeed } from '@zorvanta/engine-core';
import { Check, Eye, EyeOff } from 'lucide-react';
import { Button, IconButton } from '../../../../kit/Button.tsx';
import { Input } from '../../../../kit/Input.tsx';
import type { Account } from '../../../../parts/account/accounts.ts';
import styles from './ScopeNeedInput.module.css';

/**
 * The flags are optional and count as false when missing, so a plain name and secret are enough to
 * start with.
 */
export interface ScopeNeedValue extends Account {
  showSecret?: boolean;
  saving?: boolean;
  saved?: boolean;
}

export interface ScopeNeedInputProps {
  need: ScopeNeed;
  value: ScopeNeedValue;
  onChange: (changed: Partial<ScopeNeedValue>) => void;
  /** Rejects when the account was not stored. */
  onSave: (account: Account) => Promise<void>;
}

/** A test account that the scope needs. */
export function ScopeNeedInput({ need, value, onChange, onSave }: ScopeNeedInputProps) {
  const { description, nameLabel = 'Email', secretLabel = 'Password' } = need;
  // An edit to either field sets `saved` back to false, which enables the button again for the
  // changed account.
  const { showSecret = false, saving = false, saved = false } = value;
  // As with every other account, a password keeps the blanks that it has.
  const account = { name: value.name.trim(), secret: value.secret };
  // A password of blanks alone does not count as filled in, though " x " is complete and keeps
  // both blanks.
  const isComplete = account.name !== '' && account.secret.trim() !== '';

  // `saving` goes out first: it makes both fields read-only, so what is shown stays what is being
  // stored.
  const save = async () => {
    onChange({ saving: true });
    // A rejection becomes false rather than an error. `saving` is therefore cleared after a
    // failure too, and the user can try again.
    const isSaved = await onSave(account).then(
      () => true,
      () => false,
    );
    onChange({ saving: false, saved: isSaved });
  };
  return (
    <div className={styles.need}>
      {description && <p className={styles.description}>{description}</p>}
      <div className={styles.fields}>
        <Input
          aria-label={nameLabel}
          placeholder={nameLabel}
          autoComplete="off"
          spellCheck={false}
          readOnly={saving}
          value={value.name}
          onChange={event => onChange({ name: event.target.value, saved: false })}
        />
        <div className={styles.secret}>
          <Input
            type={showSecret ? 'text' : 'password'}
            aria-label={secretLabel}
            placeholder={secretLabel}
            autoComplete="new-password"
            readOnly={saving}
            value={value.secret}
            onChange={event => onChange({ secret: event.target.value, saved: false })}
          />
          <IconButton
            label={showSecret ? 'Hide password' : 'Show password'}
            size="sm"
            className={styles.eye}
            onClick={() => onChange({ showSecret: !showSecret })}
          >
            {showSecret ? <EyeOff size={16} /> : <Eye size={16} />}
          </IconButton>
        </div>
        <Button
          loading={saving}
          disabled={!isComplete || saved}
          icon={saved && <Check size={14} />}
          onClick={save}
        >
          {saving ? 'Saving…' : saved ? 'Saved' : 'Save'}
        </Button>
      </div>
    </div>
  );
}
