import { type INotificationService, TypedEmitter } from '@zorvanta/engine-core';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { logRunLifecycle } from '../bridge/telemetry.ts';
import { appStore } from './appStore.ts';
import { persistedAtom } from './persistedAtom.ts';
import { shownChatAtom } from './shownChat.ts';

/** Off until the user wants them. */
export const notificationPreferencesAtom = persistedAtom('zorvanta:settings:notifications', {
  enabled: false,
});

/** The user has been asked once whether they want any. */
export const notificationPromptShownAtom = persistedAtom('zorvanta:settings:notificationPromptShown', false);

export type NotificationState = NotificationPermission | 'unsupported';

/** What a notification is about; a click leads there. */
export type NotificationTarget =
  { projectId: string; sessionId: string } | { projectId: string; testPlanId: string };

export const notificationClicks = new TypedEmitter<{ clicked: NotificationTarget }>();

const RUN_OUTCOMES: Partial<Record<TestPlanV2Run['status'], string>> = {
  passed: 'passed ✓',
  failed: 'failed ✗',
  blocked: 'was blocked !',
};

/** Messages of the operating system, for those who look elsewhere while agents work. */
export const notificationService = {
  getPermissionState: (): NotificationState =>
    'Notification' in window ? Notification.permission : 'unsupported',

  async requestPermission(): Promise<NotificationPermission> {
    if ('Notification' in window) return Notification.requestPermission();
    console.warn('[notificationService] Notifications not supported in this browser');
    return 'denied';
  },

  setPreferences: (preferences: { enabled: boolean }) =>
    appStore.set(notificationPreferencesAtom, preferences),

  markPromptShown: () => appStore.set(notificationPromptShownAtom, true),

  showAgentTurnComplete(sessionId, projectName, projectId) {
    if (!shouldShowNotification(sessionId)) return;
    const target = projectId && { projectId, sessionId };
    show('Agent Finished', `Task completed in "${projectName}"`, target || undefined);
  },

  showAgentBlocked(sessionId, projectName, projectId) {
    if (!shouldShowNotification(sessionId)) return;
    const target = projectId && { projectId, sessionId };
    show('Agent Blocked', `Needs your input in "${projectName}"`, target || undefined);
  },

  showTestRunComplete(sessionId, planTitle, status, link) {
    if (!shouldShowNotification(sessionId)) return;
    show(`Test ${RUN_OUTCOMES[status] ?? 'errored !'}`, planTitle, link);
  },

  showBatchRunComplete(passed: number, total: number) {
    if (!shouldShowNotification('')) return;
    const plans = total === 1 ? 'test plan' : 'test plans';
    show(`Batch complete: ${passed}/${total} passed`, `${total} ${plans} executed`);
  },
} satisfies INotificationService & Record<string, unknown>;

/** Nobody needs to be told of the chat that they are looking at. */
function shouldShowNotification(sessionId: string): boolean {
  const { enabled } = appStore.get(notificationPreferencesAtom);
  const permission = notificationService.getPermissionState();
  const hasFocus = document.hasFocus();
  const onSessionPage = appStore.get(shownChatAtom) === sessionId;
  const isShown = enabled && permission === 'granted' && !(hasFocus && onSessionPage);
  logRunLifecycle('NotificationService', isShown ? 'notification:show' : 'notification:skipped', {
    sessionId,
    data: { enabled, permission, hasFocus, onSessionPage },
  });
  return isShown;
}

function show(title: string, body: string, target?: NotificationTarget): void {
  if (notificationService.getPermissionState() !== 'granted') return;
  const notification = new Notification(title, { body, silent: false });
  notification.onclick = () => {
    window.focus();
    if (target) notificationClicks.emit('clicked', target);
    notification.close();
  };
}
