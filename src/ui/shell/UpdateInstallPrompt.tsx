import { appStore, getDesktopApi, hostFailureText, showToast } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { Gift } from 'lucide-react';
import { useState } from 'react';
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
  const { question, ask } = useQuestionBeforeEnd();
  if (state.name !== 'ready' || state.version === dismissed) return null;

  const later = () => setDismissed(state.version);
  const install = () =>
    updater.install().catch((error: unknown) => {
      later();
      showToast(appStore, `The update could not be installed: ${hostFailureText(error)}`, { kind: 'error' });
    });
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
