import { llmAccessService } from '@zorvanta/platform';
import { useEffect, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { useLeaveSettings } from '../../parts/account/SettingsFrame.tsx';
import type { ForWaitingWork } from '../../parts/account/SetupAccess.tsx';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import { KeyForm } from './KeyForm.tsx';
import type { KeyProvider } from './keyProviders.ts';

interface ProviderKeyProps {
  provider: KeyProvider;
  isStored: boolean;
  /** Something else pays for the calls. */
  isInactive?: boolean;
}

/** A stored key is never shown again: it can be replaced and removed. */
export function ProviderKey({ provider, isStored, isInactive }: ProviderKeyProps) {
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
  const leave = useLeaveSettings();
  const { isWorkWaiting } = (useLocation().state ?? {}) as ForWaitingWork;
  return (
    <>
      <SettingRow
        mark={isStored ? 'on' : 'off'}
        title={provider.name}
        description={describeKey(isStored, isInactive)}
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
      {isForm && (
        <KeyForm
          provider={provider}
          isStored={isStored}
          onClose={close}
          onSaved={isWorkWaiting ? leave : close}
        />
      )}
      {open === 'removal' && (
        <DeletionDialog
          title={`Remove ${provider.shortName} API Key?`}
          accept="Remove Key"
          busy="Removing..."
          onAccept={() => llmAccessService.clearProviderApiKey(provider.id)}
          onClose={close}
        >
          {provider.removal}
        </DeletionDialog>
      )}
    </>
  );
}

function describeKey(isStored: boolean, isInactive = false): string {
  if (!isStored) return 'No API key configured';
  return isInactive ? 'Saved but currently inactive — managed access is in use' : 'API key configured';
}
