// What the Runner's model is told: order and conditions of the sections. Their texts stand in `prompts/`.
import {
  type IssueRecord,
  isUploadStep,
  type ProjectMemoryItem,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { isSeeded } from '../../accounts/browserProfile.ts';
import type { ToolSetRequest } from '../../contracts/loop.ts';
import { stepMarkerFoldEnabled } from '../../ground/featureFlags.ts';
import { findPlanFiles } from '../../plans/uploadFiles.ts';
import { buildBrowserActingSection, buildBrowserTroubleSection } from '../../prompts/browser/acting.ts';
import { buildKnownIssuesSection } from '../../prompts/knownIssues.ts';
import { buildProjectMemorySection, credentialToolName } from '../../prompts/memorySection.ts';
import { buildPhoneActingSection, PHONE_TROUBLE_PROMPT } from '../../prompts/mobile/acting.ts';
import { buildOpenQuestionSection } from '../../prompts/runner/answers.ts';
import { buildLastRunSection, buildPlanChatSection, CHAT_INTRODUCTION } from '../../prompts/runner/chat.ts';
import {
  buildPlanSection,
  buildRunMemorySection,
  buildSavedPlanSection,
  type PrintedStep,
} from '../../prompts/runner/plan.ts';
import {
  buildExecutionSection,
  buildKeptSignInSection,
  buildLeftoversSection,
  buildRunIntroduction,
  buildUserWordsSection,
  REPORT_SECTION,
  type RunnerSession,
} from '../../prompts/runner/run.ts';
import { buildTestPlanPromptSection } from '../../prompts/testPlan.ts';
import { currentDate } from '../../reading/currentDate.ts';
import { buildEmailSection, buildEquipmentSections } from '../../runtime/sessionSections.ts';
import { isMobileVisionOnly } from '../../tools/mobileTools.ts';
import { PlanChat, PlanRun, type PlanTurn } from '../planRun.ts';
import { printAnswers } from './userAnswers.ts';

/**
 * The turn holds the plan and the run; these are the facts the caller has to gather besides. The
 * three fields that tell phone from browser are not declared here but come with ToolSetRequest.
 * Both lists are required, so a project without memory or issues hands over an empty one.
 */
export interface PromptFacts extends ToolSetRequest {
  memoryItems: readonly ProjectMemoryItem[];
  /** Confirmed and dismissed ones. */
  knownIssues: readonly IssueRecord[];
  /** For a conversation. */
  lastRun?: TestPlanV2Run;
}

/**
 * For a run or for a conversation about the plan, whichever the turn is. What is the same for all plans comes first, so
 * that providers find it in their cache.
 */
export async function buildRunnerPrompt(turn: PlanTurn, facts: PromptFacts): Promise<string> {
  const { runtime, session, plan, accounts, tokenValues } = turn;
  const { isMobile, devicePlatform, snapshotOnly } = facts;
  const { config } = session;
  // Undefined in a conversation. Each later choice between the two kinds of prompt hangs on this
  // one value.
  const run = turn instanceof PlanRun ? turn : undefined;
  const openQuestion = turn instanceof PlanChat && turn.openQuestion;
  // Whatever is not 'ios', a missing platform included, counts as Android. In a browser the value
  // goes unused.
  const phone = devicePlatform === 'ios' ? 'ios' : 'android';
  // One object for the introduction, the execution rules and the browser sections, so that they
  // cannot disagree about the platform or the step markers.
  const surface: RunnerSession = {
    platform: isMobile ? phone : 'web',
    snapshotOnly,
    marksVerifyStepsAlone: stepMarkerFoldEnabled(),
  };
  const printed = { title: plan.title, steps: await printedSteps(turn) };
  // A conversation may always upload. A run may if one step is an upload step or has files, so the
  // files have to be on the steps by now; blockMissingFiles puts them there. Two plain click steps
  // without files give false.
  const mayUpload = !run || run.steps.some(({ step, files }) => isUploadStep(step) || files.length > 0);
  // Sections that do not apply come out as false or undefined and are filtered out. The rest is
  // joined with nothing in between, so each section has to bring its own line breaks, as the one
  // for other agents gets here. The date stands last because a change in it would spoil the cached
  // beginning for all that follows.
  return [
    run
      ? buildRunIntroduction(surface) +
        buildExecutionSection(surface) +
        buildLeftoversSection(surface) +
        REPORT_SECTION
      : CHAT_INTRODUCTION,
    !run && buildPlanChatSection({ isMobile }) + buildTestPlanPromptSection({ isMobile }),
    isMobile
      ? buildPhoneActingSection({ platform: phone, visionOnly: isMobileVisionOnly(config.mobileConfig) }) +
        PHONE_TROUBLE_PROMPT
      : buildBrowserActingSection(surface) + buildBrowserTroubleSection(surface),
    !isMobile && (await buildEquipmentSections(runtime, config, { mayUpload })),
    buildEmailSection(config, { reader: 'runner', isMobile }),
    buildProjectMemorySection(facts.memoryItems, accounts, credentialToolName(isMobile)),
    buildKnownIssuesSection(facts.knownIssues),
    run && isSeeded(config) && buildKeptSignInSection(run),
    run
      ? buildPlanSection({ ...printed, beganSignedIn: run.beganSignedIn, tokenValues })
      : buildSavedPlanSection(printed),
    run?.options.userWords && buildUserWordsSection(run.options.userWords),
    run?.options.otherAgents && `${run.options.otherAgents}\n\n`,
    run ? await printAnswers(run) : openQuestion && buildOpenQuestionSection(openQuestion),
    run ? buildRunMemorySection(run.memory) : facts.lastRun && buildLastRunSection(facts.lastRun, plan.steps),
    `Today is ${currentDate()}.\n`,
  ]
    .filter(Boolean)
    .join('');
}

async function printedSteps(turn: PlanTurn): Promise<readonly PrintedStep[]> {
  // The steps of a run carry their files already, so nothing is looked up twice.
  if (turn instanceof PlanRun) return turn.steps;
  const { plan, runtime } = turn;
  const { files } = await findPlanFiles(plan.steps, runtime.baseDeps);
  // The files are keyed by step number, counted from 1: position 0 looks under 1. A step without
  // an entry gets an empty list, and a missing file does not stop a conversation as it stops a
  // run.
  return plan.steps.map((step, position) => ({
    step,
    files: files.get(position + 1) ?? [],
    isSkipped: false,
  }));
}
