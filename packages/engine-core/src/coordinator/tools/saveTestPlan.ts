// A plan that the model writes from its agents' drafts and the user's words. Before it is stored it gets what a later run
// needs and a model leaves out.
import {
  type ChatSession,
  newId,
  normalizeAuthSetup,
  type PlanStep,
  screenOf,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import type { z } from 'zod';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { stableStringify } from '../../loop/actionFingerprint.ts';
import { type KeptChecks, keepChecks, lostChecks } from '../../plans/lostChecks.ts';
import { withPlace } from '../../plans/planAddresses.ts';
import { withOwnChecks } from '../../plans/planCriteria.ts';
import { durableFileAssetsFromAttachments, filesOf, giveFilesToPlan } from '../../plans/planFileAssets.ts';
import { faultInFiles, keepStoredFields } from '../../plans/revisedSteps.ts';
import { collectUserProvenanceCorpus, findOwedChecks, pinVerbatimTexts } from '../../plans/userTexts.ts';
import { asMeant } from '../../plans/writtenSteps.ts';
import { plainWords } from '../../reading/words.ts';
import { answer } from '../../runtime/toolAnswer.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import { type save_test_plan_schema, saveTestPlan } from '../../tools/coordinatorToolDefs.ts';
import { validateDraftPlanSteps } from '../../tools/planStepValidation.ts';
import { readToolArgs } from '../../tools/readToolArgs.ts';
import { filesFor } from '../chat/earlierFiles.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import { draftedSteps, layoutOfDraft } from '../findings/drafts.ts';
import { latestTask } from '../hearing/askedFor.ts';
import type { LeadAgent } from '../lead.ts';
import {
  findPlan,
  planNotFound,
  showPlan,
  toPlanStep,
  wordsOfPlan,
  wordsOfSteps,
} from '../project/savedPlans.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { refuseForeignPlaces } from './foreignPlaces.ts';
import { refuseDroppedSteps } from './tornPlans.ts';
import { unaskedChecks } from './userDecisions.ts';

export async function handleSaveTestPlan(
  runtime: LeadAgent,
  call: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const { args, refusal } = readToolArgs(saveTestPlan, asMeant(call.args));
  const same = args && !args.id && (await findNamesake(runtime, session, args.title));
  if (same) return refuse(tellNamesake(same));
  if (!args) return refuse(refusal);
  const isCheck = ({ type = 'verify', criteria = [] }: (typeof args.steps)[number]) =>
    type === 'verify' || criteria.length > 0;
  const checks = new Set(args.steps.filter(isCheck).map(({ text }) => text));
  const deeds = args.steps.map(({ text }) => text).filter(text => !checks.has(text));
  return savePlan(runtime, session, { ...args, steps: args.steps.map(toPlanStep), deeds });
}

/** "It should check the total, too" wants no second plan beside one that still does not. */
async function findNamesake(
  { baseDeps }: LeadAgent,
  { projectId }: ChatSession,
  title: string,
): Promise<TestPlanRecord | undefined> {
  const plans = (await baseDeps.testPlanV2Repo?.list?.(projectId)) ?? [];
  return plans.find(plan => plainWords(plan.title) === plainWords(title));
}

const tellNamesake = ({ id, title }: TestPlanRecord): string =>
  `Nothing was saved: there is a plan "${title}" already. To change it, give its id, ${id}. To save another one, give that another title.`;

interface WrittenPlan extends Omit<z.infer<typeof save_test_plan_schema>, 'steps'> {
  steps: PlanStep[];
  /** Texts of those that the model itself calls no checks. */
  deeds?: readonly string[];
}

export async function savePlan(
  runtime: LeadAgent,
  session: ChatSession,
  args: WrittenPlan,
  others?: readonly string[],
): Promise<ToolCallResult> {
  const { testPlanV2Repo } = runtime.baseDeps;
  if (!testPlanV2Repo) return refuse('Plans cannot be saved here.');
  const stored = args.id ? await findPlan(runtime, session, args.id) : undefined;
  if (args.id && !stored) {
    return refuse(`${planNotFound(args.id)} Without an id a new plan is saved.`);
  }
  const { steps, attached, fault } = await readSteps(runtime, session, args, stored);
  if (fault !== undefined) return refuse(fault);

  const own = await completeSteps(runtime, steps.flatMap(withOwnChecks), stored, others);
  const wanted = stored ? own : withPlace(own, session.config);
  const { steps: completed, edits } = await keepUnaskedChecks(runtime, wanted, stored);
  // "The same plan for phones" may come from a test in another size. One that is saved already keeps its own.
  const layout =
    args.layout ?? (stored ? undefined : (runtime.turn.layout ?? layoutOfDraft(runtime.turn, steps)));
  const write = ({ authMode: earlierMode, ...kept }: Omit<TestPlanRecord, 'title' | 'steps'>) => ({
    ...kept,
    ...(layout && { config: { ...kept.config, ...screenOf(layout) } }),
    title: args.title,
    ...normalizeAuthSetup(completed, { authModeHint: args.authMode ?? earlierMode }),
    updatedAt: Date.now(),
  });
  const plan = stored ? await changePlan(runtime, stored, write) : write(newPlan(session));
  if (!plan) return refuse(CHANGED_SINCE);
  if (!stored) {
    await testPlanV2Repo.upsert(plan);
    runtime.turn.savedPlans.push(plan);
  }
  if (stored && edits.length === 0 && contentOf(plan) === contentOf(stored)) {
    const hint = attached.length > 0 ? ' A step gets an attached file when its `files` name it.' : '';
    return answer({
      status: 'unchanged',
      error: `The plan had all of these steps before, and is as it was.${hint}`,
    });
  }
  runtime.emit('test_plan:saved', { sessionId: session.id, projectId: plan.projectId, plan });
  const { id: planId, title, steps: shown } = showPlan(runtime, plan);
  const keepsSignIn = !stored && plan.authMode === 'precondition' && session.config.persistBrowserProfile;
  if (edits.length > 0) await proposeEdits(runtime, plan, edits);
  return answer({
    status: 'saved',
    planId,
    plan: { title, steps: shown },
    ...(edits.length > 0 && { proposed: CHECKS_KEPT }),
    ...(keepsSignIn && { tellUser: SIGN_IN_KEPT }),
  });
}

/** What the model has written, with what it leaves out of earlier steps, or in words for it why that cannot be saved. */
async function readSteps(
  runtime: LeadAgent,
  session: ChatSession,
  { steps: told, deeds = [] }: WrittenPlan,
  stored: TestPlanRecord | undefined,
) {
  const written = mapTexts(told, hiderFor(runtime));
  const attached = durableFileAssetsFromAttachments(filesFor(runtime, wordsOfSteps(written)));
  const read = await filesOfReadPlans(runtime, session);
  const drafted = draftedSteps(runtime.turn);
  // With another file, "the same once more" is not meant to put in the old one.
  const others = [...drafted, ...(runtime.turn.attachments.length > 0 ? [] : read)];
  // To open the cart may have been a check there. The user is asked about criteria that get lost by that, but not about a text.
  const isDeedNow = ({ type, text, criteria = [] }: PlanStep) =>
    type === 'verify' && deeds.includes(text) && (!stored || criteria.length > 0);
  const earlier = (stored?.steps ?? others).filter(step => !isDeedNow(step));
  const files = [...filesOf([...read, ...drafted]), ...attached];
  const steps = keepStoredFields(written, earlier, files);
  if (steps.length === 0)
    return { fault: 'A plan needs its steps, all of them, also those that stay the same.' };
  const problems = validateDraftPlanSteps(steps).map(({ step, issue }) => `Step ${step}: ${issue}`);
  if (problems.length > 0) return { fault: `Nothing was saved. ${problems.join('. ')}.` };

  const torn = stored && (await refuseDroppedSteps(runtime, steps, stored.steps));
  if (torn) return { fault: torn };

  // What earlier plans and drafts do besides need not be meant for a new one.
  const repeated = steps.flatMap(({ text }) => earlier.find(before => before.text === text) ?? []);
  const wrongFile = faultInFiles(written, stored?.steps ?? repeated, steps, files);
  if (wrongFile) return { fault: `Nothing was saved. ${wrongFile}` };

  const foreign = await refuseForeignPlaces(runtime, session, steps);
  return foreign ? { fault: foreign } : { steps, attached };
}

const contentOf = ({ title, authMode, steps, config }: TestPlanRecord): string =>
  stableStringify([title, authMode, steps, config]);

const SIGN_IN_KEPT =
  'Saved your login as a reusable setup step — future runs reuse your session and skip re-logging-in.';

const CHECKS_KEPT =
  'Checks that the user has not asked to change stay as they were. A card asks the user whether to change them, too: leave that to them.';

async function keepUnaskedChecks(
  runtime: LeadAgent,
  wanted: PlanStep[],
  stored: TestPlanRecord | undefined,
): Promise<KeptChecks> {
  if (!stored) return { steps: wanted, edits: [] };
  const lost = lostChecks(stored.steps, wanted);
  return keepChecks(stored.steps, wanted, await unaskedChecks(runtime, stored.steps, lost));
}

/** On a card in this chat. The user applies it, or not. */
async function proposeEdits(
  runtime: LeadAgent,
  { id: testPlanId, title, steps }: TestPlanRecord,
  edits: KeptChecks['edits'],
): Promise<void> {
  const stepTexts = steps.map(({ text }) => text);
  const updates = edits.map(({ step, newStep }) => ({
    stepIndex: steps.indexOf(step) + 1,
    action: newStep ? 'update' : 'remove',
    ...(newStep && { newStep }),
  }));
  const reason = `The agent would also change what "${title}" checks. Nobody has asked for that in this chat.`;
  await postModelMessage(runtime, {
    text: '',
    actionName: 'propose_update',
    actionArgs: { testPlanId, updates, stepTexts, reason },
  });
}

const CHANGED_SINCE =
  'Nothing was saved: somebody has changed or deleted this plan since you read it. Read it again with `load_test_plan`, make your change in what stands there, and save that.';

/** Nothing when it reads otherwise than the model knows it: what the user has written since would be lost. */
async function changePlan(
  { baseDeps, chat }: LeadAgent,
  stored: TestPlanRecord,
  write: (newest: TestPlanRecord) => TestPlanRecord,
): Promise<TestPlanRecord | undefined> {
  const read = chat.readPlans.get(stored.id) ?? wordsOfPlan(stored);
  let written: TestPlanRecord | undefined;
  await baseDeps.testPlanV2Repo?.change(stored.id, newest => {
    written = wordsOfPlan(newest) === read ? write(newest) : undefined;
    return written ?? newest;
  });
  return written;
}

const refuse = (error: string): ToolCallResult => answer({ status: 'error', error });

/** "The same with 5 lamps, as a second plan" puts in the same files. */
async function filesOfReadPlans(runtime: LeadAgent, session: ChatSession): Promise<PlanStep[]> {
  const ids = [...runtime.chat.readPlans.keys()];
  const plans = await Promise.all(ids.map(id => findPlan(runtime, session, id)));
  const steps = plans.flatMap(plan => plan?.steps ?? []);
  return steps.map(({ text, type, fileAssets }) => ({ text, type, fileAssets }));
}

const hiderFor = (runtime: LeadAgent) => (text: string) => withoutTypedSecrets(runtime, text);

const newPlan = ({ id, projectId }: ChatSession, createdAt = Date.now()) => ({
  id: newId('tp'),
  projectId,
  sourceSessionId: id,
  createdAt,
  updatedAt: createdAt,
  authMode: undefined,
});

/** Files, texts and checks that the user gave. */
async function completeSteps(
  runtime: LeadAgent,
  steps: PlanStep[],
  stored: TestPlanRecord | undefined,
  others?: readonly string[],
): Promise<PlanStep[]> {
  const { sessionId, baseDeps, chat, turn } = runtime;
  const { corpus, files, collectionFailed } = await collectUserProvenanceCorpus({
    sessionId,
    baseDeps,
    knownAttachments: chat.attachments,
  });
  const userTexts = corpus.map(hiderFor(runtime));
  // "Use this one", and it may have the old one's name.
  const withFiles = giveFilesToPlan(steps, durableFileAssetsFromAttachments(turn.attachments));
  // What an earlier plan holds was the user's own already, perhaps in another chat.
  const proven = (stored?.steps ?? []).flatMap(({ verbatimInput }) => verbatimInput ?? []);
  const pinned = pinVerbatimTexts(runtime, withFiles.map(withoutSource), {
    corpus: [...userTexts, ...proven],
    collectionFailed,
  });
  if (hasUserChecks(turn, steps)) return pinned;
  // Neither who changes a plan nor who saves a second one asks for the checks of everything else in this chat.
  const hide = hiderFor(runtime);
  const asked = turn.asked.map(({ text }) => hide(text));
  const all = asked.length > 0 ? [...asked, ...files.map(hide)] : userTexts;
  const texts = stored ? [hide(latestTask(turn))] : all;
  const asker = { model: runtime.model, meter: runtime.sessionAuxMeter(), abortSignal: turn.signal };
  const reading = await findOwedChecks(runtime, pinned, { texts, others }, asker);
  return reading?.whole ?? pinned;
}

/** An agent of this turn has written just these steps, and was asked then. Since an earlier turn the user may want more. */
const hasUserChecks = ({ childStates }: CoordinatorTurn, steps: PlanStep[]): boolean =>
  [...childStates.values()].some(
    ({ isEarlier, result }) =>
      !isEarlier &&
      result?.hasUserChecks &&
      wordsOfSteps(result.draftTestCase?.steps ?? []) === wordsOfSteps(steps),
  );

/** The write that proved a text is unknown here, and without it the text itself would be taken for unproven. */
const withoutSource = ({ verbatimInputSource: _, ...step }: PlanStep): PlanStep => step;
