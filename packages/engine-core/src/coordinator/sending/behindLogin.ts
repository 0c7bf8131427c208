// Without an account nobody sees what lies behind a login. With one, an agent signs in, and the next one looks around from
// there, in the same browser.
import type { ChatSession } from '@zorvanta/shared-types';
import { SECRET_NAME } from '../../accounts/accountWords.ts';
import { isFurtherPassword } from '../../accounts/projectCredentials.ts';
import { isLoginClassArea } from '../../accounts/signupArea.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import type { PlanItem } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { DiscoveredArea } from '../../contracts/explorer.ts';
import type { CredentialSummary } from '../../contracts/services.ts';
import { forgetResults } from '../chat/unfinishedWork.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { askForLabel } from '../hearing/label.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { comparableUrl } from '../project/webAddresses.ts';
import { onOwnSite } from '../scoping/ownSite.ts';
import { hasTested } from './child/testedAreas.ts';
import { SIGNING_IN } from './order.ts';
import { spawn } from './spawn.ts';
import { wordsBehindRun } from './userWords.ts';

type KnownPage = Pick<DiscoveredArea, 'name' | 'url'> & Partial<DiscoveredArea>;

/** Only pages that are not known. None without an account, or where it does not get in. */
export async function mapBehindLogin(
  runtime: LeadAgent,
  session: ChatSession,
  known: readonly KnownPage[],
): Promise<DiscoveredArea[]> {
  if (runtime.turn.isAsGuest || runtime.turn.isPaused) return [];
  const stored = await listTestAccounts(runtime.baseDeps, session.projectId).catch(() => []);
  const accounts = stored.filter(each => !isFurtherPassword(each));
  const account = accounts.length > 1 ? await accountWanted(runtime, accounts) : accounts[0];
  if (!account) return [];
  // Where a code is missing the app is tested without these pages, and nobody has to wait for the user.
  const alone = { ...session, config: { ...session.config, autoApprove: true } };
  const { initialUrl: url } = session.config;
  const place = url && url !== 'about:blank' ? `Go to ${url}. ` : '';
  const signedIn = await spawn(runtime, {
    session: alone,
    args: {
      type: 'explorer',
      label: SIGNING_IN,
      prompt: `${place}Log in using the stored credential '${account.name}', and make sure that you are signed in. Test nothing else, never register, and stay signed in.`,
      authMode: 'precondition',
      max_iterations: 25,
    },
  });
  if (signedIn.kind !== 'ended') return [];
  const { child } = signedIn;
  if (!hasTested(child)) {
    if (isWithoutLogin(child, known)) await leaveOut(runtime, session, child, account.name);
    return [];
  }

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
  const { discoveredAreas: found = [] } = (looked.kind === 'ended' && looked.child.result) || {};
  const discoveredAreas = onOwnSite(
    found,
    found.map(area => area.url),
    url ?? '',
  );
  const isKnown = (area: KnownPage) =>
    known.some(({ name, url: address }) =>
      area.url
        ? comparableUrl(area.url, url) === comparableUrl(address, url)
        : areaLabelKey(area.name) === areaLabelKey(name),
    );
  return discoveredAreas.filter(area => !isKnown(area)).map(area => ({ ...area, requires_auth: true }));
}

/** Whoever sees other pages than the user's own role would judge another app. */
async function accountWanted(
  runtime: LeadAgent,
  accounts: readonly CredentialSummary[],
): Promise<CredentialSummary | undefined> {
  // "Leave Maria's account alone" may have been said long before.
  const words = wordsBehindRun(runtime.turn);
  const listed = accounts.slice(0, MOST_ACCOUNTS).map((account, index) => {
    const token = `ACCOUNT_${String.fromCharCode(FIRST_LETTER + index)}`;
    return { account, token, line: `${token}: ${account.name} ${account.login ?? ''}` };
  });
  const question = {
    system: WHICH_ACCOUNT,
    prompt: [...listed.map(({ line }) => line), '', "The user's words, the latest last:", words].join('\n'),
    timeoutMs: 15_000,
  };
  const labels = Object.fromEntries(listed.map(({ token, account }) => [token, account]));
  const answer = await askForLabel(runtime, 'Choosing an account', question, labels);
  const isNamed = ({ name, login = '' }: CredentialSummary) =>
    [name, login].some(word => word && words.includes(word));
  return answer?.label ?? accounts.find(isNamed) ?? accounts[0];
}
const MOST_ACCOUNTS = 26;
const FIRST_LETTER = 65;
const WHICH_ACCOUNT =
  'An agent signs in to the app that a user wants tested, and others look at it as that account sees it. Respond with exactly one token, that of the account to use: the one that the user names or means by a role, and none that they do not want. If they say nothing of it, the one that is likely to see most.';

/** Neither the pages nor what was done on them tell of a login, and nothing else stood in the way. */
function isWithoutLogin({ result }: ChildState, known: readonly KnownPage[]): boolean {
  if (!result || result.blockKind || result.issues.length > 0) return false;
  const seen = known.flatMap(({ name, interactive = [] }) => [name, ...interactive]);
  const isOfLogin = (text: string) =>
    /\bcredential\b/.test(text) || isLoginClassArea({ area: text }) || SECRET_NAME.test(text);
  return ![...seen, ...(result.deeds ?? [])].some(isOfLogin) && !known.some(page => page.requires_auth);
}

/** The user has asked for no sign-in, and without a login the test lacks nothing. */
async function leaveOut(
  runtime: LeadAgent,
  session: ChatSession,
  child: ChildState,
  account: string,
): Promise<void> {
  runtime.turn.childStates.delete(child.id);
  await forgetResults(runtime, [child]);
  const text = `I found no login in the app, so nobody has signed in as ${account}.`;
  await emitCoordinatorMessage(runtime, session, text);
}

/** For a scope that was made before anybody could see the page. */
export const planFor = ({ name, url, description, interactive }: DiscoveredArea): PlanItem => ({
  area: name,
  url,
  focus: [description, ...interactive].filter(Boolean).slice(0, 8),
  authMode: 'precondition',
  authSurfaceKind: 'authenticated_area',
});
