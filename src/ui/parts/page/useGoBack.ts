import { useIsNarrowScreen } from '@zorvanta/platform';
import { useLocation, useNavigate } from 'react-router';

/** Leaves a page. `parentPath` is for a window that opened with it. Nothing in narrow windows, whose top bar leads back. */
export function useGoBack(parentPath: string): (() => void) | undefined {
  const navigate = useNavigate();
  const { key } = useLocation();
  const isNarrow = useIsNarrowScreen();
  if (isNarrow) return undefined;
  return () => (key === 'default' ? navigate(parentPath) : navigate(-1));
}
