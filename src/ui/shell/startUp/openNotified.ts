import { appStore, notificationClicks, openChatTabAction } from '@zorvanta/platform';
import { routePaths } from '../../routePaths.ts';

/** Shows what a system notification was about when the user clicks it. */
export function openNotified(goTo: (path: string) => void): void {
  notificationClicks.on('clicked', target => {
    if ('testPlanId' in target) return goTo(routePaths.testPlan(target.projectId, target.testPlanId));
    appStore.set(openChatTabAction, target);
    goTo(routePaths.projectAssistant(target.projectId));
  });
}
