// The first thing that an Explorer reads of its task.
import type { AreaIntent } from '@zorvanta/shared-types';
import { passwordsFor } from '../../../accounts/projectCredentials.ts';
import { listTestAccounts } from '../../../accounts/testAccounts.ts';
import { getUserProvidedTestEmail, isPasswordField } from '../../../accounts/testingEmailPolicy.ts';
import type { ExplorerResult } from '../../../contracts/explorer.ts';
import type { CredentialSummary } from '../../../contracts/services.ts';
import { unlessElsewhere } from '../../conversation/prompt/sessionConfig.ts';
import type { LeadAgent } from '../../lead.ts';
import { requiresSignIn } from '../decideOrder.ts';
import type { ChildBrowser, ExplorerOrder, FoundBrowser } from '../order.ts';
import { entranceOf } from './childSession.ts';

/**
 * Puts the sections together in reading order, parted by blank lines. A section that does not
 * apply comes out as undefined, false, zero or an empty string, and the filter drops it, so the
 * helpers need no placeholder text.
 */
export async function buildChildPrompt(
  runtime: LeadAgent,
  order: ExplorerOrder,
  { found }: ChildBrowser,
): Promise<string> {
  const { prompt, intent, wall, context, resumes, max_iterations: budget } = order;
  // Whoever takes over finds the account signed in.
  const signIn = found?.isOpen ? undefined : await userSignIn(runtime, order);
  const entrance = entranceOf(order);
  // The default lets a missing address and a blank page count as the same case: neither gives a
  // hasAddress.
  const { platform, initialUrl = 'about:blank' } = order.session.config;
  const hasAddress = platform !== 'mobile' && initialUrl !== 'about:blank';
  // The sign-in comes before the task and sets it off under a heading, because its steps speak of
  // "the task below".
  return [
    signIn ? `${signIn}\n\nTask instructions:\n\n${prompt}` : prompt,
    found && describeBrowser(found),
    resumes?.result && describeWork(resumes.result),
    wall,
    // Whoever has named a scope has read where the user wants it.
    hasAddress && !intent.scope && runtime.turn.lane === 'explorer_direct' && unlessElsewhere(initialUrl),
    intent.scope && describeScope(intent),
    entrance && describeEntrance(entrance),
    context && `CONTEXT FROM PRIOR AGENTS:\n${context}`,
    budget && `ITERATION BUDGET: ${budget} (wrap up before this limit)`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Hardly any page can be tested alone: what is in a cart comes from other pages. */
function describeScope({ scope = [], isDiscovery, allowExternalNavigation }: AreaIntent): string {
  // Left out for a discovery, which then reads the scope line and, unless external navigation is
  // allowed, the line about other websites.
  const way =
    "Test nothing else. Where the way to it, what it needs or what it changes lies on other pages of the app, follow the app's links there and come back.";
  return [
    `STAY WITHIN SCOPE: ${scope.join(', ')}`,
    !isDiscovery && way,
    !allowExternalNavigation && 'Do not open links to other websites: record where they lead.',
  ]
    .filter(Boolean)
    .join('\n');
}

const describeEntrance = (address: string): string =>
  `The user enters the app by ${address}, which may decide what version of it one sees. Your browser has been there already. The plan in your report begins with that address, too.`;

function describeBrowser({ isOpen, lastUrl }: FoundBrowser): string {
  // Begins with a space and has no full stop, because each branch below goes on with a colon and
  // its own advice. Without a last page it is empty, and the whole clause disappears with it.
  const place = lastUrl ? ` The last page was ${lastUrl}` : '';
  // An open browser still holds the page, the entries and the sign-in, so repeating steps would do
  // them twice. After a closed one, steps have to be repeated to get back, but what the app has
  // already saved outlives the browser, hence the ban on creating things again.
  const state = isOpen
    ? `What it had open is yours now, with all that it had entered and with its sign-in.${place && `${place}: if another one is open, go back there.`} Go on from there, and repeat nothing that is done.`
    : `Its browser has been closed since, and yours is new: you may have to sign in again, and what was only typed in is gone.${place && `${place}: begin there.`} Repeat what is needed to get back to where it was, but never create the same thing twice.`;
  return `You take over from an agent that had to stop. ${state}`;
}

/** The other agent's plan and issues stay. Only what is in between has to be done. */
function describeWork({ draftTestCase, issues }: ExplorerResult): string {
  // No draft counts as no steps. Two steps and no issues give three lines, the introduction and
  // one for each step; with neither steps nor issues the text is empty and buildChildPrompt drops
  // the section.
  const steps = draftTestCase?.steps.map(({ text }) => `- ${text}`) ?? [];
  const titles = issues.map(({ title }) => `- ${title}`);
  return [
    ...(steps.length > 0 ? [REPORT_FOR_BOTH, ...steps] : []),
    ...(titles.length > 0 ? ['It has reported these issues, which stay reported:', ...titles] : []),
  ].join('\n');
}

/** Nobody else tells what it has tested, and the user would read that nobody had. */
const REPORT_FOR_BOTH =
  'It had done this. Your report is for both of you: its plan begins with that, and its coverage tells of that, too:';

// ---- The user's own account

async function userSignIn(runtime: LeadAgent, order: ExplorerOrder): Promise<string | undefined> {
  const { session, intent } = order;
  const email = getUserProvidedTestEmail(session.config);
  // Both are needed: an address from the user, and a task that requires signing in.
  if (!email || !requiresSignIn(intent)) return undefined;
  // A list that cannot be read counts as empty. The agent then starts without the sign-in section
  // instead of not starting.
  const accounts = await listTestAccounts(runtime.baseDeps, session.projectId).catch(() => []);
  // These are names of saved credentials, which the agent hands to its tools, so no secret gets
  // into the prompt. The first is to be tried first, the second is the fallback in step 4, and
  // further ones are ignored.
  const [password, newer] = passwordsOf(accounts, email);
  return password && describeSignIn(email, password, session.config.platform === 'mobile', newer);
}

/** Another account's secret in the password field would look like a defect of the login. */
function passwordsOf(accounts: CredentialSummary[], email: string): string[] {
  const own = passwordsFor(email, accounts);
  if (own.length > 0) return own;
  // Only entries without a login qualify, and a login of mere spaces counts as none. At most one
  // name is returned, so a guess like this never offers a second password.
  return accounts
    .flatMap(({ name, login }) => (!login?.trim() && isPasswordField({ label: name }) ? name : []))
    .slice(0, 1);
}

/** What stands in the two fields, by the tools that the agent has. */
const fillIn = (email: string, credentialName: string, isPhone: boolean): string =>
  isPhone
    ? `2. Tap the e-mail or user-name field and type ${email} with "mobile_type_text".
3. Tap the password field and call "mobile_type_credential" with credentialName "${credentialName}".`
    : `2. Type ${email} into the e-mail or user-name field with "type_text_at".
3. On the password field call "type_project_credential_at" with credentialName "${credentialName}".`;

/**
 * The backslash keeps the text from beginning with an empty line. Steps 2 and 3 come from fillIn,
 * so the numbering holds only while that returns exactly these two.
 */
const describeSignIn = (email: string, credentialName: string, isPhone: boolean, newer?: string): string => `\
═══ MODE A — USER-PROVIDED IDENTITY (deterministic login override at dispatch) ═══
The user gave you an account of their own. Sign in with it first, then go on with the task below: signing in is the first step and not the whole job.
Hard rules that always apply here: never sign up, create an account or send a registration form, which needs the user's consent. Use no other address than ${email}. Do not call "check_email", since the user owns that inbox. Never make address or password unique or random: every run uses the same.
Login (do this first):
1. Go to the login screen, unless you are there.
${fillIn(email, credentialName, isPhone)}
4. Submit, and give the redirect back from a hosted sign-in page a few seconds.${newer ? ` If the password is refused, try "${newer}" once, which is another one of this account, and say in your report which of them worked.` : ''}
5. If the sign-in fails in any way (wrong password, account not found, "Invalid email or password", captcha, a second factor, a rate limit, an e-mail to be verified), call "assistant_v2_report" with a summary that begins with exactly "login_failed: " and the site's own message. Then stop: no sign-up, no endless retries.
6. Once you really are signed in, as a dashboard or the account's name shows, do the whole task in the same session.
7. At the end call "assistant_v2_report" with a draft test case of the whole flow: go to the login screen, enter ${email}, enter the password through the saved credential "${credentialName}", submit, verify the signed-in state, then the steps of the task. If the task was the sign-in alone, the summary is "login_ok: ${email}".`;
