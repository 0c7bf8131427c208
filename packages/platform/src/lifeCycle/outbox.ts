// What the screens know of the user's changes on their way to the web service, and of those that it has refused.
import type { CredentialRecord, PlanStep } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { joinOtherWindows } from '../bridge/otherWindows.ts';
import { getWebClient } from '../bridge/webClient.ts';
import { replaceCachedTestPlanAction } from '../projects/testPlans.ts';
import { namedChanges } from '../records/cloud/peoplesFields.ts';
import { isNewRecord } from '../records/cloud/recordChange.ts';
import {
  listChangesOf,
  listSyncEntries,
  removeSyncEntry,
  type SyncOutboxEntry,
  sendSyncEntryAgain,
} from '../records/cloud/syncQueue.ts';
import { forgetChangesIn } from '../records/cloud/writtenRecords.ts';
import { drainSyncQueue, onOvertakenChange } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { canReadRecordsAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { syncStatusAtom } from '../state/syncStatus.ts';
import { dismissToastAction, showToast, toastsAtom } from '../state/toasts.ts';

/** The user decides what becomes of it. Until then, the record is as the service has it. */
export interface RefusedChange {
  id: string;
  recordId: string;
  /** In a project's own record, its id. */
  projectId: string;
  /** Others are shown with their project. */
  hasPage: boolean;
  text: string;
  /** As the user has written them. They lie nowhere else, and their plan may be out of reach. */
  steps?: PlanStep[];
}

export const refusedChangesAtom = atom<readonly RefusedChange[]>([]);

const userId = (): string | null => getWebClient()?.userId?.() ?? null;

/** Whether the web service has yet to decide on what the user has done to a record. */
export async function isChangeWaiting(entityPath: string, entityId: string): Promise<boolean> {
  return getWebClient() !== undefined && (await listChangesOf({ entityPath, entityId }, userId())).length > 0;
}

export async function recountChanges(): Promise<void> {
  const waiting = await listSyncEntries(userId()).catch(() => []);
  const refused = waiting.filter(({ status }) => status === 'failed');
  const pendingCount = waiting.length - refused.length;
  appStore.set(syncStatusAtom, status => ({ ...status, pendingCount, failedCount: refused.length }));
  appStore.set(refusedChangesAtom, refused.map(described));
  const undecided = new Set(refused.map(toastOf));
  for (const { id } of appStore.get(toastsAtom)) {
    if (id.startsWith(REFUSED) && !undecided.has(id)) appStore.set(dismissToastAction, id);
  }
  if (pendingCount > 0) drainLater();
}

const DRAIN_PAUSE_MS = 30_000;
let nextDrain: ReturnType<typeof setTimeout> | undefined;

/** Nothing else would send what the service has not taken although there was a network. */
function drainLater(): void {
  if (nextDrain) return;
  nextDrain = setTimeout(() => {
    nextDrain = undefined;
    if (appStore.get(canReadRecordsAtom)) void drainSyncQueue();
  }, DRAIN_PAUSE_MS);
}

const readAnew = () => appStore.set(syncStatusAtom, status => ({ ...status, lastSyncedAt: Date.now() }));
const otherWindows = joinOtherWindows('zorvanta-news', readAnew);

/** Whoever shows lists reads them anew, in all windows. */
export function noteNews(): void {
  readAnew();
  otherWindows?.postMessage('');
}

// ---- What was refused

const REFUSED = 'refused-';
/** One for each record: a later refusal takes the place of the first. */
const toastOf = ({ entityId }: SyncOutboxEntry): string => REFUSED + entityId;

/** Says so at once, and shows the record as the service has it. */
export async function showRefusal(change: SyncOutboxEntry): Promise<void> {
  if (concernsUser(change)) {
    const id = toastOf(change);
    appStore.set(dismissToastAction, id);
    showToast(appStore, described(change).text, { id, kind: 'error', durationMs: 0 });
  }
  await recountChanges();
  if (isNewRecord(change)) return;
  if (change.entityPath === 'test-plans') {
    const { testPlans } = getPlatform().data;
    const plan = await testPlans.get(change.entityId, { bypassCache: true }).catch(() => null);
    if (plan) appStore.set(replaceCachedTestPlanAction, plan);
  }
  noteNews();
}

/** Agents note what they learn, and a run that goes on is stored again. */
const concernsUser = ({ entityPath, payload }: SyncOutboxEntry): boolean =>
  entityPath !== 'journal' && entityPath !== 'app-map' && payload?.status !== 'running';

export async function sendAgain({ id }: RefusedChange): Promise<void> {
  await sendSyncEntryAgain(id);
  await drainSyncQueue();
  await recountChanges();
}

/** A record that is only here goes with it. */
export async function giveUp({ id, recordId, projectId }: RefusedChange): Promise<void> {
  const change = (await listSyncEntries(userId())).find(entry => entry.id === id);
  await removeSyncEntry(id);
  if (change && isNewRecord(change) && recordId === projectId) await forgetChangesIn(projectId, userId());
  if (change?.entityPath === 'credentials' && change.payload) {
    // The secret that the service has comes with its next list.
    await getDesktopApi()?.secrets.deleteProjectCredential(projectId, String(change.payload.name));
  }
  await recountChanges();
  noteNews();
}

/** What others have gone on with since the user deleted it. */
export function tellWhatStays(): void {
  onOvertakenChange(({ entityPath, base, changed }) => {
    if (changed) return;
    const message = `${nameOf({ entityPath, payload: null, base })} was changed elsewhere since you deleted it, so it is still there.`;
    showToast(appStore, message, { durationMs: 0 });
    noteNews();
  });
}

/**
 * Of two passwords the one counts that the service has: agents that type the other one would find faults in a sound app. Both
 * may be the same, because people enter a new password wherever they work.
 */
export function followNewerPasswords(): void {
  onOvertakenChange(async ({ entityPath, base, changed }) => {
    const host = getDesktopApi()?.secrets;
    if (entityPath !== 'credentials' || !changed || !host) return;
    const { projectId, name } = changed as unknown as CredentialRecord;
    const newer = base as unknown as CredentialRecord;
    const held = await host.findProjectSecrets(projectId, newer.secret);
    if (held.some(account => account.name === name && account.secret === newer.secret)) return;
    // The next list brings the other one.
    await host.deleteProjectCredential(projectId, name);
    const message = `“${name}” has got another password on another machine since you entered yours. That one counts now. If yours is right, enter it again.`;
    showToast(appStore, message, { kind: 'error', durationMs: 0 });
    noteNews();
  });
}

// ---- In words

function described(change: SyncOutboxEntry): RefusedChange {
  const { id, entityId: recordId, payload, base, lastError } = change;
  const projectId = String((payload ?? base)?.projectId ?? recordId);
  const reason = lastError && !/[.!?]$/.test(lastError) ? `${lastError}.` : lastError;
  const hasPage = ['test-plans', 'issues', 'test-plan-runs'].includes(change.entityPath);
  const isWritten = payload && (!base || namedChanges(change).some(([field]) => field === 'steps'));
  return {
    ...{ id, recordId, projectId, hasPage, text: `${outcomeOf(change)} ${reason ?? ''}`.trim() },
    ...(change.entityPath === 'test-plans' && isWritten && { steps: payload.steps as PlanStep[] }),
  };
}

function outcomeOf(change: SyncOutboxEntry): string {
  const { payload, base } = change;
  const name = nameOf(change);
  if (!payload) return `${name} was not deleted.`;
  if (change.entityPath === 'credentials') return `The password of ${name} was not saved in your account.`;
  if (!base) return `${name} was not saved for others, and is only on this machine.`;
  const [[field, wanted] = [], ...others] = namedChanges(change);
  if (!field) return `A change of ${name} was not saved.`;
  if (others.length === 0 && typeof wanted === 'string') {
    return `${name}: The ${field} was not changed to “${wanted.slice(0, 60)}”.`;
  }
  const fields = [field, ...others.map(([other]) => other)].join(' and the ');
  return `${name}: Your change of the ${fields} was not saved.`;
}

const NAMES: Partial<Record<string, string>> = {
  'test-plan-runs': 'The result of a run',
  'batch-runs': 'The end of a batch',
  'app-map': 'What agents know of the app',
  journal: 'A note of an agent',
};

function nameOf({
  entityPath,
  payload,
  base,
}: Pick<SyncOutboxEntry, 'entityPath' | 'payload' | 'base'>): string {
  const { title, name, text } = { ...payload, ...base };
  const words = [title, name, text].find(each => typeof each === 'string' && each !== '') as string;
  return NAMES[entityPath] ?? (words ? `“${words.slice(0, 60)}”` : 'A record');
}
