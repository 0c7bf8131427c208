// The agent's browser with a stored password, "Shop", and a site that can lead it anywhere.
import { afterAll, beforeAll, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { ActionCall, ActionOutcome } from '../actions/action.ts';
import { startTestSite, type TestSite } from '../navigation/site.fixture.ts';
import { typeCredential } from './typeCredential.ts';

/** For one test file. */
export function openSecretStage() {
  const { openSession, service } = openAgentBrowser();
  const host = service as unknown as {
    dispatchPlatformAction(call: ActionCall): Promise<ActionOutcome> | undefined;
  };
  const stage = {
    openSession,
    service,
    site: undefined as unknown as TestSite,
    /** Of the same server, and somebody else's. */
    elsewhere: (path = '') => `http://keys.localhost:${stage.site.port}${path}`,
    /** Whoever writes such a link can also say that it comes back. */
    signIn: () => stage.elsewhere(`/login?redirect_uri=${encodeURIComponent(stage.site.url)}`),
    at: (path: string) => `${stage.site.url}${path}?to=${encodeURIComponent(stage.signIn())}`,
    ownApp: () => ({ hosts: [], files: [], secretHosts: [new URL(stage.site.url).host] }),
  };
  beforeAll(async () => {
    stage.site = await startTestSite();
    vi.spyOn(host, 'dispatchPlatformAction').mockImplementation(call =>
      call.action === 'type_project_credential_at'
        ? typeCredential(call as ActionCall<'type_project_credential_at'>, 'hunter-2024')
        : undefined,
    );
  });
  afterAll(() => {
    vi.restoreAllMocks();
    stage.site.close();
  });
  return stage;
}
