// Which reports of the agent are no defects of the app, and what it is told to do instead.
import { shouldRejectFabricatedLoginIdentityIssue } from '../accounts/testingEmailPolicy.ts';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { EnvState } from '../contracts/browserService.ts';
import type { VerificationConflict } from '../contracts/explorer.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { describeChange, firstInWords } from '../evidence/claims/changes.ts';
import { type ClaimArgs, rawNegativeStateClaimText } from '../evidence/claims/claimText.ts';
import { claimOf, refuteClaim } from '../evidence/claims/refuteClaim.ts';
import type { Refutation } from '../evidence/claims/rule.ts';
import { contentWords, holdsWord } from '../evidence/claims/sharedWords.ts';
import { weighClaim } from '../evidence/claims/weighClaim.ts';
import { killSwitchDisabled, valueGroundingEnforced } from '../ground/featureFlags.ts';
import { MOST_ACTIONS_OF_RUN } from '../loop/loopEvidence.ts';
import { sentencesOf } from '../reading/clauses.ts';
import { showsItsQuotes } from '../reading/shownQuotes.ts';
import { mentions } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import {
  describesTransientFeedbackVerification,
  positiveTransientTexts,
} from '../trace/transientAnnotations.ts';
import { lookAtPage } from './issueCapture.ts';
import type { IssueHost } from './issueHost.ts';
import { hasHadItsSay, isRepetition, reconsider } from './refusedIssues.ts';
import { readShownPages } from './shownPages.ts';

const CLICKS = actionsOf('click', 'menu');

export interface Weighed {
  /** Absent when the report may be filed. */
  refusal?: Refutation;
  /** It may be filed, although the judge gave no answer. */
  isUnweighed?: true;
  /** For its author: a fact that speaks against a part of it. */
  doubt?: string;
}

/** Judges a report by what the agent did and what the page shows now. */
export async function weighReport(
  runtime: IssueHost,
  args: ClaimArgs,
  { session, snapshotOnly }: ToolCallContext,
  page: EnvState | undefined,
): Promise<Weighed> {
  const text = rawNegativeStateClaimText(args);
  const { config } = session;
  const { actionsOfRun: actions } = runtime.loopEvidence;
  const isFabricated = shouldRejectFabricatedLoginIdentityIssue({
    text,
    config,
    hasProvisionedLoginIdentity: config.hasProvisionedLoginIdentity === true,
    usedCanonicalEmailForAccountCreation: runtime.emailState._canonicalEmailUsedForSignup,
    taskText: runtime._currentTaskDescription,
  });
  if (isFabricated) return refuse('fabricated_login_identity', FABRICATED_IDENTITY);

  // Once: a page that never answers is a defect, too.
  const hasHeard = (reason: string) =>
    runtime.turn.refusedIssues.some(({ refutation }) => refutation.reason === reason);
  if (page?.unread === 'late' && !hasHeard('page_not_read')) return refuse('page_not_read', PAGE_NOT_READ);
  const mayBeThere = page?.goesOn && !showsItsQuotes(page.aiSnapshot ?? '', claimOf(args));
  if (mayBeThere && !hasHeard('page_goes_on')) return refuse('page_goes_on', PAGE_GOES_ON);

  const isReadable = page?.snapshotKind === 'full' && !page.canvasDominant;
  const seenPages = isReadable ? await readShownPages(runtime, session.id) : undefined;
  const facts = { actions, page: isReadable ? page.aiSnapshot : undefined, seenPages };
  const limit = describesAutomationLimit(text) ? AUTOMATION_LIMIT : undefined;
  const objection = limit ?? refuteClaim(args, facts);
  const found = reconsider(runtime, args, objection);
  const refutation = found && mayEnforce(runtime, found) ? found : undefined;
  if (refutation && isRepetition(runtime, args)) return { refusal: refutation };

  if (hasHadItsSay(runtime, args)) return {};
  const picture = snapshotOnly ? undefined : page?.screenshot;
  const verdict = await weighClaim(runtime, args, {
    ...facts,
    picture,
    objection: refutation,
    isContinuation: isContinuation(runtime),
    hasRunBefore: runtime.turn.hasRunBefore,
  });
  if (verdict) return { refusal: verdict.refutation, doubt: verdict.doubt };
  // Whoever runs agents without judges wants none here either.
  return runtime.baseDeps.supervisorService ? { isUnweighed: true } : {};
}

const refuse = (reason: string, instruction: string): Weighed => ({ refusal: { reason, instruction } });

/** Whether more was done than the known actions: by earlier turns, by another agent, or too long ago. */
const isContinuation = ({ baseDeps, conversationTrace, loopEvidence }: IssueHost): boolean =>
  baseDeps.takesOverPage === true ||
  baseDeps.isBrowserUsed === true ||
  loopEvidence.actionsOfRun.length >= MOST_ACTIONS_OF_RUN ||
  // The first request stands right behind the prompt.
  conversationTrace.findLastIndex(({ _userTurnAt }) => _userTurnAt !== undefined) > 1;

/** Made-up quotes are only logged until somebody switches their refusal on. */
function mayEnforce(runtime: IssueHost, { reason, instruction }: Refutation): boolean {
  if (reason !== 'visible_quote_unconfirmed') return true;
  if (killSwitchDisabled('ISSUE_QUOTE_GROUNDING')) return false;
  const isEnforced = valueGroundingEnforced();
  const event = isEnforced ? 'rejected' : 'would_bounce';
  runtime.log('info', runtime.runtimeName, `issue_quote_grounding:${event}`, { instruction });
  return isEnforced;
}

const PAGE_NOT_READ =
  'The page gave no answer just now, so nobody can tell what it lacks. Look at it again, and report this if it still holds.';
const PAGE_GOES_ON =
  'This screen goes on further down, where you have not looked. If this is about something that you miss, scroll down until nothing more comes. If it is still missing, or about something else, report it again as it is.';
const FABRICATED_IDENTITY =
  'This login failure was produced by an identity you supplied yourself — the canonical testing email — not a credential provisioned for this account. That email is only for creating NEW accounts; it is not registered, so "account not found" is expected, not a product bug. Do not report it. Instead call exploration_blocked and state that no login email/username was provided for this account.';
const AUTOMATION_LIMIT: Refutation = {
  reason: 'automation_only',
  instruction:
    'Do not report automation/tooling limits as application bugs. Continue testing, or finish with assistant_v2_report if the user-visible behavior works.',
};

/** The app under test may itself be about automations, so only tools for testing count. */
const TESTING_TOOL =
  /\b(?:automated (?:tools?|testing|verification|browser)|testing tools?|tooling|screenshots?|snapshots?)\b/i;
const HARD_TO_CAPTURE =
  /\b(?:difficult|hard|unable|cannot|can't|failed|could not|too transient)\b[^.]{0,80}?\b(?:capture|verify|observe|verification)\b/i;

const describesAutomationLimit = (text: string): boolean =>
  sentencesOf(text).some(sentence => TESTING_TOOL.test(sentence) && HARD_TO_CAPTURE.test(sentence));

// ---- Feedback of the page

/** Whether a failed check was for a message that the page did show after the last click, but only for a moment. */
export function verificationConflictClearedByTransientFeedback(
  { loopEvidence }: Pick<IssueHost, 'loopEvidence'>,
  { check, target = '' }: VerificationConflict,
): boolean {
  const actions = loopEvidence.recentActionsSnapshot();
  const lastClick = actions.findLastIndex(({ toolName }) => CLICKS.has(toolName));
  if (lastClick < 0) return false;
  // "Copied" has often gone by the time the click is answered, and nobody can wait for it any more.
  const messages = actions[lastClick]!.changes?.filter(
    ({ what, role }) => what === 'came' && role === 'status',
  );
  if (target && messages?.some(({ name }) => mentions(name.toLowerCase(), target.toLowerCase()))) return true;
  if (!describesTransientFeedbackVerification(`${check} ${target}`)) return false;
  // Another friendly message says nothing about the one that was awaited.
  const awaited = contentWords(target);
  return actions
    .slice(lastClick + 1)
    .flatMap(({ pageSnapshot }) => positiveTransientTexts(pageSnapshot))
    .some(text => awaited.length === 0 || awaited.some(word => holdsWord(contentWords(text), word)));
}

// ---- Blocked for want of content

const MOST_NEWS = 6;

/** Refuses once to stop on a page that has gone on since the agent last saw it. After that the agent knows better. */
export async function maybeRejectBlockedNegativeState(
  runtime: IssueHost,
  _call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult | null> {
  if (runtime.turn.hasRefusedBlock) return null;
  const page = await lookAtPage(runtime, session, { fullSnapshot: true, afterLoading: true });
  const news = page?.changes?.filter(({ what, name }) => what === 'came' && /\p{L}{2}/u.test(name)) ?? [];
  if (news.length === 0) return null;
  runtime.turn.hasRefusedBlock = true;
  const told = firstInWords(news.map(describeChange), MOST_NEWS).join('; ');
  return answer({
    status: 'block_rejected',
    reason: 'page_has_changed',
    instruction: `The page has gone on since you last saw it: ${told}. Look whether you can go on now. If not, send this again.`,
  });
}
