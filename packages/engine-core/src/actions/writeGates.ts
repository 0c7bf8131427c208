// What agents write about e-mail: the testing address into sign-up forms, and codes that arrive by mail.
import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { evaluateVerificationCodeWrite } from '../accounts/emailVerificationGate.ts';
import {
  indicatesAccountCreationIntent,
  indicatesEmailVerificationIntent,
} from '../accounts/testingEmailIntent.ts';
import {
  getActiveTestEmail,
  isTestEmailMarker,
  normalizeEmail,
  shouldBlockDiscoveryEmailWrite,
  shouldNormalizeTestingEmailWrite,
  writtenText,
} from '../accounts/testingEmailPolicy.ts';
import { browserActionsOf } from '../contracts/actionKinds.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import type { RuntimeHooks } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { killSwitchDisabled } from '../ground/featureFlags.ts';
import type { EmailState } from '../runtime/emailState.ts';

interface Logger {
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

export type EmailFacts = Pick<
  EmailState,
  | '_canonicalEmailWritten'
  | '_canonicalEmailUsedForSignup'
  | '_emailVerificationExpected'
  | '_fetchedEmailTexts'
>;

export interface EmailHost extends Pick<RuntimeHooks, 'currentPlanStepText'> {
  readonly emailState: EmailFacts;
  readonly _currentTaskDescription: string | undefined;
  /** In this chat, or in the one that has sent the agent out. */
  readUserMessages?(sessionId: string): Promise<string[]>;
}

/** What the agent works on now, in the words of whoever asked for it. */
export function necessityContextText(
  host: Omit<EmailHost, 'emailState' | 'readUserMessages'>,
): string | undefined {
  return host.currentPlanStepText()?.trim() || host._currentTaskDescription?.trim() || undefined;
}

/** Counts before the write is tried, and also when it is refused or fails. */
export function noteTestingEmailWrite(host: EmailHost, call: ToolCall, config: SessionConfig): void {
  if (!writesTestingEmail(host, call, config)) return;
  const { emailState } = host;
  const { intent, screen, stepText } = call.args;
  emailState._canonicalEmailWritten = true;
  if (indicatesEmailVerificationIntent(intent, screen, stepText))
    emailState._emailVerificationExpected = true;
  if (indicatesAccountCreationIntent(intent, screen, stepText))
    emailState._canonicalEmailUsedForSignup = true;
}

/** Mail to any other address, such as one that the task names, is not ours to wait for. */
function writesTestingEmail(host: EmailHost, { name, args }: ToolCall, config: SessionConfig): boolean {
  const text = writtenText(name, args);
  const email = getActiveTestEmail(config);
  if (!email) return false;
  if (isTestEmailMarker(text) || normalizeEmail(text) === email) return true;
  // A phone gets what the agent wrote; only the browser puts the testing address in place of an invented one.
  if (name === 'mobile_type_text') return false;
  const { inputType, label, intent, screen, stepText = necessityContextText(host) } = args;
  return shouldNormalizeTestingEmailWrite({ config, text, inputType, label, intent, screen, stepText });
}

/** A code has to come from a fetched mail or from the user. */
export async function refuseUngroundedCode(
  host: Logger & EmailHost,
  { name, args }: ToolCall,
  { id: sessionId }: Pick<ChatSession, 'id'>,
): Promise<ToolCallResult | null> {
  const { _emailVerificationExpected, _fetchedEmailTexts: fetchedEmailTexts } = host.emailState;
  const isCode = args.fieldPurpose === 'verification_code' && WRITES_WITH_PURPOSE.has(name);
  if (!isCode || !_emailVerificationExpected || killSwitchDisabled('EMAIL_CODE_PROVENANCE')) return null;
  // The user may read it out of a mail that only they can open.
  const said = (await host.readUserMessages?.(sessionId).catch(() => [])) ?? [];
  const userTexts = [necessityContextText(host), host._currentTaskDescription, ...said].filter(
    text => text !== undefined,
  );
  const value = String(writtenText(name, args) ?? '');
  const verdict = evaluateVerificationCodeWrite({ value, fetchedEmailTexts, userTexts });
  if (verdict.allowed) return null;
  const details = { toolName: name, grounded: fetchedEmailTexts.length > 0 };
  host.log('warn', 'BaseRuntime', 'email_verification_gate: ungrounded code write refused', details);
  return { response: { status: 'error', error: verdict.reason }, isMetaTool: true };
}

const WRITES_WITH_PURPOSE = browserActionsOf('write');

const DISCOVERY_WRITE_REFUSAL = [
  'Refused: discovery runs must not submit credentials, sign up, or fill email/login fields.',
  'This is expected — signup / authenticated flows belong in the post-scope Explorer, not in discovery.',
  'Treat this signup surface as a discovered area: call log_observation to record the form fields, validation rules, and what the surface offers (including requires_auth=true), then continue mapping other public/unauthenticated pages.',
  'When discovery is complete, finish with assistant_v2_report including the signup gate in discoveredAreas.',
  'Do NOT call exploration_blocked — a signup/auth gate is normal discovery output, not a failure.',
  'The Coordinator presents the scope checkpoint from your partial discovery.',
].join(' ');

/** Discovery maps sign-up forms and never fills them in. */
export function refuseDiscoveryWrite(
  logger: Logger,
  { name: actionName, args }: ToolCall,
  { id: sessionId, config }: ChatSession,
): ToolCallResult | null {
  const { text, value, inputType, label, matchedLabel, intent, screen, stepText } = args;
  const field = { inputType, label, matchedLabel, intent, screen, stepText };
  if (!shouldBlockDiscoveryEmailWrite({ config, actionName, text, value, ...field })) return null;
  const details = { sessionId, action: actionName, label };
  logger.log('info', 'BaseRuntime', 'discovery write into an e-mail field refused', details);
  return { response: { status: 'error', error: DISCOVERY_WRITE_REFUSAL }, isMetaTool: true };
}
