import { hostFailureText, usePlatform } from '@zorvanta/platform';
import { type FormEvent, useState } from 'react';
import { useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Field, Input, TextArea } from '../../kit/Input.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { Select } from '../../kit/Select.tsx';
import { DownloadDesktop } from '../../parts/account/DownloadDesktop.tsx';
import { MobileTarget } from '../../parts/devices/MobileTarget.tsx';
import { NEW_MOBILE_CONFIG } from '../../parts/devices/mobileConfig.ts';
import { useFormDraft } from '../../parts/page/useFormDraft.ts';
import {
  DEFAULT_VIEWPORT_PRESET,
  VIEWPORT_PRESETS,
  viewportLabel,
} from '../../parts/project/viewportPresets.ts';
import { readTargetUrl } from '../../parts/start/targetUrl.ts';
import { routePaths } from '../../routePaths.ts';
import { AccountsField } from './AccountsField.tsx';
import { createEditedProject, type ProjectDraft } from './createEditedProject.ts';
import styles from './projectEditor.module.css';

export const PROJECT_FORM = 'project';

/** Passwords are for the host alone, those in an address as well. A name is left, which shows that they are missing. */
function withoutSecrets({ accounts, account, address, ...others }: ProjectDraft): Partial<ProjectDraft> {
  const target = readTargetUrl(address);
  const isSecret = 'refusal' in target || target.signIn;
  const name = account.name || (accounts.at(-1)?.name ?? '');
  return { ...others, account: { name, secret: '' }, address: isSecret ? '' : address };
}

/** A new project with all its settings. */
export function ProjectForm({ initialAddress }: { initialAddress: string }) {
  const navigate = useNavigate();
  const begin = (kept: Partial<ProjectDraft>): ProjectDraft => ({
    name: '',
    targetType: 'web',
    layoutPreset: DEFAULT_VIEWPORT_PRESET,
    mobileConfig: NEW_MOBILE_CONFIG,
    accounts: [],
    account: { name: '', secret: '' },
    knowledge: '',
    ...kept,
    address: initialAddress || (kept.address ?? ''),
  });
  const [draft, setDraft, empty] = useFormDraft(PROJECT_FORM, begin, withoutSecrets);
  const [isCreating, setCreating] = useState(false);
  const [failure, setFailure] = useState<string>();
  const change = (changes: Partial<ProjectDraft>) => setDraft(before => ({ ...before, ...changes }));

  const create = async (event: FormEvent) => {
    event.preventDefault();
    if (isCreating) return;
    setFailure(undefined);
    setCreating(true);
    try {
      const { id } = await createEditedProject(draft);
      empty();
      await navigate(routePaths.projectAssistant(id));
    } catch (error) {
      setFailure(hostFailureText(error));
      setCreating(false);
    }
  };
  return (
    <form className={styles.form} onSubmit={create} noValidate aria-labelledby="new-project">
      <div>
        <h2 id="new-project" className={styles.heading}>
          New project
        </h2>
        <p className={styles.quiet}>Set up your project to start testing</p>
      </div>
      <TargetType value={draft.targetType} onChange={targetType => change({ targetType })} />
      <Field label="Project name">
        {field => (
          <Input
            {...field}
            autoFocus
            placeholder="My awesome app"
            value={draft.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        )}
      </Field>
      {draft.targetType === 'mobile' ? (
        <MobileTarget
          config={draft.mobileConfig}
          onChange={changes =>
            setDraft(before => ({ ...before, mobileConfig: { ...before.mobileConfig, ...changes } }))
          }
          onAppFound={app =>
            setDraft(before => ({ ...before, name: before.name.trim() ? before.name : app }))
          }
        />
      ) : (
        <WebTarget draft={draft} onChange={change} />
      )}
      <CollapsibleSection
        label="Credentials (optional)"
        collapsible
        defaultExpanded={draft.account.name !== ''}
      >
        <AccountsField draft={draft} onChange={change} />
      </CollapsibleSection>
      <CollapsibleSection
        label="Project memory (optional)"
        collapsible
        defaultExpanded={draft.knowledge !== ''}
      >
        <Field
          label="Memory"
          hint="High-signal context injected into every agent prompt. Add login URLs, known issues, or app-specific notes."
        >
          {field => (
            <TextArea
              {...field}
              placeholder="e.g. Login page is at /auth/login. Use test account credentials."
              value={draft.knowledge}
              onChange={({ target }) => change({ knowledge: target.value })}
            />
          )}
        </Field>
      </CollapsibleSection>
      {failure && (
        <Notice tone="danger" title="The project could not be created">
          {failure}
        </Notice>
      )}
      <Button type="submit" variant="primary" className={styles.create} loading={isCreating}>
        {isCreating ? 'Creating…' : 'Create project'}
      </Button>
    </form>
  );
}

interface TargetTypeProps {
  value: ProjectDraft['targetType'];
  onChange: (value: ProjectDraft['targetType']) => void;
}

/** An ordinary browser reaches no phone, and says who does. */
function TargetType({ value, onChange }: TargetTypeProps) {
  const { mobileAutomation } = usePlatform().capabilities;
  const [isRefused, setRefused] = useState(false);
  return (
    <Field label="Target type">
      {({ id }) => (
        <>
          <Select
            id={id}
            options={[
              { value: 'web', label: 'Web' },
              { value: 'mobile', label: 'Mobile' },
            ]}
            value={value}
            onChange={next => (next === 'web' || mobileAutomation ? onChange(next) : setRefused(true))}
          />
          <Modal open={isRefused} onClose={() => setRefused(false)} title="Mobile Testing">
            <p>Mobile testing is currently available only in Zorvanta Desktop.</p>
            <ModalActions>
              <Button onClick={() => setRefused(false)}>Close</Button>
              <DownloadDesktop />
            </ModalActions>
          </Modal>
        </>
      )}
    </Field>
  );
}

interface WebTargetProps {
  draft: ProjectDraft;
  onChange: (changes: Partial<ProjectDraft>) => void;
}

const WebTarget = ({ draft, onChange }: WebTargetProps) => (
  <>
    <Field label="Default URL">
      {field => (
        <Input
          {...field}
          inputMode="url"
          autoCapitalize="none"
          spellCheck={false}
          placeholder="https://example.com"
          value={draft.address}
          onChange={({ target }) => onChange({ address: target.value })}
        />
      )}
    </Field>
    <Field label="Screen resolution">
      {field => (
        <Select
          id={field.id}
          options={VIEWPORT_PRESETS.map(preset => ({ value: preset.key, label: viewportLabel(preset) }))}
          value={draft.layoutPreset}
          onChange={layoutPreset => onChange({ layoutPreset })}
        />
      )}
    </Field>
  </>
);
