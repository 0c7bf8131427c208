import { usePlatform } from '@zorvanta/platform';
import { Button } from '../../kit/Button.tsx';
import { useAuth } from './useAuth.ts';

/** The way to the application that can do what an ordinary browser cannot. The web service's site offers it. */
export function DownloadDesktop() {
  const { webApiUrl } = useAuth();
  const { openExternal } = usePlatform().service.app;
  if (!webApiUrl) return null;
  return (
    <Button variant="primary" onClick={() => openExternal(`${webApiUrl}/en/download`)}>
      Download Desktop
    </Button>
  );
}
