// Another account for one run. The plan stays as it is.
import {
  type ChatSession,
  CREDENTIAL_POOL_EXHAUSTED_CODE,
  CREDENTIAL_ROLE_NOT_CONFIGURED_CODE,
  CREDENTIALS_SECTION_PATH,
  type CredentialRoleOverride,
  credentialNameKey,
  isRecord,
  resolveCredentialRole,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolResponse } from '../../contracts/loop.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { matcherOf } from '../../reading/negators.ts';
import { answer, endTurnWith } from '../../runtime/toolAnswer.ts';
import type { PlanTurn, Runner } from '../planRun.ts';

/**
 * Expects lower case and single blanks, which the function below provides. The bounded gaps keep
 * the verb and its "once" close together: "run it once as member" fits the third pattern with " it
 * " in the gap.
 */
const RUN_ONLY = matcherOf(
  [
    '(?:only|just) (?:for )?this run',
    'this run (?:only|once)',
    '(?:run|execute|use)\\b.{0,80}?\\bonce',
    'one[- ]off',
    "(?:do not|don['’]t) (?:change|update|edit)\\b.{0,60}?\\b(?:saved )?plan",
    '(?:только|лишь) (?:(?:для|на) )?(?:этот|один) (?:запуск|прогон|ран)',
    '(?:запусти|выполни|прогони|используй)(?!\\p{L}).{0,80}?(?<!\\p{L})(?:один раз|разово)',
    'не (?:меняй|изменяй|обновляй|редактируй)(?!\\p{L}).{0,60}?(?<!\\p{L})план',
  ].join('|'),
);

/** Whether the message asks for a change that the saved plan must not keep. Which one, the model finds out. */
export const isExplicitRunOnlyCredentialRoleRequest = (text: string): boolean =>
  RUN_ONLY.test(text.toLowerCase().replace(/\s+/g, ' '));

/**
 * The optional blank covers "login" and "log in" alike. The Russian stems take further letters, so
 * that inflected forms match too.
 */
const ACCOUNT = matcherOf(
  'accounts?|roles?|users?|log(?:ged)? ?in|sign(?:ed)? ?in|credentials?|konto|rolle|compte|rôle|cuenta|rol|аккаунт\\p{L}*|рол\\p{L}*|учётн\\p{L}*',
);

/**
 * An action step without `authRole` is not counted, even if its text speaks of signing in.
 */
const signInSteps = ({ plan }: PlanTurn) => plan.steps.filter(({ authRole }) => authRole === 'login');

/**
 * A general word for an account is enough, and so is the name of one: "Run it once as member" has
 * no such word but names a role.
 */
function speaksOfAccount({ accounts, session }: PlanTurn, text: string): boolean {
  // The catalogue's roles come first. The names of the accounts stand in if the session has no
  // catalogue.
  const roles = session.config.credentialRoleCatalog?.roles ?? accounts.map(({ name }) => name);
  const words = credentialNameKey(text);
  return ACCOUNT.test(text) || roles.some(role => words.includes(credentialNameKey(role)));
}

/** "Use the voucher only once" is no such wish, though it sounds like one. */
export const asksForOtherAccount = (turn: PlanTurn, text: string): boolean =>
  isExplicitRunOnlyCredentialRoleRequest(text) && signInSteps(turn).length > 0 && speaksOfAccount(turn, text);

/** Only the user knows which of several sign-ins is meant. */
export const mayHaveToAskForSignIn = (turn: PlanTurn, text: string): boolean =>
  signInSteps(turn).length > 1 && speaksOfAccount(turn, text);

/**
 * Two ways to count meet here: `override.stepIndex` begins at 0, `externalStepIndex` at 1. The
 * third saved step gives 2 and 3.
 */
type Resolution =
  | { rejection: ToolResponse }
  | { override: CredentialRoleOverride; canonicalRole: string; externalStepIndex: number };

const reject = (reason: string, message: string, code?: string): { rejection: ToolResponse } => ({
  rejection: { status: 'rejected', reason, message, ...(code && { code }) },
});
const refuseTarget = (message: string) => reject('credential_role_target_mismatch', message);

/** `accounts`: what the project calls its test accounts. They are its roles where it has no others. */
export function resolveTemporaryCredentialRoleOverride(
  { config }: Pick<ChatSession, 'config'>,
  plan: Pick<TestPlanRecord, 'steps'> | null | undefined,
  args: unknown,
  accounts: readonly string[] = [],
): Resolution {
  // The checks go from the plan to the role, the step and the account, and the first that fails
  // gives the answer. So a role is looked up only for a step that is a sign-in.
  if (!plan || !isRecord(args)) return refuseTarget('Temporary role overrides require an active saved plan.');
  const { role, stepIndex } = args;
  if (typeof role !== 'string') {
    return refuseTarget('Temporary role overrides require a saved login step and an exact role name.');
  }
  // A missing step is asked for even if the plan has a single sign-in. Other values that are no
  // whole number, such as "1" or 1.5, are refused below.
  if (stepIndex === undefined || stepIndex === null) return { rejection: askForStep(plan) };
  if (!Number.isInteger(stepIndex)) {
    return refuseTarget('The temporary role target must be a 1-based saved login-step number.');
  }
  const externalStepIndex = stepIndex as number;
  // This covers numbers outside the plan, too: 0 looks at index -1, and 6 in a plan of five steps
  // at index 5. Both find nothing, which is no login step.
  if (plan.steps[externalStepIndex - 1]?.authRole !== 'login') {
    return refuseTarget(
      'Temporary role overrides must target an existing saved login step. Pick the login step you want to run with a different role.',
    );
  }
  // `roles` says which names exist, `seeded` which of them have an account for this session.
  // Without a catalogue the given accounts serve as both.
  const { roles, seeded } = config.credentialRoleCatalog ?? { roles: accounts, seeded: accounts };
  const { canonical } = resolveCredentialRole(role, roles);
  if (canonical === null) {
    return reject(
      'credential_role_not_configured',
      `That account role is not configured for this project. Add it in ${CREDENTIALS_SECTION_PATH} or choose one of the configured roles.`,
      CREDENTIAL_ROLE_NOT_CONFIGURED_CODE,
    );
  }
  // The role exists by now, so a miss here means that no account is free for it. It has another
  // code than an unknown role, since adding the role would not help.
  if (resolveCredentialRole(canonical, seeded).canonical === null) {
    return reject(
      'credential_role_busy',
      `No account for role "${canonical}" is available to this session. It may be in use by another run.`,
      CREDENTIAL_POOL_EXHAUSTED_CODE,
    );
  }
  // Back to counting from 0: saved step 1 becomes index 0.
  const override = { stepIndex: externalStepIndex - 1, credentialRole: canonical };
  return { override, canonicalRole: canonical, externalStepIndex };
}

/**
 * Positions are taken from the whole plan before other steps drop out. With sign-ins first and
 * last among four steps, the model is offered 1 and 4, which the check above accepts as they are.
 */
const askForStep = ({ steps }: Pick<TestPlanRecord, 'steps'>): ToolResponse => ({
  status: 'needs_clarification',
  reason: 'credential_role_step_required',
  message:
    'Choose the saved login step this temporary role applies to. Do not guess from the first login step.',
  loginSteps: steps.flatMap(({ authRole, credentialRole }, position) =>
    authRole === 'login' ? { stepIndex: position + 1, ...(credentialRole && { credentialRole }) } : [],
  ),
});

/** The chat's message names the account; whoever shows the chat starts the run with it. */
export async function handleRunWithCredentialRole(
  { run, chat }: Runner,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  // The account has to be settled before the run, and without a chat there is neither a plan to
  // check against nor a place for the message.
  if (run || !chat) {
    return answer({
      status: 'rejected',
      reason: 'run_already_started',
      message:
        'Temporary role overrides are only available before the run starts. Stop this run first if you need to change the account role.',
    });
  }
  const accounts = chat.accounts.map(({ name }) => name);
  const resolved = resolveTemporaryCredentialRoleOverride(session, chat.plan, args, accounts);
  if ('rejection' in resolved) {
    // Most refusals ask for the user's word, which a model that has to call this tool cannot ask for.
    chat.mayAnswerInWords = true;
    // The chat keeps going after a refusal: the model reads it as the tool's answer and can try
    // again or ask.
    return answer(resolved.rejection);
  }
  const { override, canonicalRole: role, externalStepIndex: stepIndex } = resolved;
  // This message counts the step from 1, while the result below carries the override that counts
  // from 0. It is awaited first, so if posting fails, no run is requested.
  await postModelMessage(chat.messageHost, {
    text: '',
    actionName: 'run_with_credential_role',
    actionArgs: { stepIndex, role, credentialRole: role, temporary: true },
  });
  return endTurnWith({ status: 'run_requested', credentialRoleOverrides: [override] });
}
