import { appStore, notificationClicks, openChatTabAction, showChatLimit } from '@zorvanta/platform';
import { routePaths } from '../../routePaths.ts';

/** Shows what a system notification was about when the user clicks it. */
export function openNotified(goTo: (path: string) => void): void {
  notificationClicks.on('clicked', target => {
    if ('testPlanId' in target) return goTo(routePaths.testPlan(target.projectId, target.testPlanId));
    // Another chat would be on the screen, and pass for the one that has news.
    if (!appStore.set(openChatTabAction, target)) return showChatLimit('open');
    goTo(routePaths.projectAssistant(target.projectId));
  });
}
