import { useCallback } from 'react';
import { useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { routePaths } from '../../routePaths.ts';

/** What the address of the settings brings along: they lead back by themselves, because work waits for the key. */
export interface ForWaitingWork {
  isWorkWaiting?: boolean;
}

/** Opens the settings for whoever cannot go on without a key. */
export function useSetupAccess(projectId: string): () => void {
  const navigate = useNavigate();
  return useCallback(() => {
    navigate(routePaths.globalSettings(projectId), {
      state: { isWorkWaiting: true } satisfies ForWaitingWork,
    });
  }, [navigate, projectId]);
}

/** In place of whatever needs a model, while there is no key for one. */
export function SetupAccess({ projectId }: { projectId: string }) {
  return (
    <Button variant="primary" onClick={useSetupAccess(projectId)}>
      Setup Access
    </Button>
  );
}
