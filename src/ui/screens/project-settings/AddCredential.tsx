import { nameForLogin } from '@zorvanta/engine-core';
import { type CredentialEntry, type CredentialPool, putPoolCredential } from '@zorvanta/platform';
import { accountCalled } from '@zorvanta/shared-types';
import { type ChangeEvent, useId, useState } from 'react';
import { Field, Input } from '../../kit/Input.tsx';
import { RadioGroup } from '../../kit/Toggles.tsx';
import { saveAccount } from '../../parts/account/accounts.ts';
import { useFormDraft } from '../../parts/page/useFormDraft.ts';
import { SaveForm } from './SaveForm.tsx';
import styles from './settings.module.css';

interface AddCredentialProps {
  projectId: string;
  credentials: readonly CredentialEntry[];
  pool: CredentialPool;
  onPoolChange: () => Promise<void>;
}

const OWN_HINT =
  'Add a Role when your plan signs in by one (e.g. "admin"). Leave it blank and the login itself is the name plans reference. The password field takes any secret the plan types (password, seed phrase, PIN).';
const TEAM_HINT =
  'Everyone on the project can run with these; nobody sees the password. The ROLE is the name your plans sign in with — add a second account under the same role to let two tests run at once.';

const begin = (kept: object) => ({ login: '', secret: '', role: '', ...kept });

export function AddCredential({ projectId, credentials, pool, onPoolChange }: AddCredentialProps) {
  const [scope, setScope] = useState<'personal' | 'team'>('personal');
  const [typed, setTyped, empty] = useFormDraft(
    `credential:${projectId}`,
    begin,
    ({ secret: _, ...shown }) => shown,
  );
  const rolesId = useId();
  // Whoever copies a password mostly copies the blank behind it, too.
  const [login, role, secret] = [typed.login.trim(), typed.role.trim(), typed.secret.trim()];
  const isTeam = scope === 'team';
  // An account without a role goes by its login, unless another one is called so.
  const name = accountCalled(role, credentials)?.name ?? (role || nameForLogin(login, credentials));
  const isKnown = !isTeam && credentials.some(credential => credential.name === name);
  const roles = [...pool.items, ...credentials.filter(credential => credential.login)].map(
    known => known.name,
  );

  const save = async () => {
    if (isTeam) {
      await putPoolCredential(projectId, role, login, secret);
      // The next one may well be for the same role.
      setTyped(now => (now === typed ? { login: '', secret: '', role } : now));
      await onPoolChange();
      return `Added to "${role}"`;
    }
    await saveAccount(projectId, { name: role || login, secret, ...(role && { login }) });
    empty();
    return isKnown ? `"${name}" has its new credentials` : `"${name}" saved`;
  };
  const bind = (key: keyof typeof typed) => ({
    value: typed[key],
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => setTyped({ ...typed, [key]: target.value }),
  });
  return (
    <div className={styles.add}>
      <h3 className={styles.addTitle}>Add credential</h3>
      <SaveForm
        onSave={save}
        canSave={login !== '' && secret !== '' && (!isTeam || role !== '')}
        label={isTeam ? 'Add' : 'Save'}
      >
        {(pool.canAdminister || pool.items.length > 0) && (
          <RadioGroup
            ariaLabel="Who can use it"
            options={[
              { value: 'personal', label: 'Only me' },
              { value: 'team', label: 'Whole team', disabled: !pool.canAdminister },
            ]}
            value={scope}
            onChange={setScope}
          />
        )}
        <div className={styles.columns}>
          <Field label="Login">
            {field => (
              <Input
                {...field}
                {...bind('login')}
                placeholder="e.g. anna@example.com"
                autoComplete="off"
                spellCheck={false}
              />
            )}
          </Field>
          <Field label="Password">
            {field => <Input {...field} {...bind('secret')} type="password" autoComplete="new-password" />}
          </Field>
          <Field label={isTeam ? 'Role' : 'Role (optional)'}>
            {field => (
              <Input
                {...field}
                {...bind('role')}
                placeholder="e.g. admin"
                autoComplete="off"
                spellCheck={false}
                list={rolesId}
              />
            )}
          </Field>
          <datalist id={rolesId}>
            {[...new Set(roles)].map(known => (
              <option key={known} value={known} />
            ))}
          </datalist>
        </div>
        <p className={styles.hint}>
          {isKnown &&
            `"${name}" is stored already. Saving gives it this ${role ? 'login and password' : 'password'}.`}
          {!isKnown && (isTeam ? TEAM_HINT : OWN_HINT)}
        </p>
      </SaveForm>
    </div>
  );
}
