import {
  newId,
  type SessionConfig,
  VERBATIM_INPUT_ROLES,
  type VerbatimInputSource,
} from '@zorvanta/shared-types';
import { LOGIN_FIELD } from '../accounts/accountWords.ts';
import { isLoginAlone } from '../accounts/projectCredentials.ts';
import {
  isEmailLike,
  isPasswordField,
  matchesLoginCredentialIdentity,
  writtenText,
} from '../accounts/testingEmailPolicy.ts';
import { kindOf } from '../contracts/actionKinds.ts';
import type { CapturedTypedInput, ToolCall, ToolResponse } from '../contracts/loop.ts';
import { verbatimInputPinEnabled } from '../ground/featureFlags.ts';
import { looksLikeSecretValue } from '../plans/verbatimText.ts';
import { isCredentialAction } from '../tools/browserTools.ts';

const MOST_VALUES = 50;
const LONGEST_VALUE = 4000;
const LONGEST_FIELD_IDENTITY = 200;

/**
 * What an agent has typed in its life. A plan drafted from its work can repeat a text word for word, and names the write
 * that proves it. Secrets are never kept.
 */
export class TypedValues {
  /** Each text once. */
  readonly _capturedTypedValues: string[] = [];
  /** Each write, in order. */
  readonly _capturedTypedInputs: CapturedTypedInput[] = [];
  /** Behind a stored one the browser may hold a sign-in worth keeping. With one of its own, the agent may have registered. */
  latestPassword: 'stored' | 'own' | undefined;
  /** Whom stored passwords may have signed in, by the names of accounts and by the logins that were typed with them. */
  readonly people = new Set<string>();
  #latestLogin: { login?: string; isStored?: boolean } = {};
  /**
   * Who has signed in by the latest stored password, if no stored account has that login. Whole teams of test users have one
   * password, and the project keeps it for the first of them.
   */
  unstoredLogin: string | undefined;

  /** Tells the model, in the response, how to name this write. */
  captureVerbatimTypedValue(call: ToolCall, response: ToolResponse, config: SessionConfig): void {
    const value = valueToKeep(call, response);
    if (value === undefined) return;
    const isStored = matchesLoginCredentialIdentity(value, config);
    const source = describeSource(call, response, isStored);
    if (isStored || isEmailLike(value) || LOGIN_FIELD.test(source.fieldIdentity ?? ''))
      this.#latestLogin = { login: value, isStored };
    append(this._capturedTypedInputs, { value, source });
    response.verbatimInputSource = source;
    if (!this._capturedTypedValues.includes(value)) append(this._capturedTypedValues, value);
  }

  noteCredentialTyped(actionName: string, response: ToolResponse, credentialName?: unknown): void {
    if (!hasSucceeded(response)) return;
    if (isCredentialAction(actionName)) {
      this.latestPassword = 'stored';
      // It takes the place of what was typed there before.
      if (typeof credentialName === 'string' && isLoginAlone({ name: credentialName }))
        this.#latestLogin = {};
      const { login, isStored } = this.#latestLogin;
      this.unstoredLogin = isStored ? undefined : login;
      // Where people share a password, that of one signs in another, who may be stored as well.
      for (const person of [login, this.unstoredLogin ?? credentialName])
        if (typeof person === 'string') this.people.add(person);
    } else if (kindOf(actionName) === 'write' && isPasswordField({ inputType: response.inputType })) {
      this.latestPassword = 'own';
    }
  }

  getCapturedTypedValues(): string[] {
    return this._capturedTypedValues;
  }

  getCapturedTypedInputs(): CapturedTypedInput[] {
    return this._capturedTypedInputs;
  }

  hasTypedCredentialThisRun(): boolean {
    return this.latestPassword === 'stored';
  }
}

/** An error may stand beside the status "ok": the action went through, but not as meant. */
export function hasSucceeded({ status, error, valueMismatch }: ToolResponse): boolean {
  return status !== 'error' && (error ?? null) === null && valueMismatch !== true;
}

function valueToKeep({ name, args }: ToolCall, response: ToolResponse): string | undefined {
  const written = writtenText(name, args);
  if (typeof written !== 'string' || written.trim() === '') return undefined;
  const isSecret = isPasswordField({ inputType: response.inputType }) || looksLikeSecretValue(written);
  const isOfThisRunOnly = args.fieldPurpose === 'verification_code';
  // A name that no field has is no error, only a note; but nothing was written.
  const foundNoField = trimmed(args.label) !== '' && !response.inputType && !response.typedIntoField;
  if (isSecret || isOfThisRunOnly || foundNoField || !hasSucceeded(response) || !verbatimInputPinEnabled())
    return undefined;
  return written.slice(0, LONGEST_VALUE);
}

function describeSource(
  { args, toolCallId }: ToolCall,
  { typedIntoField }: ToolResponse,
  isLoginIdentity: boolean,
): VerbatimInputSource {
  const declaredRole = VERBATIM_INPUT_ROLES.find(role => role === args.inputRole);
  const fieldIdentity =
    trimmed(typedIntoField) || trimmed(args.label) || (typeof args.ref === 'string' ? `ref:${args.ref}` : '');
  return {
    sourceActionId: toolCallId || newId('write'),
    inputRole: isLoginIdentity ? 'credential_identifier' : (declaredRole ?? 'other'),
    ...(fieldIdentity && { fieldIdentity: fieldIdentity.slice(0, LONGEST_FIELD_IDENTITY) }),
  };
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

function append<Entry>(list: Entry[], entry: Entry): void {
  list.push(entry);
  if (list.length > MOST_VALUES) list.shift();
}
