import {
  createServiceKey,
  listServiceKeys,
  revokeServiceKey,
  type ServiceKey,
  type ServiceKeyList,
} from '@zorvanta/platform';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { Select } from '../../kit/Select.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { DATE } from '../../kit/times.ts';
import { useCopy } from '../../kit/useCopy.ts';
import { buildCliRunCommand } from '../../parts/cli/cliCommand.ts';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import { ListSection } from './ListSection.tsx';
import { SaveForm } from './SaveForm.tsx';
import styles from './settings.module.css';

const day = (time?: number) => (time ? DATE.format(time) : 'never');

/** Keys for machines that run plans, such as those that build the app under test. */
export function ServiceKeysSection({ projectId }: { projectId: string }) {
  const [{ items, canMintOrgKey }, setKeys] = useState<ServiceKeyList>({ items: [], canMintOrgKey: false });
  const [created, setCreated] = useState<string>();
  const [toRevoke, setToRevoke] = useState<ServiceKey>();
  const load = async () => setKeys(await listServiceKeys(projectId));
  return (
    <ListSection label="CLI Service Keys" load={load} count={items.length}>
      {items.length > 0 && (
        <ul className={styles.items}>
          {items.map(key => (
            <li key={key.id}>
              <SettingRow
                title={<span className={styles.name}>{key.name}</span>}
                description={`${key.orgOwned ? 'Org · ' : ''}Created ${day(key.createdAt)} · Last used ${day(key.lastUsedAt)}`}
              >
                <Button
                  size="sm"
                  variant="ghost"
                  aria-label={`Revoke ${key.name}`}
                  onClick={() => setToRevoke(key)}
                >
                  Revoke
                </Button>
              </SettingRow>
            </li>
          ))}
        </ul>
      )}
      {created ? (
        <NewKey value={created} onDone={() => setCreated(undefined)} />
      ) : (
        <CreateKey
          canMintOrgKey={canMintOrgKey}
          onCreate={async (name, isOrgKey) => {
            const { key } = await createServiceKey({ projectId, name, ...(isOrgKey && { orgOwned: true }) });
            setCreated(key);
            // The key can be seen only now, whatever becomes of the list.
            await load().catch(() => {});
          }}
        />
      )}
      {toRevoke && (
        <DeletionDialog
          title="Revoke service key"
          accept="Revoke"
          busy="Revoking..."
          onAccept={async () => {
            await revokeServiceKey(toRevoke.id);
            setKeys(keys => ({ ...keys, items: keys.items.filter(({ id }) => id !== toRevoke.id) }));
          }}
          onClose={() => setToRevoke(undefined)}
        >
          {`Revoke "${toRevoke.name}"? Whatever uses it can run no more plans.`}
        </DeletionDialog>
      )}
    </ListSection>
  );
}

interface CreateKeyProps {
  canMintOrgKey: boolean;
  onCreate: (name: string, isOrgKey: boolean) => Promise<void>;
}

function CreateKey({ canMintOrgKey, onCreate }: CreateKeyProps) {
  const [name, setName] = useState('');
  const [owner, setOwner] = useState<'personal' | 'org'>('personal');
  const isOrgKey = canMintOrgKey && owner === 'org';
  const create = async () => {
    await onCreate(name.trim(), isOrgKey);
    return '';
  };
  return (
    <SaveForm isLine onSave={create} canSave={name.trim() !== ''} label="Create Key">
      <Input
        aria-label="Key name"
        placeholder='Key name (e.g. "GitHub Actions")'
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      {canMintOrgKey && (
        <Select
          ariaLabel="Key ownership"
          testId="service-key-scope"
          options={[
            { value: 'personal', label: 'Personal', description: 'Owned by you' },
            { value: 'org', label: 'Org key', description: 'Owned by the org — survives you leaving' },
          ]}
          value={owner}
          onChange={setOwner}
        />
      )}
      {isOrgKey && (
        <p className={styles.hint}>
          Org keys stay valid for this project even after the person who created them leaves the organization.
        </p>
      )}
    </SaveForm>
  );
}

function NewKey({ value, onDone }: { value: string; onDone: () => void }) {
  const { isCopied, copy } = useCopy(value);
  const command = buildCliRunCommand({ key: value });
  return (
    <div className={styles.group}>
      <Notice tone="warning">Store this key now — it won't be shown again.</Notice>
      <code className={styles.code}>{value}</code>
      {command && (
        <pre className={styles.code}>
          {`${command}\n${command} --label-ids lbl_abc\n${command} --plan-id tplan_xyz`}
        </pre>
      )}
      <div className={styles.buttons}>
        <Button variant="primary" onClick={copy}>
          {isCopied ? 'Copied!' : 'Copy'}
        </Button>
        <Button onClick={onDone}>Done</Button>
      </div>
    </div>
  );
}
