// Who is signed in when an agent looks. What guests alone meet is not there for members, whether it was mended or not.
import type { TraceEntry } from '@zorvanta/shared-types';
import { kindOf } from '../contracts/actionKinds.ts';
import { isSummaryEntry } from '../trace/contextSummary.ts';
import { isFunctionCallPart, isFunctionResponsePart } from '../trace/parts.ts';

/**
 * The stored account by its name, and "" for none, as with a guest. Nothing where nobody knows: whoever has typed a password
 * may have registered, and a summary does not tell who has signed in. `before` is how the browser was when the agent came.
 */
export function accountAfter(trace: readonly TraceEntry[], before: string | undefined): string | undefined {
  const parts = trace.flatMap(entry => entry.parts);
  const call = parts.filter(isFunctionCallPart).findLast(each => kindOf(each.functionCall.name) === 'secret');
  const name = call?.functionCall.args.credentialName;
  if (typeof name === 'string') return name;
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
