// The plan of a Runner and what goes with it, for runs and for the talk between them.
import {
  isUploadStep,
  type PlanCriterion,
  type PlanStep,
  type ToldStep,
  toldStep,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import { resolveTokens, type TokenValues } from '../../ground/textTokens.ts';
import { criteriaOf, renderVerifyCriteriaLines } from '../../plans/planCriteria.ts';
import { section } from '../section.ts';

/**
 * `files` has to run parallel to `step.fileAssets`: the printed name of a file is looked up there
 * by the same index.
 */
export interface PrintedStep {
  step: PlanStep;
  /** Absolute paths of its files. */
  files: readonly string[];
  /** The agent leaves it out. */
  isSkipped: boolean;
}

interface PlanFacts {
  title: string;
  steps: readonly PrintedStep[];
}

interface RunFacts extends PlanFacts {
  /**
   * Chooses only the reason that is printed beside a skipped step. Whether a step is skipped
   * stands in its own `isSkipped`.
   */
  beganSignedIn: boolean;
  tokenValues: TokenValues;
}

/** As it is carried out and graded. */
export const buildPlanSection = ({ beganSignedIn, tokenValues, ...plan }: RunFacts): string =>
  printPlan(plan, ({ step, isSkipped }) => {
    const role = typedCredentialRole(step);
    // Each remark begins with a space, since they are joined to the text without a separator.
    const remarks = [
      role && ` (account role: "${role}")`,
      isSkipped && (beganSignedIn ? ALREADY_SIGNED_IN : ALREADY_LOOKED_UP),
    ];
    // The text of the step and its checks are resolved with the same `tokenValues`, so that a
    // value made for this run reads alike where it is entered and where it is graded.
    // `verbatimInput` is printed just as it is saved.
    return {
      text: [resolveTokens(step.text, tokenValues), ...remarks].filter(Boolean).join(''),
      checks: [
        step.verbatimInput ? `   [text to enter] ${step.verbatimInput}` : '',
        renderVerifyCriteriaLines(criteriaOf(step), tokenValues),
      ].filter(Boolean),
    };
  });

/** As it is saved, with its tokens: whoever changes a step writes it anew from this. */
export const buildSavedPlanSection = (plan: PlanFacts): string =>
  printPlan(plan, ({ step }) => {
    // No token is resolved in this version. A change written from resolved text would save the
    // value of a single run in place of the token.
    const told = toldStep(step);
    return {
      text: told.text + propertiesOf(told, ['authRole', 'credentialRole', 'verbatimInput', 'files']),
      checks: criteriaOf(step).map(
        (criterion, position) =>
          `   ${position + 1}. ${criterion.check}${propertiesOf(criterion, ['expectedValue', 'factKind', 'strict'])}`,
      ),
    };
  });

type Property = keyof ToldStep | keyof PlanCriterion;

function propertiesOf(owner: Partial<Record<Property, unknown>>, names: readonly Property[]): string {
  // Only undefined and the empty string are left out, so `strict: false` is still printed. A
  // criterion with `expectedValue` "54" and `strict` false gives ` (expectedValue: "54", strict:
  // false)`, in the order of `names`.
  const given = names.filter(name => owner[name] !== undefined && owner[name] !== '');
  // `JSON.stringify` escapes line breaks, which keeps a text of several lines on the one line of
  // its step.
  return given.length > 0
    ? ` (${given.map(name => `${name}: ${JSON.stringify(owner[name])}`).join(', ')})`
    : '';
}

/**
 * The frame that both versions of the plan share: `describe` supplies only the wording and the
 * checks, so a step has the same number, type and files in either.
 */
function printPlan(
  { title, steps }: PlanFacts,
  describe: (printed: PrintedStep) => { text: string; checks: string[] },
): string {
  const lines = steps.flatMap((printed, position) => {
    const { step, files } = printed;
    const { text, checks } = describe(printed);
    // Numbers count from 1 over all steps, skipped ones included. Results are reported under them,
    // so leaving a step out here would shift every result after it.
    return [
      `${position + 1}. [${step.type.toUpperCase()}] ${text}`,
      ...checks,
      ...files.map((path, index) => `   [file: ${step.fileAssets?.[index]?.originalName}] ${path}`),
      ...(lacksFile(printed) ? ['   [file] none is stored with this step'] : []),
    ];
  });
  // The two rules on files come once, after all steps, and each only if some step calls for it. A
  // plan with one stored and one missing file gets both.
  return section(
    `TEST PLAN: ${title}`,
    ...lines,
    steps.some(({ files }) => files.length > 0) && FILES,
    steps.some(lacksFile) && NO_FILE,
  );
}

/**
 * Only an upload step can lack a file; for other steps an empty list is normal.
 */
const lacksFile = ({ step, files }: PrintedStep): boolean => isUploadStep(step) && files.length === 0;

const ALREADY_SIGNED_IN = ' (already satisfied — session is authenticated; do NOT perform)';
const ALREADY_LOOKED_UP =
  ' (looked up already: nobody seems to be signed in; do NOT perform. Where the page shows that you are, the steps that sign in have nothing left to do)';

const FILES =
  'What a step uploads, take by exactly the path given there. What the app has read from them must agree with the files themselves (`read_source_document`), also where the plan expects something else.';

const NO_FILE =
  'Where no file is stored, take a sample file that fits. If it has to be a certain one, ask for it with `exploration_blocked`.';

export function buildRunMemorySection(memory: ReadonlyMap<string, string>): string {
  const values = [...memory].map(([key, value]) => `- ${key}: ${value}`);
  // An empty memory is stated outright, so that the rule below it still has a list to refer to.
  return section(
    'RUN MEMORY',
    ...(values.length > 0 ? values : ['(empty)']),
    'Where a step names such a key, take the value that is listed here or that you have saved since with `save_to_memory`, and never another one that fits. If it is nowhere, only another plan can save it: ask with `exploration_blocked` to run that one and this one in a batch, one after the other, or to tell you the value.',
  );
}
