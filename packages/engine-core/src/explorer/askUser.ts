// How an Explorer hands control back before its work is done: with a question, or with the news that it is stuck.
import type { SessionConfig } from '@zorvanta/shared-types';
import {
  EMAIL_WAIT_MARKER,
  EMAIL_WAIT_QUESTION_OPTIONS,
  formatWaitDuration,
} from '../accounts/emailWaitResumePolicy.ts';
import { hasEmailVerificationCapability } from '../accounts/testingEmailPolicy.ts';
import type { ExplorerResult, UserPause } from '../contracts/explorer.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { resumeInputAskUserEnabled } from '../ground/featureFlags.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { inSentences } from '../reading/words.ts';
import { answer, endTurnWith, textArgument } from '../runtime/toolAnswer.ts';
import { sanitizeObservedControlMalfunctions } from './draftSanitizing.ts';
import { askForSuppliedInput, buildWaitMarker, classifyAskUserPauseKind } from './pausedTaskResumePolicy.ts';
import { partialFindings } from './result.ts';
import type { Explorer } from './types.ts';
import { askAboutUnfiledFaults } from './unfiledFaults.ts';

// ---- A question to the user

export async function handleAskUser(
  runtime: Explorer,
  { args }: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult> {
  const { session } = context;
  // An empty question is refused before anything is posted or any result is set.
  const asked = textArgument(args.question).slice(0, MAX_TEXT_CHARS);
  if (!asked) return refuse('ask_user needs "question": the one thing that only the user can tell you.');
  const givenOptions = Array.isArray(args.options) ? args.options : [];
  // This has to come before the look for unfiled faults, because the waitMarker it returns decides
  // whether that look takes place.
  const final = finalizeAskUser(
    runtime,
    asked,
    givenOptions.map(option => String(option).trim()).filter(option => option !== ''),
    session,
    args.waiting_for,
  );
  // finalizeAskUser masks only the question and the options, so the reason needs its own pass
  // before it is posted with them.
  const reason = hideInbox(textArgument(args.context).slice(0, MAX_TEXT_CHARS), session.config);
  const told = { context, summary: inSentences([reason, asked]) };
  // Whoever goes on after the answer knows nothing of that. What is only late is no fault yet.
  const unfiled = final.waitMarker ? undefined : await askAboutUnfiledFaults(runtime, told);
  // An answer about unfiled faults takes the place of the question: endTurnWithQuestion does not
  // run, so the question is neither posted nor made the result of the turn.
  return unfiled ?? endTurnWithQuestion(runtime, { ...final, ...(reason && { context: reason }) });
}

/**
 * The limit holds for each text by itself, so a blocked call with three long texts can still carry
 * 18000 characters.
 */
const MAX_TEXT_CHARS = 6000;

/**
 * An ordinary answer without the end of the turn, so the agent can correct its call and go on.
 */
const refuse = (problem: string): ToolCallResult =>
  answer({
    status: 'error',
    error: `Nothing was done: ${problem}`,
    instruction: 'Call it again with that.',
  });

/**
 * Passed from finalizeAskUser to endTurnWithQuestion. Texts in it are already masked, and optional
 * parts are left out rather than left empty.
 */
export interface FinalQuestion {
  question: string;
  /** Why the agent asks. */
  context?: string;
  options?: string[];
  /** Opens the result's summary, so that the lead agent knows a wait that it can take up again. */
  waitMarker?: string;
  /**
   * Missing for a plain question while resumeInputAskUserEnabled() says no; both kinds of wait
   * have it regardless.
   */
  userPause?: UserPause;
}

/** Makes a question fit for the user, whoever raised it: the agent, its report or a wait without end. */
export function finalizeAskUser(
  runtime: Explorer,
  rawQuestion: string,
  rawOptions: readonly string[] | undefined,
  { config }: { config: SessionConfig },
  waitingForRaw: unknown,
): FinalQuestion {
  // Decided first because it outranks whatever the agent wrote in waiting_for: the pause then gets
  // the fixed name and marker of an email wait.
  const emailWait = isEmailWait(runtime, config);
  const awaited = textArgument(waitingForRaw);
  // "the verification email" matches here, "the big export" does not. Without access to an inbox
  // the first becomes a request to the user, the second stays a wait.
  const isOutOfSight =
    !emailWait && !hasEmailVerificationCapability(config) && VERIFICATION_MAIL.test(awaited);
  // Emptying this turns the wait into a question for input, which also keeps the wait choices away
  // from it.
  const waitingFor = isOutOfSight ? '' : awaited;
  const isWait = emailWait || waitingFor !== '';
  const masked = hideInbox(rawQuestion, config);
  const question = emailWait
    ? withEmailWaitNote(runtime, masked)
    : masked + (isOutOfSight ? ASK_FOR_MAIL : '');
  // The agent's options win, and an empty list counts as none. Only a wait falls back on the
  // standard choices; any other question then goes out without options.
  const choices = rawOptions?.length ? rawOptions : isWait ? EMAIL_WAIT_QUESTION_OPTIONS : [];
  const options = choices.length > 0 ? choices.map(option => hideInbox(option, config)) : undefined;
  const asked = { question, ...(options && { options }) };

  const kind = classifyAskUserPauseKind({ emailWait, hasWaitingFor: isWait });
  if (kind === 'email_wait') {
    const userPause: UserPause = { kind, waitingFor: 'the verification email', ...asked };
    return { ...asked, waitMarker: EMAIL_WAIT_MARKER, userPause };
  }
  if (kind === 'generic_wait') {
    return { ...asked, waitMarker: buildWaitMarker(waitingFor), userPause: { kind, waitingFor, ...asked } };
  }
  if (!resumeInputAskUserEnabled()) return asked;
  // Judged by the final wording, so the added request for the link or code counts too.
  const needsSuppliedInput = askForSuppliedInput(question);
  runtime.log('info', 'ExplorerRuntime', 'ask_user: input_wait pause', {
    needsSuppliedInput,
    questionPreview: question.slice(0, 120),
  });
  const userPause: UserPause = {
    kind,
    waitingFor: 'user-supplied input',
    needsSuppliedInput,
    ...asked,
  };
  return { ...asked, userPause };
}

/** Where agents have no inbox, waiting for it brings nothing: only the user can look. */
const VERIFICATION_MAIL = /\b(?:verif|confirm|activat)\w*\W+(?:e-?mail|mail|link|code)\b/i;
/**
 * Begins with a space because it is joined directly to the question.
 */
const ASK_FOR_MAIL = ' I cannot read that inbox: please send me the link or the code from the email.';

/** `findings` are what a report brings besides. */
export async function endTurnWithQuestion(
  runtime: Explorer,
  { question, context, options, waitMarker, userPause }: FinalQuestion,
  findings: Partial<ExplorerResult> = {},
): Promise<ToolCallResult> {
  // Posting comes first: if it fails, no result is set that claims to wait for an answer nobody
  // was asked for.
  await postModelMessage(runtime, {
    text: question,
    actionName: 'ask_user',
    actionArgs: { question, ...(context && { context }), ...(options && { options }) },
  });
  // The order of the spreads matters. What a report brings in findings comes last and replaces
  // fields of the same name, even status or summary. A marker stands before the question, as in
  // "ask_user: [wait: the big export] Ready?".
  runtime.turn.lastResult = {
    status: 'blocked',
    summary: `ask_user: ${waitMarker ? `${waitMarker} ` : ''}${question}`,
    ...partialFindings(runtime),
    ...(userPause && { userPause }),
    ...findings,
  };
  return endTurnWith({ status: 'awaiting_user_reply' });
}

/** The testing address is the system's own business: a user who writes to it would confuse the agents. */
function hideInbox(text: string, { testingEmailPolicy }: SessionConfig): string {
  const address = testingEmailPolicy?.canonicalEmail;
  // Without an address the text must stay untouched, since replacing an empty string would put the
  // words between all its characters.
  return address ? text.replaceAll(address, 'the testing inbox') : text;
}

// ---- Waiting for a verification email

function isEmailWait(runtime: Explorer, { testingEmailPolicy }: SessionConfig): boolean {
  // All four must hold. The strict comparison with 0 means that neither a count not yet set nor a
  // mail already found makes an email wait.
  return (
    testingEmailPolicy?.enabled === true &&
    testingEmailPolicy.canCheckInbox === true &&
    runtime.emailState._emailVerificationExpected &&
    runtime.emailState._lastCheckEmailCount === 0
  );
}

/**
 * Matches "45 s", "2 minutes" and "200ms", but not "3 steps", because a lone s must end the word.
 */
const NAMES_DURATION = /\d\s*(?:ms|s\b|sec|min|hour)/i;
const CLOSING_QUESTION = /what would you like to do\??$/i;

/**
 * Adds how long the wait has lasted, unless no check has been made yet or the agent gave a
 * duration itself, which a second figure might contradict.
 */
function withEmailWaitNote(runtime: Explorer, question: string): string {
  if (!runtime.emailState._firstCheckEmailAt || NAMES_DURATION.test(question)) return question;
  const note = describeEmailWaitSoFar(runtime.emailState);
  const trimmed = question.trim();
  // The note goes in front of a closing question so that the question stays last; otherwise it is
  // appended. A function as replacement keeps any dollar sign in the note from being read as a
  // pattern.
  return CLOSING_QUESTION.test(trimmed)
    ? trimmed.replace(CLOSING_QUESTION, () => `${note} What would you like to do?`)
    : `${trimmed} ${note}`;
}

/**
 * With two checks, the first 45 seconds ago, this says "after about 45 seconds (2 inbox checks)".
 * Below one second, or without a first check, it names no duration.
 */
export function describeEmailWaitSoFar({
  _checkEmailCallCount: checks,
  _firstCheckEmailAt: since,
}: Explorer['emailState']): string {
  const label = `${checks} inbox check${checks === 1 ? '' : 's'}`;
  const waited = since ? Date.now() - since : 0;
  return waited < 1000
    ? `The verification email has not arrived yet (${label}).`
    : `The verification email has not arrived after about ${formatWaitDuration(waited)} (${label}).`;
}

// ---- No way on

export async function handleBlocked(
  runtime: Explorer,
  { args }: ToolCall,
  _context: ToolCallContext,
): Promise<ToolCallResult> {
  // The names are in the same order as the variables they fill, so both lists have to change
  // together.
  const [attempted = '', obstacle = '', question = ''] = ['attempted', 'obstacle', 'question'].map(name =>
    textArgument(args[name]).slice(0, MAX_TEXT_CHARS),
  );
  // Either an obstacle or a question is enough; "attempted" alone tells the user nothing to act
  // on.
  if (!obstacle && !question) {
    return refuse(
      'exploration_blocked needs "attempted", "obstacle" and "question": what you tried, what prevented it, and what the user should decide.',
    );
  }
  // Only entries that survive the sanitizing are passed on. With none left the key is omitted from
  // both the message and the result.
  const malfunctions = sanitizeObservedControlMalfunctions(args.observedControlMalfunctions);
  const evidence = malfunctions.length > 0 ? { observedControlMalfunctions: malfunctions } : {};
  await postModelMessage(runtime, {
    text: question || obstacle,
    actionName: 'exploration_blocked',
    actionArgs: { attempted, obstacle, question, ...evidence },
  });
  // The malfunctions of this call come after the partial findings and so replace a field of the
  // same name there. No userPause is set, unlike after most questions.
  runtime.turn.lastResult = {
    status: 'blocked',
    summary: `Blocked: ${obstacle}`,
    ...partialFindings(runtime),
    ...evidence,
  };
  return endTurnWith({ status: 'awaiting_user_guidance' });
}
