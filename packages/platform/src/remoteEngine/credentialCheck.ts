import {
  credentialPreflightRefusedError,
  decideCredentialPreflight,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { logRunLifecycle } from '../bridge/telemetry.ts';
import { getPlatform } from '../services/platformServices.ts';

/** Refuses, in words for the user, to run plans that sign in with an account that nobody has stored. */
export async function demandCredentials(projectId: string, plans: readonly TestPlanRecord[]): Promise<void> {
  if (plans.every(plan => decideCredentialPreflight(plan, []).ok)) return;
  const stored = await getPlatform()
    .data.credentials.list({ projectId })
    .catch(() => null);
  // The engine finds out by itself.
  if (!stored) return;
  const names = stored.map(({ name }) => name ?? '');
  for (const plan of plans) {
    const { ok, referenced, missing, message } = decideCredentialPreflight(plan, names);
    if (ok) continue;
    const details = { testPlanId: plan.id, data: { referenced, missing } };
    logRunLifecycle('WebRunnerRuntime', 'startRun:credential-preflight-refused', details);
    throw credentialPreflightRefusedError(message);
  }
}
