import { appStore, getDesktopApi, hostFailureText, showToast } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { Gift } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useQuestionBeforeEnd } from '../parts/account/useQuestionBeforeEnd.tsx';
import { useUpdateState } from '../parts/account/useUpdateState.ts';
import { PromptCard } from './PromptCard.tsx';

/** Offers the update that the host has downloaded. */
export function UpdateInstallPrompt() {
  const updater = getDesktopApi()?.updater;
  return updater && <DownloadedUpdate updater={updater} />;
}

function DownloadedUpdate({ updater }: { updater: DesktopAPI['updater'] }) {
  const { state } = useUpdateState(updater);
  const [dismissed, setDismissed] = useState<string>();
  const [isInstalling, setInstalling] = useState(false);
  const { question, ask } = useQuestionBeforeEnd();
  // The host has answered by then that it would install it and restart. The card goes, and somebody waits.
  const failure = isInstalling && state.name === 'error' && state.reason;
  useEffect(() => {
    if (!failure) return;
    setInstalling(false);
    tellFailure(failure);
  }, [failure]);
  if (state.name !== 'ready' || state.version === dismissed) return null;

  const later = () => setDismissed(state.version);
  const install = async () => {
    setInstalling(true);
    try {
      await updater.install();
    } catch (error) {
      setInstalling(false);
      later();
      tellFailure(hostFailureText(error));
    }
  };
  return (
    <>
      <PromptCard
        icon={Gift}
        title="New update available"
        accept="Install now"
        onAccept={() => ask('Install now', install)}
        onLater={later}
      />
      {question}
    </>
  );
}

function tellFailure(reason: string): void {
  showToast(appStore, `The update could not be installed: ${reason}`, { kind: 'error' });
}
