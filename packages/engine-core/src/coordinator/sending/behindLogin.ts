// Without an account nobody sees what lies behind a login. With one, an agent signs in, and the next one looks around from
// there, in the same browser.
import type { ChatSession } from '@zorvanta/shared-types';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import type { DiscoveredArea } from '../../contracts/explorer.ts';
import type { CredentialSummary } from '../../contracts/services.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { comparableUrl } from '../project/webAddresses.ts';
import { hasTested } from './child/testedAreas.ts';
import { spawn } from './spawn.ts';

type KnownPage = Pick<DiscoveredArea, 'name' | 'url'>;

/** Only pages that are not known. None without an account, or where it does not get in. */
export async function mapBehindLogin(
  runtime: LeadAgent,
  session: ChatSession,
  known: readonly KnownPage[],
): Promise<DiscoveredArea[]> {
  const accounts = await listTestAccounts(runtime.baseDeps, session.projectId).catch(() => []);
  // The request may bring one, or name it.
  const isNamed = ({ name, login = '' }: CredentialSummary) =>
    [name, login].some(word => word && runtime.turn.goal.includes(word));
  const account = accounts.find(isNamed) ?? accounts[0];
  if (!account || runtime.turn.isPaused) return [];
  // Where a code is missing the app is tested without these pages, and nobody has to wait for the user.
  const alone = { ...session, config: { ...session.config, autoApprove: true } };
  const { initialUrl: url } = session.config;
  const place = url && url !== 'about:blank' ? `Go to ${url}. ` : '';
  const signedIn = await spawn(runtime, {
    session: alone,
    args: {
      type: 'explorer',
      // An area may be called "Sign in", and is tested by somebody else.
      label: 'Signing in',
      prompt: `${place}Log in using the stored credential '${account.name}', and make sure that you are signed in. Test nothing else, never register, and stay signed in.`,
      authMode: 'precondition',
      max_iterations: 25,
    },
  });
  if (signedIn.kind !== 'ended' || !hasTested(signedIn.child)) return [];

  const pages = known.map(({ name, url: address }) => `- ${[name, address].filter(Boolean).join(' ')}`);
  const looked = await spawn(runtime, {
    session: alone,
    args: {
      type: 'explorer',
      label: 'Behind the login',
      prompt: [
        `${place}The browser is signed in, and has to stay so: never log out. Map only the pages that one sees signed in, such as a dashboard, settings or an admin area. Report them in discoveredAreas. Skip these, which are known:`,
        ...pages,
      ].join('\n'),
      is_discovery: true,
    },
  });
  const { discoveredAreas = [] } = (looked.kind === 'ended' && looked.child.result) || {};
  const isKnown = (area: KnownPage) =>
    known.some(({ name, url: address }) =>
      area.url
        ? comparableUrl(area.url, url) === comparableUrl(address, url)
        : areaLabelKey(area.name) === areaLabelKey(name),
    );
  return discoveredAreas.filter(area => !isKnown(area)).map(area => ({ ...area, requires_auth: true }));
}

/** For a scope that was made before anybody could see the page. */
export const planFor = ({ name, url, description, interactive }: DiscoveredArea): PlanItem => ({
  area: name,
  url,
  focus: [description, ...interactive].filter(Boolean).slice(0, 8),
  authMode: 'precondition',
  authSurfaceKind: 'authenticated_area',
});
