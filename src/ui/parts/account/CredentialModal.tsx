/*
 * Asks for a login and a secret and stores them for a project through the platform's store. `save`
 * checks the input, waits for the store, and only then closes the dialog and tells the caller.
 * When storing fails, the dialog stays open with the typed values and a message, which the next
 * change in either field clears.
 */
import { appStore, type CredentialEntry, hostFailureText, saveCredentialAction } from '@zorvanta/platform';
import { type ChangeEvent, type FormEvent, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';
import styles from './CredentialModal.module.css';

export interface CredentialModalProps {
  /**
   * When empty, saving stops with a message before anything reaches the store.
   */
  projectId: string;
  title?: string;
  description?: string;
  /** What a plan calls the account; by itself it goes by its login. */
  role?: string;
  onClose: () => void;
  /** After `onClose`. */
  onSaved?: (account: { name: string; secret: string }) => void | Promise<void>;
}

/** Stores a test account with the project. To be drawn only while it is open: then nothing of it stays in memory. */
export function CredentialModal({
  projectId,
  title = 'Add credential',
  description = "Saved to this project's credentials and used by the agent during sign-up and login. Values never appear in chat. Same fields as the credentials input in Project Settings.",
  role,
  onClose,
  onSaved,
}: CredentialModalProps) {
  const [login, setLogin] = useState('');
  const [password, setPassword] = useState('');
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const ownName = login.trim();
  // Without a login there is no name, even if a role is given, and so nothing to save. With the
  // role "buyer" and the login "anna" the name is "buyer" and the login is stored beside it;
  // without a role the name is "anna".
  const name = ownName && (role ?? ownName);
  // Whoever copies a password mostly copies the blank behind it, too.
  const secret = password.trim();

  const save = async (event: FormEvent) => {
    event.preventDefault();
    // `isSaving` keeps a second submit from storing the account twice.
    if (!name || !secret || isSaving) return;
    if (!projectId) return setError('Project id missing — cannot save credential.');
    setSaving(true);
    setError('');
    let stored: CredentialEntry;
    try {
      stored = await appStore.set(saveCredentialAction, {
        projectId,
        name,
        secret,
        ...(role && { login: ownName }),
      });
    } catch (cause) {
      // Makes the fields writable and the dialog closable again for another try.
      setSaving(false);
      return setError(hostFailureText(cause) || 'Failed to save credential');
    }
    // Comes before `onSaved`, so a slow caller does not hold the dialog open.
    onClose();
    try {
      await onSaved?.({ name: stored.name, secret });
    } catch (cause) {
      // The account is already stored and the dialog closed, so a failure of the caller is logged
      // and not shown as a failure to save.
      console.error('[CredentialModal] onSaved failed:', cause);
    }
  };

  // Gives both inputs the same behaviour; `change` is the setter of the one field.
  const fieldOf = (change: (text: string) => void) => ({
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => {
      change(target.value);
      setError('');
    },
    // Not disabled, or the keyboard would have lost its place when the store fails.
    readOnly: isSaving,
  });
  return (
    <Modal open title={title} maxWidth={440} onClose={isSaving ? undefined : onClose}>
      <p>{description}</p>
      <form className={styles.form} onSubmit={save}>
        <Input
          aria-label="Login"
          placeholder="Name / username / email"
          autoComplete="off"
          spellCheck={false}
          value={login}
          {...fieldOf(setLogin)}
        />
        <Input
          aria-label="Secret"
          type="password"
          placeholder="Secret value (password, PIN, etc.)"
          autoComplete="new-password"
          value={password}
          {...fieldOf(setPassword)}
        />
        {error && <Notice tone="danger">{error}</Notice>}
        <ModalActions>
          <Button disabled={isSaving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" loading={isSaving} disabled={!name || !secret}>
            {isSaving ? 'Saving…' : 'Save'}
          </Button>
        </ModalActions>
      </form>
    </Modal>
  );
}
