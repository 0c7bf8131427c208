// What the user writes to the agent of a plan, outside of its runs.
import {
  backfillUploadStepFileAssets,
  durableFileAssetsFromAttachments,
  filesOf,
  giveFilesToPlan,
  type PlanRunner,
} from '@zorvanta/engine-core';
import {
  type AttachmentMeta,
  type CredentialRoleOverride,
  type FileAsset,
  isExactLaunchCommand,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { filesSentIn, rememberFiles } from '../chats/sending/chatAttachments.ts';
import {
  type ChatDraft,
  chatDraftOfSessionAtom,
  forgetLeavingDraft,
  letDraftGo,
  returnLeavingDraft,
  whileDraftLeaves,
} from '../chats/sending/chatDrafts.ts';
import { duringTurn } from '../chats/turns/turnsUnderWay.ts';
import { changeTestPlanAction, testPlansAtom } from '../projects/testPlans.ts';
import { chatRepo } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import { showToast } from '../state/toasts.ts';
import { openPlanChat, readPlan } from './planChats.ts';
import { startPlanRun, stopPlanRun } from './planRuns.ts';
import { getOrCreateRunner } from './runnerRegistry.ts';
import { startingTestPlanIdsAtom } from './whatRuns.ts';

/**
 * Gives a message to the plan's agent. During a run it stops the run first; the word "run" alone starts one. Resolves
 * when the answer is complete, and never fails: a message that could not be given goes back to the draft of the chat.
 */
export function sendPlanMessage(
  testPlanId: string,
  text: string,
  attachments: AttachmentMeta[] = [],
): Promise<void> {
  // A plan has one draft for all its chats.
  rememberFiles(attachments);
  const leaving = letDraftGo(testPlanId, { text, attachments });
  return whileDraftLeaves(leaving, () => send(testPlanId, leaving, { text, attachments }));
}

async function send(testPlanId: string, leaving: string, { text, attachments }: ChatDraft): Promise<void> {
  try {
    if (isExactLaunchCommand(text)) {
      await keepForUploads(testPlanId, attachments);
      forgetLeavingDraft(leaving);
      return await startPlanRun(testPlanId);
    }
    if (appStore.get(startingTestPlanIdsAtom).has(testPlanId)) await stopPlanRun(testPlanId);
    const message = { text, attachments, onTaken: () => forgetLeavingDraft(leaving) };
    const { isTaken, refusal, roles } = await giveToAgent(testPlanId, message);
    if (!isTaken) throw new Error(refusal);
    if (roles) await startPlanRun(testPlanId, roles);
  } catch (error) {
    returnLeavingDraft(leaving);
    showToast(appStore, failureText(error, 'The message could not be sent.'), { kind: 'error' });
  }
}

interface GivenMessage {
  text: string;
  attachments: AttachmentMeta[];
  onTaken(): void;
}

async function giveToAgent(testPlanId: string, message: GivenMessage): Promise<Heard> {
  const plan = await readPlan(testPlanId);
  const session = await openPlanChat(plan);
  const runner = await getOrCreateRunner(session);
  const { heard, stop } = listenTo(runner, message);
  try {
    await duringTurn(session.id, () => runner.sendMessage(session, plan, message.text, message.attachments));
  } finally {
    stop();
  }
  return heard;
}

/** The word alone starts the run, so the files that came with it go to the steps that need some. */
async function keepForUploads(testPlanId: string, attachments: readonly AttachmentMeta[]): Promise<void> {
  const files = durableFileAssetsFromAttachments(attachments);
  if (files.length === 0) return;
  const edit = (stored: TestPlanRecord): TestPlanRecord => ({
    ...stored,
    steps: backfillUploadStepFileAssets(giveFilesToPlan(stored.steps, files), files),
  });
  await appStore.set(changeTestPlanAction, { testPlanId, edit });
}

/**
 * Whoever names a file in a step may mean one of another plan or chat of the project, or one that waits in the plan's message
 * box.
 */
export async function filesToName({
  id,
  projectId,
}: Pick<TestPlanRecord, 'id' | 'projectId'>): Promise<FileAsset[]> {
  const planned = (appStore.get(testPlansAtom)[projectId] ?? []).flatMap(({ steps }) => filesOf(steps));
  const chats = await chatRepo.listSessions(projectId);
  const sent = filesSentIn(chats.map(chat => chat.id));
  const { attachments } = appStore.get(chatDraftOfSessionAtom)(id);
  return [...planned, ...durableFileAssetsFromAttachments([...sent, ...attachments])];
}

interface Heard {
  /** The agent stores its own copy of a message first of all. */
  isTaken: boolean;
  refusal?: string;
  /** "Once as admin": the agent finds the account, and leaves the start of the run to its host. */
  roles?: CredentialRoleOverride[];
}

function listenTo(runner: PlanRunner, { text, onTaken }: GivenMessage) {
  const heard: Heard = { isTaken: false };
  const listeners = [
    runner.on('message:added', ({ message: { role, text: said = '', actionName, actionArgs } }) => {
      if (role === 'user' && said.trim() === text.trim()) {
        heard.isTaken = true;
        onTaken();
      }
      if (actionName !== 'run_with_credential_role') return;
      const { stepIndex, credentialRole } = actionArgs as { stepIndex: number; credentialRole: string };
      heard.roles = [{ stepIndex: stepIndex - 1, credentialRole }];
    }),
    runner.on('session:error', ({ error }) => {
      heard.refusal = error;
    }),
  ];
  return { heard, stop: () => listeners.forEach(stopListening => void stopListening()) };
}
