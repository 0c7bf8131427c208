// What the user writes to the agent of a plan, outside of its runs.
import {
  backfillUploadStepFileAssets,
  durableFileAssetsFromAttachments,
  type PlanRunner,
} from '@zorvanta/engine-core';
import {
  type AttachmentMeta,
  type CredentialRoleOverride,
  isExactLaunchCommand,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { appStore } from '../store/appStore.ts';
import { failureText } from '../store/failureText.ts';
import { startingTestPlanIdsAtom } from '../store/runs.ts';
import { changeTestPlanAction } from '../store/testPlans.ts';
import { showToast } from '../store/toasts.ts';
import { type ChatDraft, changeChatDraftAction, withReturnedMessage } from './chatDrafts.ts';
import { openPlanChat, readPlan } from './planChats.ts';
import { startPlanRun, stopPlanRun } from './planRuns.ts';
import { getOrCreateRunner } from './runnerRegistry.ts';
import { duringTurn } from './turnsUnderWay.ts';

/**
 * Gives a message to the plan's agent. During a run it stops the run first; the word "run" alone starts one. Resolves
 * when the answer is complete, and never fails: a message that could not be given goes back to the draft of the chat.
 */
export async function sendPlanMessage(
  testPlanId: string,
  text: string,
  attachments: AttachmentMeta[] = [],
): Promise<void> {
  try {
    if (isExactLaunchCommand(text)) {
      await keepForUploads(testPlanId, attachments);
      return await startPlanRun(testPlanId);
    }
    if (appStore.get(startingTestPlanIdsAtom).has(testPlanId)) await stopPlanRun(testPlanId);
    const plan = await readPlan(testPlanId);
    const session = await openPlanChat(plan);
    const heard = listenTo(await getOrCreateRunner(session), text);
    await duringTurn(session.id, () => heard.runner.sendMessage(session, plan, text, attachments));
    heard.stop();
    if (!heard.isTaken) {
      const change = (draft: ChatDraft) => withReturnedMessage(draft, { text, attachments });
      // A plan has one draft for all its chats.
      appStore.set(changeChatDraftAction, { sessionId: testPlanId, change });
      throw new Error(heard.refusal);
    }
    if (heard.roles) await startPlanRun(testPlanId, heard.roles);
  } catch (error) {
    showToast(appStore, failureText(error, 'The message could not be sent.'), { kind: 'error' });
  }
}

/** The word alone starts the run, so the files that came with it go to the steps that need some. */
async function keepForUploads(testPlanId: string, attachments: readonly AttachmentMeta[]): Promise<void> {
  const files = durableFileAssetsFromAttachments(attachments);
  if (files.length === 0) return;
  const edit = (stored: TestPlanRecord): TestPlanRecord => ({
    ...stored,
    steps: backfillUploadStepFileAssets(stored.steps, files),
  });
  await appStore.set(changeTestPlanAction, { testPlanId, edit });
}

interface Heard {
  runner: PlanRunner;
  /** The agent stores its own copy of a message first of all. */
  isTaken: boolean;
  refusal?: string;
  /** "Once as admin": the agent finds the account, and leaves the start of the run to its host. */
  roles?: CredentialRoleOverride[];
  stop(): void;
}

function listenTo(runner: PlanRunner, text: string): Heard {
  const listeners = [
    runner.on('message:added', ({ message: { role, text: said = '', actionName, actionArgs } }) => {
      if (role === 'user' && said.trim() === text.trim()) heard.isTaken = true;
      if (actionName !== 'run_with_credential_role') return;
      const { stepIndex, credentialRole } = actionArgs as { stepIndex: number; credentialRole: string };
      heard.roles = [{ stepIndex: stepIndex - 1, credentialRole }];
    }),
    runner.on('session:error', ({ error }) => {
      heard.refusal = error;
    }),
  ];
  const stop = () => listeners.forEach(stopListening => void stopListening());
  const heard: Heard = { runner, isTaken: false, stop };
  return heard;
}
