/*
 * Shows notifications of the operating system about agents and test runs, and passes on the clicks
 * on them. The methods that report something first ask shouldShowNotification, which weighs the
 * stored preference, the browser's permission and what the user is looking at. They then put title
 * and body together and hand them to show. A click goes out through notificationClicks, so whoever
 * opens the chat or the test plan has to listen there.
 */
import { type INotificationService, TypedEmitter } from '@zorvanta/engine-core';
import { countVerdicts, type JudgedRun, type RunVerdict, runTitle, runVerdict } from '@zorvanta/shared-types';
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

/** In the words of its page wherever a short one would say too much. */
function endingOf(run: JudgedRun): string {
  switch (runVerdict(run)) {
    case 'pass':
      return 'Test passed ✓';
    case 'fail':
      // The verdict "fail" covers blocked runs too, and only the title tells them apart. The
      // comparison is with the exact text: if runTitle changed its wording, failed tests would be
      // announced as blocked.
      return runTitle(run) === 'Test failed' ? 'Test failed ✗' : 'Test was blocked !';
    default:
      return `${runTitle(run)} !`;
  }
}

/**
 * With the chat "Login", the text 'Task completed in "Shop"' becomes 'Task completed in "Shop":
 * Login'. Without a title the text stays as it is.
 */
const amongChats = (text: string, chat?: string): string => (chat ? `${text}: ${chat}` : text);

/** Messages of the operating system, for those who look elsewhere while agents work. */
export const notificationService = {
  getPermissionState: (): NotificationState =>
    'Notification' in window ? Notification.permission : 'unsupported',

  // Where the browser has no notifications this resolves to "denied", while getPermissionState
  // says "unsupported" for the same browser.
  async requestPermission(): Promise<NotificationPermission> {
    if ('Notification' in window) return Notification.requestPermission();
    console.warn('[notificationService] Notifications not supported in this browser');
    return 'denied';
  },

  setPreferences: (preferences: { enabled: boolean }) =>
    appStore.set(notificationPreferencesAtom, preferences),

  markPromptShown: () => appStore.set(notificationPromptShownAtom, true),

  /** `chat`: its title, where the project has several; `result`: what it has found. */
  showAgentTurnComplete(
    sessionId: string,
    projectName: string,
    projectId?: string,
    { chat, result }: { chat?: string; result?: string } = {},
  ) {
    if (!shouldShowNotification(sessionId)) return;
    // Without a project id there is nowhere to lead to: the target ends up undefined, and a click
    // only brings the window forward.
    const target = projectId && { projectId, sessionId };
    const title = result ? `Agent Finished: ${result}` : 'Agent Finished';
    show(title, amongChats(`Task completed in "${projectName}"`, chat), target || undefined);
  },

  showAgentBlocked(sessionId: string, projectName: string, projectId?: string, chat?: string) {
    if (!shouldShowNotification(sessionId)) return;
    const target = projectId && { projectId, sessionId };
    show('Agent Blocked', amongChats(`Needs your input in "${projectName}"`, chat), target || undefined);
  },

  showTestRunComplete(sessionId, planTitle, run, link) {
    if (!shouldShowNotification(sessionId)) return;
    show(endingOf(run), planTitle, link);
  },

  showBatchRunComplete(verdicts: readonly RunVerdict[]) {
    if (!shouldShowNotification('')) return;
    const total = verdicts.length;
    const passed = verdicts.filter(verdict => verdict === 'pass').length;
    const executed = `${total} ${total === 1 ? 'test plan' : 'test plans'} executed`;
    // The counts are added only when something did not pass. Two passes out of three give "Batch
    // complete: 2/3 passed" over "3 test plans executed:" and the counts; three out of three leave
    // the body at "3 test plans executed".
    const body = passed === total ? executed : `${executed}: ${countVerdicts(verdicts)}`;
    show(`Batch complete: ${passed}/${total} passed`, body);
  },
} satisfies INotificationService & Record<string, unknown>;

/** Nobody needs to be told of the chat that they are looking at. */
function shouldShowNotification(sessionId: string): boolean {
  const { enabled } = appStore.get(notificationPreferencesAtom);
  const permission = notificationService.getPermissionState();
  const hasFocus = document.hasFocus();
  const onSessionPage = appStore.get(shownChatAtom) === sessionId;
  // It takes both focus and the open chat to keep a notification back. One about another chat is
  // shown in a focused window, and one about the open chat is shown when the window is in the
  // background.
  const isShown = enabled && permission === 'granted' && !(hasFocus && onSessionPage);
  // Skipped ones are logged as well, with all four conditions, so that the log tells which of them
  // held a notification back.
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
