// Defects of a test plan that end a fresh run before its first real step.
import type { PlanStep, TestPlanRecord } from './records/plans.ts';

export interface PlanLintViolation {
  code: 'upload_step_missing_durable_asset' | 'auth_target_missing_signin_step' | 'initial_url_unresolved';
  /** Counted from 0; only when one step is at fault. */
  stepIndex?: number;
  message: string;
}

export interface PlanLintOptions {
  /**
   * Left out, it counts as false, and a missing sign-in step is then not reported.
   */
  targetRequiresAuth?: boolean;
  /**
   * Consulted when the plan's own `initialUrl` is no http(s) address.
   */
  projectInitialUrl?: string | null;
}

/**
 * Collects all defects instead of stopping at the first: those of single steps in plan order, then
 * those of the whole plan. An empty list means that none was found.
 */
export function lintTestPlan(
  plan: Pick<TestPlanRecord, 'steps' | 'config'>,
  { targetRequiresAuth = false, projectInitialUrl }: PlanLintOptions = {},
): PlanLintViolation[] {
  const violations: PlanLintViolation[] = [];

  plan.steps.forEach((step, stepIndex) => {
    // One asset with a remote address is enough, even if others of the step have none. An empty
    // `r2Url` counts as missing.
    if (!isUploadStep(step) || step.fileAssets?.some(asset => asset.r2Url)) return;
    violations.push({
      code: 'upload_step_missing_durable_asset',
      stepIndex,
      message: `Step ${stepIndex + 1} ("${step.text.slice(0, 80)}") uploads a file but carries no durable file asset. A fresh run on another machine cannot provide the file and fails with a missing-asset error. Attach the file again so that it persists with the plan.`,
    });
  });

  if (targetRequiresAuth && !hasSignInSetupStep(plan)) {
    violations.push({
      code: 'auth_target_missing_signin_step',
      message:
        'The target requires signing in, but the plan has no sign-in setup step. A fresh session lands on the login page without scripted credentials and is blocked before any step. Add a setup step that signs in with the stored credential and names the sign-in method.',
    });
  }

  if (!isResolvableHttpUrl(plan.config?.initialUrl) && !isResolvableHttpUrl(projectInitialUrl)) {
    violations.push({
      code: 'initial_url_unresolved',
      message:
        'Neither the plan configuration nor the project gives a resolvable http(s) start URL, so the run cannot navigate to the application under test deterministically.',
    });
  }
  return violations;
}

type StepText = Pick<PlanStep, 'type' | 'text'>;

/** 'Click "Upload"', "Open the upload page" and "Go on without a file to upload" put in no file. */
export function isUploadStep({ type, text }: StepText): boolean {
  // Quotations are emptied first, so 'Click "Upload"' is matched as 'Click ""'. `UPLOADS` must
  // stay without the `g` flag, with which `test` would remember its position from one step to the
  // next.
  return type !== 'verify' && UPLOADS.test(text.replace(QUOTED, '""'));
}

/**
 * An opening mark may not follow a letter or digit, so the apostrophe in "don't" begins no
 * quotation. The closing mark need not be the partner of the opening one.
 */
const QUOTED = /(?<![\p{L}\p{N}])["'`“„«‘][^"'`”“»’]{0,200}["'`”“»’]/gu;

/** Plans are written in the language of the user. */
const UPLOADS = new RegExp(
  `(?<![\\p{L}\\p{N}_]|(?<!\\p{L})(?:without|not|never|don['’]t|ohne|nicht|sans|sin) [^.,;]{0,200})(?:${[
    '(?<=^\\s*|[.,;:!?(]\\s*|\\b(?:and|then|or|please|now|to|you) )(?:re-?)?upload(?! (?:without|nothing|no)\\b)',
    '(?:attach|choose|select|pick|drag|drop|add) (?:[^.;]|\\.(?=\\S)){1,200}? upload',
    '(?<!auf )hochladen|hochzuladen|lade[nt]? .{1,200} hoch',
    'téléverse[rz]?',
    '(?:sub(?:e|ir|a)|carg(?:ar?|ue)) (?:\\p{L}+ )?(?:archivo|fichero|documento|imagen|foto)s?',
  ].join('|')})(?![\\p{L}\\p{N}_])`,
  'iu',
);

/**
 * Takes "log in", "log-in" and "login" alike, but only as whole words: "signing" does not match.
 */
export function stepTextSuggestsSignIn(text: string): boolean {
  return /\b(?:sign[ -]?in|log[ -]?in|authenticate|password)\b/i.test(text);
}

/**
 * The role `login` settles it whatever the text says; otherwise the wording decides. A step of
 * another type does not count, even if it signs in.
 */
export function isSignInSetupStep({ type, text, authRole }: StepText & Pick<PlanStep, 'authRole'>): boolean {
  return type === 'setup' && (authRole === 'login' || stepTextSuggestsSignIn(text));
}

export function hasSignInSetupStep({ steps }: Pick<TestPlanRecord, 'steps'>): boolean {
  return steps.some(isSignInSetupStep);
}

export function isResolvableHttpUrl(value: unknown): boolean {
  // `canParse` goes first because `new URL` throws on what it cannot parse. Nothing is looked up
  // on the network.
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  return ['http:', 'https:'].includes(new URL(value).protocol);
}
