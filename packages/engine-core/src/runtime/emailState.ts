/*
 * Manages a session's access to its test inbox and remembers what was found there.
 * ensureTestingEmailPolicyAttached puts a policy into the session's configuration, and
 * handleCheckEmail later reads that policy to decide whether, and for which address, it may ask
 * the e-mail service. Mail that arrives is counted, and its text and links are kept within the
 * state until forgetTest clears them. Failures on both paths are logged and turned into a return
 * value: the unchanged session, or an error response for the model.
 */
import type { ChatSession, SessionConfig, TestingEmailPolicy } from '@zorvanta/shared-types';
import { htmlToComparableText } from '../accounts/emailVerificationGate.ts';
import { getTestingEmailPolicy } from '../accounts/testingEmailPolicy.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolSetRequest } from '../contracts/loop.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import type { IEmailService, InboxEmail } from '../contracts/services.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import { pause, unlessAborted } from '../ground/abort.ts';
import { resolvePositiveIntEnv } from '../ground/env.ts';
import type { ToolSet } from '../llm/modelClient.ts';

export const MAX_FETCHED_EMAIL_ENTRIES = 5;
/** Of one entry, and of all together. */
export const MAX_FETCHED_EMAIL_CHARS = 20_000;
/**
 * With the default limit below, a replay polls up to twelve times after its first fetch: 180,000 /
 * 15,000 = 12, if the fetches themselves take no time.
 */
const REPLAY_POLL_INTERVAL_MS = 15_000;
const REPLAY_POLL_LIMIT_MS = 180_000;

/**
 * What the state needs from its runtime. The members are read at the time of use, so the host may
 * change its signal or services between calls.
 */
export interface EmailStateHost {
  readonly sessionId: string;
  readonly runtimeName: string;
  readonly baseDeps: Pick<BaseDeps, 'chatRepo' | 'emailService' | 'emailPolicyResolver'>;
  /**
   * Undefined when there is no run to stop. One inbox read keeps the signal it started with, even
   * over many polls.
   */
  readonly runAbortSignal: AbortSignal | undefined;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
  getToolSet(request: ToolSetRequest): ToolSet;
}

/** The address that agents sign up with: who may read its inbox, and what was found there. */
export class EmailState {
  /** Successful ones, also when they found no mail. */
  _checkEmailCallCount = 0;
  /**
   * Null means that no check has succeeded yet, while 0 means that the latest successful one found
   * an empty inbox.
   */
  _lastCheckEmailCount: number | null = null;
  /**
   * Milliseconds since the epoch, set by the first successful check and left alone by later ones.
   */
  _firstCheckEmailAt: number | null = null;
  /** The inbox gave no answer to the latest check. */
  isInboxUnreadable = false;
  /** The app under test announced a verification e-mail, so a code must come from the inbox. */
  _emailVerificationExpected = false;
  _canonicalEmailWritten = false;
  _canonicalEmailUsedForSignup = false;
  /** Oldest first. A typed verification code must occur here. Never logged or shown. */
  readonly _fetchedEmailTexts: string[] = [];
  /** Addresses to which that mail leads. */
  readonly mailedLinks = new Set<string>();
  readonly #host: EmailStateHost;

  constructor(host: EmailStateHost) {
    this.#host = host;
  }

  /** For a test that has nothing to do with the last one. */
  forgetTest(): void {
    this._checkEmailCallCount = 0;
    this._lastCheckEmailCount = null;
    this._firstCheckEmailAt = null;
    this.isInboxUnreadable = false;
    this._emailVerificationExpected = false;
    this._canonicalEmailWritten = false;
    this._canonicalEmailUsedForSignup = false;
    // Emptied in place, as the field is readonly: whoever holds this array sees it cleared as
    // well. The policy lives in the session's configuration and survives this reset.
    this._fetchedEmailTexts.length = 0;
    this.mailedLinks.clear();
  }

  /** Never fails a turn: without a policy, agents are refused an inbox. */
  async ensureTestingEmailPolicyAttached(
    session: ChatSession,
    { forceRefresh = false }: { forceRefresh?: boolean } = {},
  ): Promise<ChatSession> {
    const { baseDeps, runtimeName } = this.#host;
    const { emailPolicyResolver } = baseDeps;
    // A policy already present is kept unless a refresh is forced. Without a resolver even a
    // forced refresh returns the session as it is, with its old policy.
    if ((session.config.testingEmailPolicy && !forceRefresh) || !emailPolicyResolver) return session;

    const sessionId = session.id;
    const warn = (msg: string, details?: object) =>
      this.#host.log('warn', runtimeName, msg, { sessionId, ...details });
    let policy: TestingEmailPolicy | null;
    try {
      policy = await emailPolicyResolver(sessionId);
    } catch (error) {
      warn('emailPolicyResolver threw', { error: messageOf(error) });
      // A failed refresh also ends here, so the session keeps whatever policy it had before.
      return session;
    }
    if (!policy) {
      warn('ensureTestingEmailPolicyAttached:resolver returned null');
      return session;
    }
    // Builds a new session and leaves the given one untouched. Callers must go on with the
    // returned object, or they will not see the policy.
    const attached = { ...session, config: withPolicy(session.config, policy) };
    try {
      // Only the configuration: the rest of the record may have changed since this copy was read.
      await baseDeps.chatRepo.updateSessionFields(sessionId, { config: attached.config });
    } catch (error) {
      warn('failed to persist testing email policy', { error: messageOf(error) });
      // The copy with the policy is dropped, so that the session in memory does not claim a
      // configuration that was never stored.
      return session;
    }
    const { inboxEmail, canCheckInbox } = policy;
    const details = { sessionId, inboxEmail, canCheckInbox };
    this.#host.log('info', runtimeName, 'attached testing email policy', details);
    return attached;
  }

  /** The model names an address too, but only the session's own is ever read. */
  async handleCheckEmail(_call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    const { sessionId, baseDeps } = this.#host;
    const { session } = context;
    const { userProvidedTestEmail, isTestPlanReplay } = session.config;
    // Checked before the policy: an address of the user's own rules out the inbox even if the
    // session also has a policy that could read one.
    if (userProvidedTestEmail) {
      const details = { userProvidedTestEmail, sessionId };
      this.#log('info', 'check_email refused: user-provided identity active', details);
      const request = `"Please paste the verification link or code that was sent to ${userProvidedTestEmail}"`;
      const wayOut =
        'ask_user' in this.#host.getToolSet(context)
          ? `call ask_user with the question ${request}.`
          : `call exploration_blocked with obstacle starting ${request}. The Coordinator will surface that to the user via ask_user.`;
      return refusal(
        `Refused: this run uses a user-provided email identity (${userProvidedTestEmail}). The user owns that inbox — I cannot read it. If the page requires a verification link or code, ${wayOut}`,
      );
    }
    const policy = getTestingEmailPolicy(session.config);
    // Covers both a missing policy and one without inbox access. The text also tells the model not
    // to make up an address as a way out.
    if (!policy?.canCheckInbox) {
      return refusal(
        'Email verification inbox access is not configured for this session. I must not invent or check placeholder email addresses.',
      );
    }
    if (!baseDeps.emailService) {
      return refusal(
        'Email verification inbox access is unavailable in this runtime. I must block instead of continuing account creation.',
      );
    }
    // The service is asked for this address, not for the policy's inboxEmail.
    const email = policy.canonicalEmail;
    try {
      const emails = await this.#readInbox(baseDeps.emailService, email, isTestPlanReplay === true);
      // Comes after the read has succeeded. When the read throws, the counters and the time of the
      // first check stay as they were.
      this.#countCheck(emails);
      const count = emails.length;
      this.#log('info', 'check_email', { email, requestedEmailNormalized: true, count });
      // Takes the place of the list when no mail was found, so `emails` in the response is either
      // an array or this sentence.
      const nothing = `No recent emails found for ${email}. If registration was just submitted, wait 10-20 seconds and try again.`;
      return {
        response: {
          status: 'ok',
          email,
          requestedEmailNormalized: true,
          emails: count > 0 ? emails : nothing,
        },
        isMetaTool: true,
      };
    } catch (error) {
      // A run stopped during the read ends up here as well, not just a failing service. The next
      // successful check resets the flag.
      this.isInboxUnreadable = true;
      this.#log('error', 'check_email:error', { email, error: messageOf(error) });
      return refusal(`Failed to fetch emails: ${messageOf(error)}`);
    }
  }

  /**
   * Turns all mails of one check into a single entry, then drops old entries until both limits
   * hold. The HTML part is reduced to its text, since a code may occur only there.
   */
  retainFetchedEmailContent(emails: InboxEmail[]): void {
    const texts = emails.map(({ subject = '', text = '', html = '' }) =>
      [subject, text, htmlToComparableText(html)].join('\n'),
    );
    // The limits below apply to texts alone: links outlive the entry they came with.
    for (const link of emails.flatMap(({ links = [] }) => links)) this.mailedLinks.add(link);
    const kept = this._fetchedEmailTexts;
    // The cut takes the end of the joined text, so in a large batch the last mails lose their
    // content first.
    kept.push(texts.join('\n').slice(0, MAX_FETCHED_EMAIL_CHARS));
    // Either limit is enough. Entries of 9,000, 9,000 and 5,000 characters are just three, but
    // their 23,000 exceed the common limit: the oldest goes and 14,000 remain.
    const isOverfull = () =>
      kept.length > MAX_FETCHED_EMAIL_ENTRIES ||
      kept.reduce((sum, entry) => sum + entry.length, 0) > MAX_FETCHED_EMAIL_CHARS;
    // The newest entry is never removed. Its own cut above already ensures that it fits alone.
    while (kept.length > 1 && isOverfull()) kept.shift();
  }

  /** A plan's next step needs the mail, and nobody is there to ask again: a replay waits for it. */
  async #readInbox(service: IEmailService, email: string, isReplay: boolean): Promise<InboxEmail[]> {
    const signal = this.#host.runAbortSignal;
    const fetchEmails = () => unlessAborted(signal, () => service.fetchRecentEmails(email));
    let emails = await fetchEmails();
    // Outside a replay an empty inbox is a valid answer: the model is told to wait and can call
    // again.
    if (!isReplay || emails.length > 0) return emails;

    const deadline = Date.now() + resolvePositiveIntEnv('EMAIL_REPLAY_POLL_MS', REPLAY_POLL_LIMIT_MS);
    let polls = 0;
    // The deadline is tested before the pause, so the last poll may come after it. With a limit of
    // 20 seconds, polls would run at about 15 and 30 seconds.
    while (emails.length === 0 && Date.now() < deadline) {
      // Given the signal so that a stop need not wait for the interval to end. The error leaves
      // the loop and is answered in handleCheckEmail.
      await pause(REPLAY_POLL_INTERVAL_MS, signal);
      emails = await fetchEmails();
      polls += 1;
    }
    this.#log('info', 'check_email:replay_poll', { email, polls, found: emails.length });
    return emails;
  }

  /**
   * Runs once for a whole read: a replay that polled twelve times still counts as one check.
   */
  #countCheck(emails: InboxEmail[]): void {
    this.isInboxUnreadable = false;
    this._firstCheckEmailAt ??= Date.now();
    this._checkEmailCallCount += 1;
    this._lastCheckEmailCount = emails.length;
    // An empty list would otherwise be kept as an empty text, and could push real mail out of the
    // five places.
    if (emails.length > 0) this.retainFetchedEmailContent(emails);
  }

  #log(level: LogLevel, msg: string, data: object): void {
    this.#host.log(level, 'BaseRuntime', msg, data);
  }
}

function withPolicy(config: SessionConfig, testingEmailPolicy: TestingEmailPolicy): SessionConfig {
  // A set, because a refreshed policy meets a configuration that may already list the capability.
  // A missing list gives an empty set.
  const capabilities = new Set(config.availableCapabilities?.capabilities);
  if (testingEmailPolicy.canCheckInbox) capabilities.add('email_verification');
  // With no capabilities, `false` is spread, which adds nothing: the key is not set to an empty
  // list.
  return {
    ...config,
    testingEmailPolicy,
    ...(capabilities.size > 0 && { availableCapabilities: { capabilities: [...capabilities] } }),
  };
}

/**
 * Refusals are returned, not thrown, so that the model reads the reason as the tool's response and
 * can choose another way.
 */
const refusal = (error: string): ToolCallResult => ({
  response: { status: 'error', error },
  isMetaTool: true,
});
