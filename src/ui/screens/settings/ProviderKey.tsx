import { llmAccessService } from '@zorvanta/platform';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { KeyForm } from './KeyForm.tsx';
import type { KeyProvider } from './keyProviders.ts';

interface ProviderKeyProps {
  provider: KeyProvider;
  isStored: boolean;
}

/** A stored key is never shown again: it can be replaced and removed. */
export function ProviderKey({ provider, isStored }: ProviderKeyProps) {
  const [open, setOpen] = useState<'form' | 'removal'>();
  const opener = useRef<HTMLButtonElement>(null);
  const wasForm = useRef(false);
  const isForm = open === 'form';

  // The form has taken the focus along.
  useEffect(() => {
    if (wasForm.current && !isForm) opener.current?.focus();
    wasForm.current = isForm;
  }, [isForm]);

  const close = () => setOpen(undefined);
  return (
    <>
      <SettingRow
        mark={isStored ? 'on' : 'off'}
        title={provider.name}
        description={isStored ? 'API key configured' : 'No API key configured'}
      >
        {!isForm && (
          <>
            <Button ref={opener} size="sm" onClick={() => setOpen('form')}>
              {isStored ? 'Change Key' : `Add ${provider.shortName} Key`}
            </Button>
            {isStored && (
              <Button size="sm" variant="ghost" onClick={() => setOpen('removal')}>
                Remove Key
              </Button>
            )}
          </>
        )}
      </SettingRow>
      {isForm && <KeyForm provider={provider} isStored={isStored} onClose={close} />}
      {open === 'removal' && <RemovalDialog provider={provider} onClose={close} />}
    </>
  );
}

function RemovalDialog({ provider, onClose }: { provider: KeyProvider; onClose: () => void }) {
  const [isBusy, setBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  const remove = async () => {
    setBusy(true);
    setFailed(false);
    try {
      await llmAccessService.clearProviderApiKey(provider.id);
      onClose();
    } catch (error) {
      console.error(`[SettingsPage] Failed to clear ${provider.shortName} API key:`, error);
      setFailed(true);
      setBusy(false);
    }
  };

  return (
    <Modal open onClose={isBusy ? undefined : onClose} title={`Remove ${provider.shortName} API Key?`}>
      <p>{provider.removal}</p>
      {hasFailed && <Notice tone="danger">The key could not be removed. Please try again.</Notice>}
      <ModalActions>
        <Button disabled={isBusy} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="danger" loading={isBusy} onClick={remove}>
          {isBusy ? 'Removing...' : 'Remove Key'}
        </Button>
      </ModalActions>
    </Modal>
  );
}
