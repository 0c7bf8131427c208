// Keys with which plans run from a command line, without anybody who is signed in. The web service makes and checks them.
import { pause } from '@zorvanta/engine-core';
import { askWebService, type RequestError } from '../bridge/webClient.ts';
import { wholeList } from '../records/wholeRecords.ts';

export interface ServiceKey {
  id: string;
  name: string;
  /** Stays valid when whoever has made it leaves the organisation. */
  orgOwned: boolean;
  createdAt: number;
  /** Absent when it was never used. */
  lastUsedAt?: number;
}

export interface ServiceKeyList {
  items: ServiceKey[];
  /** The user may make keys for the organisation. */
  canMintOrgKey: boolean;
}

export async function listServiceKeys(projectId: string): Promise<ServiceKeyList> {
  const path = `/api/service-keys?projectId=${encodeURIComponent(projectId)}`;
  const answer = await askWebService<Partial<ServiceKeyList> | undefined>(path);
  return { items: wholeList('serviceKeys', answer?.items), canMintOrgKey: answer?.canMintOrgKey === true };
}

/** Only this answer has the key itself. */
export function createServiceKey(key: {
  projectId: string;
  name: string;
  orgOwned?: true;
}): Promise<{ key: string }> {
  return askWebService('/api/service-keys', { method: 'POST', json: key });
}

export async function revokeServiceKey(id: string): Promise<void> {
  await askWebService(`/api/service-keys/${encodeURIComponent(id)}`, { method: 'DELETE' });
}

const RETRY_DELAYS_MS = [1500, 4000, 8000];

/** A key for a single use. The service may still be starting, so it is asked more than once. */
export async function requestCliQuickstartKey(projectId: string, signal?: AbortSignal): Promise<string> {
  for (let attempt = 0; ; attempt++) {
    try {
      const json = { projectId };
      const options = { method: 'POST', json, signal };
      return (await askWebService<{ key: string }>('/api/cli-quickstart-key', options)).key;
    } catch (error) {
      const { status } = error as Partial<RequestError>;
      const isTemporary = status === undefined || status >= 500 || status === 404;
      const delay = RETRY_DELAYS_MS[attempt];
      if (!isTemporary || delay === undefined || signal?.aborted) throw error;
      await pause(delay, signal);
    }
  }
}
