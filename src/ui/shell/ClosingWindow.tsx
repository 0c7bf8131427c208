import {
  appStore,
  areAgentsAtWorkAtom,
  batchRunAtom,
  decisionsUnderWayAtom,
  getDesktopApi,
  runPhaseAtom,
} from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { QuestionBeforeEnd } from '../parts/account/useQuestionBeforeEnd.tsx';

type Deed = 'Close the window' | 'Reload the window';

/** Agents end with the window that they work in, whichever way the user closes it. */
export function ClosingWindow() {
  const [deed, setDeed] = useState<Deed>();
  // Whoever closes the window while it asks means it, and nothing may keep a window open that nobody answers in.
  useEffect(() => (deed ? undefined : holdWindow(setDeed)), [deed]);
  if (!deed) return null;
  const answer = (accepted: boolean) => {
    if (!accepted) setDeed(undefined);
    else if (deed === 'Reload the window') location.reload();
    else void getDesktopApi()?.windowControls.close();
  };
  return <QuestionBeforeEnd deed={deed} onAnswer={answer} />;
}

function holdWindow(ask: (deed: Deed) => void): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let isDecided = false;
  let isReload = false;
  // The page loads itself anew only after it has asked. What the user does with the browser's own keys tells nobody.
  globalThis.navigation?.addEventListener(
    'navigate',
    ({ navigationType }) => {
      isDecided = navigationType === 'reload';
    },
    { signal },
  );
  window.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey }) => {
      isReload = key === 'F5' || ((ctrlKey || metaKey) && key.toLowerCase() === 'r');
    },
    { signal, capture: true },
  );
  window.addEventListener(
    'beforeunload',
    event => {
      if (isDecided || !wouldEndWork()) return;
      event.preventDefault();
      if (getDesktopApi()) ask(isReload ? 'Reload the window' : 'Close the window');
    },
    { signal },
  );
  return () => listening.abort();
}

/** An engine elsewhere goes on without the page, but only with what has reached it. */
const wouldEndWork = (): boolean =>
  getDesktopApi()
    ? appStore.get(areAgentsAtWorkAtom)
    : Object.values(appStore.get(runPhaseAtom)).includes('starting') ||
      isBatchStarting() ||
      appStore.get(decisionsUnderWayAtom) > 0;

/** Its plans are made ready one after the other, and the engine gets all of them at once. */
function isBatchStarting(): boolean {
  const batch = appStore.get(batchRunAtom);
  return (
    batch?.status === 'running' && !batch.entries.some(({ status, runId }) => status === 'running' || runId)
  );
}
