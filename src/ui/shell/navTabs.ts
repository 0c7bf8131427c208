import { Bug, ListChecks, type LucideIcon, MessagesSquare } from 'lucide-react';
import { routePaths } from '../routePaths.ts';

export interface NavTab {
  key: 'agent' | 'tests' | 'issues';
  label: string;
  icon: LucideIcon;
  path: (projectId: string) => string;
}

export const PROJECT_NAV_TABS: readonly NavTab[] = [
  { key: 'agent', label: 'Chats', icon: MessagesSquare, path: routePaths.projectAssistant },
  { key: 'tests', label: 'Tests', icon: ListChecks, path: routePaths.testPlans },
  { key: 'issues', label: 'Issues', icon: Bug, path: routePaths.issues },
];

/** What lies below a tab's own page, such as the history of a plan's runs, belongs to the tab as well. */
export function isNavTabActive(pathname: string, projectId: string, key: NavTab['key']): boolean {
  switch (key) {
    case 'agent':
      return pathname.includes(routePaths.projectAssistant(projectId));
    case 'tests':
      return pathname.includes('/test-plans');
    case 'issues':
      return pathname.includes('/issues');
  }
}
