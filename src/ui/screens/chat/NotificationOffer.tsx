import { notificationPromptShownAtom, notificationService } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { NotificationPrompt } from '../../parts/transcript/NotificationPrompt.tsx';

/** Asks once, in whichever chat comes first, whether the user wants to be called when agents are done. */
export function NotificationOffer() {
  const wasAnswered = useAtomValue(notificationPromptShownAtom);
  if (wasAnswered || notificationService.getPermissionState() === 'unsupported') return null;
  return <NotificationPrompt notifications={notificationService} />;
}
