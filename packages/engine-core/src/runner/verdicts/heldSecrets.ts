// A phone types no stored secret into a page that may be anybody's, and nobody types that of an account which was deleted. That
// says nothing of the app, so what lies behind that sign-in gets no verdict, whatever the agent makes of it.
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

/** In the host's words. */
const HELD = /^(?:\w*Error: )*((?:The phone shows|A link has led to) .*?), so it was not typed/s;
const WITH_ADDRESS =
  "If the app signs in there, say so with that address in the chat or in the project's memory.";
const WITHOUT_ADDRESS =
  'If the app signs in there, do so once by hand, and switch "Reinstall app before each test run" off in the project settings.';

const MISSING = /^(?:\w*Error: )*Credential not found: /;

/** Until a secret is typed after all. `isOther`: that of an account which the step does not name. */
const heldIn = ownNotes<{ step?: number; reason?: string; missing?: string; isOther?: boolean }>(() => ({}));

export function noteHeldSecret(
  run: PlanRun,
  { name, args }: ToolCall,
  _context: ToolCallContext,
  { response }: ToolCallResult,
): void {
  if (kindOf(name) !== 'secret') return;
  const held = heldIn(run);
  const error = textOf(response.error);
  const account = textOf(args.credentialName);
  const [, reason] = HELD.exec(error) ?? [];
  const step = held.step ?? run.currentStep?.index;
  if (reason) Object.assign(held, { step, reason });
  else if (MISSING.test(error) && isNamed(run, account)) Object.assign(held, { step, missing: account });
  else if (error) return;
  else if (held.missing && !isNamed(run, account)) held.isOther = true;
  else if (!held.missing || held.step === run.currentStep?.index) {
    Object.assign(held, { step: undefined, reason: undefined, missing: undefined, isOther: undefined });
  }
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
  const { step, reason, missing, isOther } = heldIn(run);
  if (!step || (readStatus(call.args.status) === 'passed' && !isOther)) return;
  const { steps } = readReport(run, call, context);
  if (steps.some(each => each.facts.index < step && statusOf(each) === 'failed')) return;
  if (missing) {
    throw new UntestableError(
      `Step ${step} has no verdict, since this project has no account "${missing}" any more. Add it in ${CREDENTIALS_SECTION_PATH}, or name another one in the plan.`,
    );
  }
  const advice = /^The phone shows (?!the app )/.test(reason ?? '') ? WITH_ADDRESS : WITHOUT_ADDRESS;
  throw new UntestableError(
    `Step ${step} has no verdict, since the password was not typed. ${reason}. ${advice}`,
  );
}
