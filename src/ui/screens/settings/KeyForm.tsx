import { getPlatform, hostFailureText, llmAccessService } from '@zorvanta/platform';
import { type FormEvent, useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Field, Input } from '../../kit/Input.tsx';
import { type KeyProvider, refuseBaseUrl, refuseKey } from './keyProviders.ts';
import styles from './sections.module.css';

interface KeyFormProps {
  provider: KeyProvider;
  /** The address alone can be changed then. */
  isStored: boolean;
  onClose: () => void;
  onSaved: () => void;
}

interface Failures {
  key?: string;
  baseUrl?: string;
}

export function KeyForm({ provider, isStored, onClose, onSaved }: KeyFormProps) {
  const [key, setKey] = useState('');
  const [storedUrl, setStoredUrl] = useState('');
  const [typedUrl, setTypedUrl] = useState<string>();
  const [failures, setFailures] = useState<Failures>({});
  const [isSaving, setSaving] = useState(false);
  const { id, shortName, source } = provider;
  const hasBaseUrl = id === 'openai';

  useEffect(() => {
    if (hasBaseUrl)
      llmAccessService.getOpenaiBaseUrl().then(
        url => setStoredUrl(url ?? ''),
        () => {},
      );
  }, [hasBaseUrl]);

  const newKey = key.trim();
  const baseUrl = (typedUrl ?? storedUrl).trim();
  const isUrlChanged = baseUrl !== storedUrl;
  const canSave = newKey !== '' || (isStored && isUrlChanged);

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (!canSave || isSaving) return;
    const refused = {
      key: newKey ? refuseKey(provider, newKey) : undefined,
      baseUrl: refuseBaseUrl(baseUrl),
    };
    setFailures(refused);
    if (refused.key || refused.baseUrl) return;
    setSaving(true);
    try {
      // The address first: the key would else go to another service for a moment.
      if (isUrlChanged) await llmAccessService.setOpenaiBaseUrl(baseUrl);
      if (newKey) await llmAccessService.setProviderApiKey(id, newKey);
      onSaved();
    } catch (error) {
      console.error(`[SettingsPage] Failed to save ${shortName} API key:`, error);
      // The old key is not for the new address.
      if (isUrlChanged) await llmAccessService.setOpenaiBaseUrl(storedUrl).catch(() => {});
      setFailures({ key: `Failed to save API key. ${hostFailureText(error)}` });
      setSaving(false);
    }
  };

  return (
    <form className={styles.form} onSubmit={save} noValidate>
      <Field
        label={`${shortName} API Key`}
        error={failures.key}
        hint={
          <>
            Get your API key from{' '}
            <button
              type="button"
              className={styles.link}
              onClick={() => getPlatform().app.openExternal(source.url)}
            >
              {source.name}
            </button>
          </>
        }
      >
        {field => (
          <Input
            {...field}
            autoFocus
            type="password"
            autoComplete="off"
            placeholder={`${provider.prefix}...`}
            data-testid={`${id}-api-key-input`}
            value={key}
            onChange={event => setKey(event.target.value)}
          />
        )}
      </Field>
      {hasBaseUrl && (
        <Field
          label="OpenAI-compatible base URL (optional)"
          error={failures.baseUrl}
          hint="For Azure AI Foundry, OpenRouter, vLLM or a server of your own. Leave it empty for OpenAI itself."
        >
          {field => (
            <Input
              {...field}
              inputMode="url"
              autoComplete="off"
              spellCheck={false}
              placeholder="https://example.com/v1"
              data-testid="openai-base-url-input"
              value={typedUrl ?? storedUrl}
              onChange={event => setTypedUrl(event.target.value)}
            />
          )}
        </Field>
      )}
      <div className={styles.buttons}>
        <Button type="submit" variant="primary" loading={isSaving} disabled={!canSave}>
          {isSaving ? 'Saving...' : 'Save Key'}
        </Button>
        <Button disabled={isSaving} onClick={onClose}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
