// Who is signed in when an agent looks. What guests alone meet is not there for members, whether it was mended or not.
import type { TraceEntry } from '@zorvanta/shared-types';
import type { TypedValues } from '../actions/typedValues.ts';
import { kindOf } from '../contracts/actionKinds.ts';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import { isSummaryEntry } from '../trace/contextSummary.ts';
import { isFunctionCallPart, isFunctionResponsePart } from '../trace/parts.ts';

interface Agent {
  readonly conversationTrace: readonly TraceEntry[];
  readonly typedValues: Pick<TypedValues, 'latestPassword' | 'unstoredLogin'>;
  readonly baseDeps: Pick<ExplorerDeps, 'signedInAs'>;
}

/**
 * The stored account by its name, and "" for none, as with a guest. Nothing where nobody knows: whoever has typed a password
 * may have registered, and a summary does not tell who has signed in. Whoever has signed in with the password of a stored
 * account, and is another one, goes by the login.
 */
export function accountAfter({
  conversationTrace: trace,
  typedValues: { latestPassword, unstoredLogin },
  // How the browser was when the agent came.
  baseDeps: { signedInAs: before },
}: Agent): string | undefined {
  if (latestPassword === 'own') return undefined;
  const parts = trace.flatMap(entry => entry.parts);
  const call = parts.filter(isFunctionCallPart).findLast(each => kindOf(each.functionCall.name) === 'secret');
  const name = call?.functionCall.args.credentialName;
  if (typeof name === 'string') return unstoredLogin ?? name;
  if (before !== '') return before;
  const hasTypedPassword = parts
    .filter(isFunctionResponsePart)
    .some(
      ({ functionResponse: { name, response } }) =>
        kindOf(name) === 'write' && response.inputType === 'password',
    );
  return hasTypedPassword || trace.some(isSummaryEntry) ? undefined : before;
}

/** For whoever looks for the defect again. Who has clicked "Continue as demo user" is no guest, and has to do so again. */
export function tellAccount(account: string | undefined): string {
  if (account === undefined) return '';
  return account === '' ? 'without any stored account' : `with the stored account "${account}"`;
}
