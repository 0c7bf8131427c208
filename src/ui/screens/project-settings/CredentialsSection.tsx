import {
  appStore,
  type CredentialEntry,
  credentialsAtom,
  loadCredentialsAction,
  showToast,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useId, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Field, Input } from '../../kit/Input.tsx';
import { QuestionDialog } from '../../kit/QuestionDialog.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { TIME } from '../../kit/times.ts';
import { deleteAccount, saveAccount } from '../../parts/account/accounts.ts';
import { ListSection } from './ListSection.tsx';
import { SaveForm } from './SaveForm.tsx';
import styles from './settings.module.css';

/** The accounts that tests sign in with. */
export function CredentialsSection({ projectId }: { projectId: string }) {
  const credentials = useAtomValue(credentialsAtom)[projectId] ?? [];
  const [toDelete, setToDelete] = useState<CredentialEntry>();
  const remove = async (credential: CredentialEntry) => {
    try {
      await deleteAccount(credential);
    } catch {
      showToast(appStore, `Couldn't delete "${credential.name}". Please try again.`, { kind: 'error' });
    }
  };
  return (
    <ListSection
      label="Project credentials"
      load={() => appStore.set(loadCredentialsAction, projectId)}
      count={credentials.length}
    >
      <p className={styles.hint}>
        The identity a test plan signs in with. Stored encrypted; values are never sent to AI.
      </p>
      {credentials.length === 0 ? (
        <p>No credentials yet.</p>
      ) : (
        <ul className={styles.items}>
          {credentials.map(credential => (
            <li key={credential.id}>
              <SettingRow
                title={<span className={styles.name}>{credential.name}</span>}
                description={
                  (credential.login ? `Signs in as ${credential.login} · ` : '') +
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
      <AddCredential projectId={projectId} credentials={credentials} />
      {toDelete && (
        <QuestionDialog
          title="Delete credential"
          text={`Delete credential "${toDelete.name}"?`}
          accept="Delete"
          isDangerous
          onAnswer={accepted => {
            if (accepted) void remove(toDelete);
            setToDelete(undefined);
          }}
        />
      )}
    </ListSection>
  );
}

interface AddCredentialProps {
  projectId: string;
  credentials: readonly CredentialEntry[];
}

function AddCredential({ projectId, credentials }: AddCredentialProps) {
  const [login, setLogin] = useState('');
  const [secret, setSecret] = useState('');
  const [role, setRole] = useState('');
  const rolesId = useId();
  const ownLogin = login.trim();
  const name = role.trim() || ownLogin;
  const isKnown = credentials.some(credential => credential.name === name);

  const save = async () => {
    await saveAccount(projectId, { name, secret, ...(role.trim() && { login: ownLogin }) });
    setLogin('');
    setSecret('');
    setRole('');
    return isKnown ? `"${name}" has its new credentials` : `"${name}" saved`;
  };
  return (
    <div className={styles.add}>
      <h3 className={styles.addTitle}>Add credential</h3>
      <SaveForm onSave={save} canSave={ownLogin !== '' && secret.trim() !== ''}>
        <div className={styles.columns}>
          <Field label="Login">
            {field => (
              <Input
                {...field}
                placeholder="e.g. anna@example.com"
                autoComplete="off"
                spellCheck={false}
                value={login}
                onChange={({ target }) => setLogin(target.value)}
              />
            )}
          </Field>
          <Field label="Password">
            {field => (
              <Input
                {...field}
                type="password"
                autoComplete="new-password"
                value={secret}
                onChange={({ target }) => setSecret(target.value)}
              />
            )}
          </Field>
          <Field label="Role (optional)">
            {field => (
              <Input
                {...field}
                placeholder="e.g. admin"
                autoComplete="off"
                spellCheck={false}
                list={rolesId}
                value={role}
                onChange={({ target }) => setRole(target.value)}
              />
            )}
          </Field>
          <datalist id={rolesId}>
            {credentials.map(
              ({ id, name: known, login: knownLogin }) => knownLogin && <option key={id} value={known} />,
            )}
          </datalist>
        </div>
        <p className={styles.hint}>
          {isKnown
            ? `"${name}" is stored already. Saving gives it this login and password.`
            : 'Add a Role when your plan signs in by one (e.g. "admin"). Leave it blank and the login itself is the name plans reference. The password field takes any secret the plan types (password, seed phrase, PIN).'}
        </p>
      </SaveForm>
    </div>
  );
}
