import { useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { routePaths } from '../../routePaths.ts';

/** In place of whatever needs a model, while there is no key for one. */
export function SetupAccess({ projectId }: { projectId: string }) {
  const navigate = useNavigate();
  return (
    <Button variant="primary" onClick={() => navigate(routePaths.globalSettings(projectId))}>
      Setup Access
    </Button>
  );
}
