import { getDesktopApi } from '@zorvanta/platform';
import { useLocation } from 'react-router';
import { withKeys } from '../kit/keyNames.ts';
import { routePaths } from '../routePaths.ts';

/**
 * A function: what a control for chats does, with its keys where they work, which is on the chats' own page. An ordinary
 * browser keeps them for its own tabs.
 */
export function useChatKeys(projectId: string): typeof withKeys {
  const { pathname } = useLocation();
  const hasKeys = getDesktopApi() !== undefined && pathname === routePaths.projectAssistant(projectId);
  return hasKeys ? withKeys : label => label;
}
