// Where a web service keeps the user's records: who is signed in to it, and what follows from that.
import type { AuthConfig } from '@zorvanta/shared/records';
import { shareIssuePictures } from '../agents/issuePictures.ts';
import { type ApiClient, createApiClient, setWebClient } from '../bridge/webClient.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { keepOvertakenSteps } from '../projects/overtakenSteps.ts';
import {
  connectivityMonitor,
  createEntityRepositories,
  drainSyncQueue,
  type EntityRepositories,
  onRefusedChange,
  startSyncDrain,
} from '../records/index.ts';
import { shareLatePictures } from '../runs/sharedPictures.ts';
import { AuthService } from '../signIn/authService.ts';
import { authStateAtom, hasAuthSessionAtom, recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { signInServiceAtom } from '../state/signInService.ts';
import { syncStatusAtom } from '../state/syncStatus.ts';
import { dismissToastAction, showToast } from '../state/toasts.ts';
import { openRecordsOf } from './changeOwner.ts';
import { releaseDeletedPlans } from './deleteTestPlan.ts';
import { followNewerPasswords, noteNews, recountChanges, showRefusal, tellWhatStays } from './outbox.ts';
import { shownRecord } from './shownRecords.ts';
import { startReports } from './startReports.ts';

/**
 * The sign-in is awaited first, because the client needs its service and the records must belong
 * to the right user. The client is set before anything counts changes, since `recountChanges` asks
 * it for the user's id.
 */
export async function openWebService(config: AuthConfig): Promise<EntityRepositories> {
  const apiClient = createApiClient(
    config.webApiUrl,
    config.authDisabled ? undefined : await startSignIn(config),
  );
  setWebClient(apiClient);
  startReports(config.webApiUrl, apiClient);
  const recount = () => void recountChanges();
  followNetwork(apiClient);
  keepOvertakenSteps();
  followNewerPasswords();
  tellWhatStays();
  onRefusedChange(change => void showRefusal(change));
  // Other windows send changes, too.
  addEventListener('focus', recount);
  startSyncDrain({
    apiClient,
    onQueueChange: recount,
    // Merged into the status, so that the counts and `isOnline`, which others set, are kept.
    onStateChange: state => appStore.set(syncStatusAtom, status => ({ ...status, ...state })),
    onDrained() {
      noteNews();
      catchUp();
    },
  });
  // Shows what an earlier session left in the queue, without waiting for the queue to change.
  recount();
  return createEntityRepositories(apiClient, recount, shownRecord, noteNews);
}

async function startSignIn({ webApiUrl }: AuthConfig): Promise<AuthService> {
  const service = new AuthService({ baseUrl: webApiUrl, openAnew: () => location.reload() });
  // Has to come before `followOtherWindows`, which remembers the owner it finds and compares later
  // ones with it.
  await openRecordsOf(await service.start());
  followOtherWindows();
  appStore.set(signInServiceAtom, service);
  followSignIn();
  return service;
}

/** Whoever signs in there is signed in here as well, and what this window shows is not theirs. */
function followOtherWindows(): void {
  const shown = JSON.stringify(appStore.get(recordsOwnerAtom));
  // The browser sends this event to the other windows only, so a window does not reload because of
  // what it has written itself. Removing the entry gives no new value and is ignored.
  addEventListener('storage', ({ key, newValue }) => {
    if (key === 'cache:owner' && newValue && newValue !== shown) location.reload();
  });
}

/** With what was left to do until the web service has decided, or takes it. */
export function catchUp(): void {
  void releaseDeletedPlans();
  void shareLatePictures();
  void shareIssuePictures();
}

const SIGN_IN_ENDED =
  'Your sign-in has ended. Log in again to go on: your changes are kept on this machine until then.';

/** What could not be done without a sign-in is made up for as soon as there is one. */
function followSignIn(): void {
  // Remembers a lost sign-in over any states in between, until the next `authenticated`.
  let isBehind = appStore.get(authStateAtom).status !== 'authenticated';
  let hadSession = appStore.get(hasAuthSessionAtom);
  appStore.sub(authStateAtom, () => {
    const { status } = appStore.get(authStateAtom);
    if (status === 'auth_error' || status === 'unauthenticated') isBehind = true;
    // `hadSession` still holds the value from the change before. That tells a session that has
    // just ended from one that never was, and it is updated only after this check.
    if (hadSession && status === 'unauthenticated') {
      void llmAccessService.clear();
      showToast(appStore, SIGN_IN_ENDED, { id: 'sign-in-ended', durationMs: 0 });
    }
    hadSession = appStore.get(hasAuthSessionAtom);
    if (status !== 'authenticated') return;
    appStore.set(dismissToastAction, 'sign-in-ended');
    // Runs at each change that leaves the user authenticated, whereas the steps below run only
    // after a time without a sign-in.
    void drainSyncQueue();
    if (!isBehind) return;
    isBehind = false;
    void llmAccessService.initialize();
    noteNews();
  });
}

function followNetwork(apiClient: ApiClient): void {
  const show = (isOnline: boolean) => appStore.set(syncStatusAtom, status => ({ ...status, isOnline }));
  connectivityMonitor.onChange(isOnline => {
    show(isOnline);
    if (isOnline) void llmAccessService.askAnew();
  });
  connectivityMonitor.start(apiClient);
  // The listener hears of changes only, so the state at the start is shown here.
  show(connectivityMonitor.online);
}
