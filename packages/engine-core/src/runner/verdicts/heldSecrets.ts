// We type no stored secret into a page that may be anybody's, let no form take one there, and have none of an account that was
// deleted. That says nothing of the app, so what lies behind that sign-in gets no verdict, whatever the agent makes of it.
import {
  CREDENTIALS_SECTION_PATH,
  referencedNameKeysLongestFirst,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import { kindOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { UntestableError } from '../../errors/untestable.ts';
import { textOf } from '../../reading/words.ts';
import { ownNotes, type PlanRun } from '../planRun.ts';
import { readReport, readStatus } from './readReport.ts';
import { statusOf } from './rulings.ts';

/** In the words of phones and browsers. */
const HELD =
  /^(?:\w*Error: )*((?:The phone shows|A link has led to|A script of yours|The search for|"[^\n]*" (?:was not stored for|belongs to)) .*?), so (?:it was not|the secret was not|nothing was) typed/s;
const HELD_FORM = /^(The form was about to hand a stored secret to .*?), so the browser held it back/m;

/** What its user can do about it. */
function adviceFor(reason: string): string {
  if (reason.startsWith('A script')) return 'Run the plan again.';
  return /^(?:A link|The phone shows the app )/.test(reason)
    ? 'If the app signs in there, do so once by hand, and switch "Reinstall app before each test run" off in the project settings.'
    : "If the app signs in there, say so with that address in the chat or in the project's memory.";
}

const MISSING = /^(?:\w*Error: )*Credential not found: /;

/** Until a secret is typed after all. `hasOther`: one that the agent knows from elsewhere, such as from the plan itself. */
const heldIn = ownNotes<{ step?: number; reason?: string; missing?: string; hasOther?: boolean }>(() => ({}));

export function noteHeldSecret(
  run: PlanRun,
  { name, args }: ToolCall,
  _context: ToolCallContext,
  { response }: ToolCallResult,
): void {
  const held = heldIn(run);
  const { error, note, inputType = 'password' } = response;
  const kind = kindOf(name);
  const account = textOf(args.credentialName);
  const [, reason] = (kind === 'secret' && HELD.exec(textOf(error))) || HELD_FORM.exec(textOf(note)) || [];
  const missing = kind === 'secret' && MISSING.test(textOf(error)) && isNamed(run, account);
  const step = held.step ?? run.currentStep?.index;
  if (reason) Object.assign(held, { step, reason, hasOther: false });
  else if (missing) Object.assign(held, { step, missing: account, hasOther: false });
  else if (error) return;
  // Phones do not tell what a field is for.
  else if (kind === 'write') held.hasOther ||= inputType === 'password';
  else if (kind !== 'secret' || (held.missing && !isNamed(run, account))) return;
  else if (!held.missing || held.step === run.currentStep?.index)
    Object.assign(held, { step: undefined, reason: undefined, missing: undefined });
}

/** Agents guess names as well. */
function isNamed({ currentStep, accounts }: PlanRun, account: string): boolean {
  if (!currentStep) return false;
  const { step } = currentStep;
  const { login = '' } = accounts.find(({ name }) => name === account) ?? {};
  const text = `${step.text} ${typedCredentialRole(step) ?? ''}`;
  return referencedNameKeysLongestFirst(text, [account, login]).size > 0;
}

/** What has failed before is a failure all the same. */
export function demandTypedSecret(run: PlanRun, call: ToolCall, context: ToolCallContext): void {
  const { step, reason = '', missing, hasOther } = heldIn(run);
  if (!step || (hasOther && readStatus(call.args.status) === 'passed')) return;
  const { steps } = readReport(run, call, context);
  if (steps.some(each => each.facts.index < step && statusOf(each) === 'failed')) return;
  if (missing) {
    throw new UntestableError(
      `Step ${step} has no verdict, since this project has no account "${missing}" any more. Add it in ${CREDENTIALS_SECTION_PATH}, or name another one in the plan.`,
    );
  }
  const told = reason.replace('of yours', 'of the agent');
  throw new UntestableError(
    `Step ${step} has no verdict, since the password was held back. ${told}. ${adviceFor(reason)}`,
  );
}
