// Gates that refuse no report. They put into its plan what a later run needs and the agent cannot know.
import { lintTestPlan } from '@zorvanta/shared-types';
import { messageOf } from '../errors/errorText.ts';
import { factKindTypingPassEnabled, runFactKindTypingPass } from '../plans/factKindTypingPass.ts';
import { withPlace } from '../plans/planAddresses.ts';
import { assignUploadedFiles, durableFileAssetsFromAttachments } from '../plans/planFileAssets.ts';
import { collectUserProvenanceCorpus, findOwedChecks, pinVerbatimTexts } from '../plans/userTexts.ts';
import { FACT_KINDS_EXPLAINED } from '../prompts/testPlan.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { compactStableFieldFillSteps } from './draftSanitizing.ts';
import { claimsCompletion } from './reportArguments.ts';
import type { ReportGate } from './reportGates.ts';

// ---- What the user wrote ----

/** A later run types a text of the user's exactly as the user wrote it. */
export const pinUserTexts: ReportGate = async (runtime, report) => {
  const { draft, context } = report;
  if (!draft) return undefined;
  const userTexts = await collectUserProvenanceCorpus(runtime);
  report.userTexts = userTexts;
  const { typedValues } = runtime;
  const steps = pinVerbatimTexts(runtime, draft.steps, userTexts, {
    typedValues: typedValues.getCapturedTypedValues(),
    // Phones do not tell which field a text went into.
    ...(!context.isMobile && { typedInputs: typedValues.getCapturedTypedInputs() }),
  });
  report.draft = { ...draft, steps };
  return undefined;
};

/**
 * Whoever has forgotten what the user wants to know has not looked at it either, and knows best where it shows. What the next
 * report still lacks is put into its plan.
 */
export const askForUserChecks: ReportGate = async (runtime, report) => {
  const { draft, userTexts } = report;
  const { turn, baseDeps } = runtime;
  const { planRequest, isDiscoveryRun } = baseDeps;
  // The plan of a discovery only tells that the pages open.
  if (!draft || isDiscoveryRun || planRequest?.texts.length === 0 || turn.hasUserChecks) return undefined;
  const { corpus = [], files = [] } = userTexts ?? {};
  // People attach lists of what has to be true, too.
  const texts = planRequest ? [...planRequest.texts, ...runtime.secrets.hideIn(files)] : corpus;
  const asker = {
    model: runtime.model,
    meter: runtime.sessionAuxMeter(),
    abortSignal: runtime.runAbortSignal,
  };
  const defects = turn.reportedIssues.map(({ title, description }) => `${title}: ${description}`);
  const reading = await findOwedChecks(runtime, draft.steps, { ...planRequest, texts, defects }, asker);
  const { owed = [], whole = draft.steps, faulty = [], forbidden = [] } = reading ?? {};
  turn.hasReadUserChecks = reading !== undefined;
  turn.hasUserChecks = owed.length + faulty.length + forbidden.length === 0;
  if (turn.hasUserChecks) return undefined;
  // A warning such as "do not rely on the toast" is nothing to look at.
  const checks = owed.flatMap(({ type, text }) => (type === 'verify' ? `"${text}"` : []));
  if (
    checks.length + faulty.length + forbidden.length === 0 ||
    turn.hasReturnedChecks ||
    !claimsCompletion(report)
  ) {
    report.draft = { ...draft, steps: whole };
    return undefined;
  }
  turn.hasReturnedChecks = true;
  const expected = faulty.flatMap(({ criteria = [] }) => criteria.map(({ check }) => `"${check}"`));
  const instructions = [
    checks.length > 0 &&
      `The user also wants to know this, and your plan does not check it: ${checks.join(', ')}. Look at it in the app, unless that takes something that the user forbids, and give it a verify step at the place where it shows. File what is wrong with report_issue.`,
    expected.length > 0 &&
      `Your plan expects what you have reported as a defect: ${expected.join(', ')}. It would pass the broken app, and fail the mended one: expect what is right.`,
    forbidden.length > 0 &&
      `Your plan would do what the user forbids, in every run: ${forbidden.map(({ text }) => `"${text}"`).join(', ')}. End it before that, and check there what shows by then.`,
    'Then send the report again.',
  ];
  return answer({
    status: checks.length > 0 ? 'user_checks_missing' : 'plan_unfit',
    instruction: instructions.filter(Boolean).join(' '),
  });
};

export const nameItsPlace: ReportGate = ({ baseDeps }, report) => {
  const { draft, context } = report;
  const { config } = context.session;
  const { projectUrl: replacedUrl = config.replacedUrl } = baseDeps.planRequest ?? {};
  if (draft) report.draft = { ...draft, steps: withPlace(draft.steps, { ...config, replacedUrl }) };
  return undefined;
};

// ---- Files ----

export const attachFiles: ReportGate = (runtime, report) => {
  const { draft } = report;
  if (!draft) return undefined;
  const { knownAttachments, turn } = runtime;
  const documents = knownAttachments.filter(({ category }) => category !== 'image');
  const userFiles = durableFileAssetsFromAttachments(documents.length > 0 ? documents : knownAttachments);
  const steps = assignUploadedFiles(draft.steps, userFiles, turn.uploadAssetBatches);
  const injectedSteps = steps.filter((step, index) => step !== draft.steps[index]).length;
  if (injectedSteps > 0) {
    runtime.log('info', 'ExplorerRuntime', 'Injected fileAssets into upload steps', {
      injectedSteps,
      durableUserFiles: userFiles.length,
      recordedBatches: turn.uploadAssetBatches.length,
    });
  }
  report.draft = { ...draft, steps };
  return undefined;
};

// ---- Finishing ----

/** Only logged: a plan with such a defect is still worth saving. */
export const lintPlan: ReportGate = async (runtime, { draft, context }) => {
  if (!draft?.steps.length) return undefined;
  const { projectId, config } = context.session;
  try {
    const credentials = await runtime.baseDeps.secretsService
      ?.listProjectCredentials?.(projectId)
      .catch(() => []);
    const violations = lintTestPlan(draft, {
      targetRequiresAuth: Boolean(credentials?.length),
      projectInitialUrl: config.initialUrl,
    }).map(({ code, stepIndex }) => ({ code, stepIndex }));
    if (violations.length > 0) {
      runtime.log('warn', 'ExplorerRuntime', 'plan_lint_violation', { violations });
    }
  } catch (error) {
    runtime.log('warn', 'ExplorerRuntime', 'plan_lint_failed', { error: messageOf(error) });
  }
  return undefined;
};

export const typeFactKinds: ReportGate = async (runtime, { draft }) => {
  if (!draft || !factKindTypingPassEnabled()) return undefined;
  const { called, untyped, typed } = await runFactKindTypingPass({
    model: runtime.model,
    steps: draft.steps,
    guidance: FACT_KINDS_EXPLAINED,
    meter: runtime.sessionAuxMeter(),
    abortSignal: runtime.runAbortSignal,
    log: (level, message, data) => runtime.log(level, 'ExplorerRuntime', message, data),
  });
  if (called) runtime.log('info', 'ExplorerRuntime', 'factkind_typing_pass', { untyped, typed });
  return undefined;
};

/** After all gates that judge the steps: the agent never wrote what comes out of this one. */
export const joinFieldFills: ReportGate = (_runtime, report) => {
  const { draft } = report;
  if (draft) report.draft = { ...draft, steps: compactStableFieldFillSteps(draft.steps) };
  return undefined;
};

const MAX_LOGGED_CHECK_CHARS = 240;

export const logCriteria: ReportGate = (runtime, { draft }) => {
  const criteria = (draft?.steps ?? [])
    .flatMap(step => step.criteria ?? [])
    .map(({ check, factKind }) => ({ check: check.slice(0, MAX_LOGGED_CHECK_CHARS), factKind }));
  if (criteria.length === 0) return undefined;
  const typed = criteria.filter(({ factKind }) => factKind !== undefined).length;
  const details = { total: criteria.length, typed, criteria };
  runtime.log('info', 'ExplorerRuntime', 'report_authored_criteria', details);
  return undefined;
};
