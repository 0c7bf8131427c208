import { answersAsMessages, findEarlierAnswers } from '@zorvanta/engine-core';
import type { ChatMessage, ChatSession, TestPlanV2Run } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';

/**
 * Puts what the user has answered to the plan's last run into the chat of this one. An engine elsewhere reads no other, and
 * would ask the same again. Never fails: the run matters more.
 */
export async function takeAnswersAlong(
  { id: sessionId }: ChatSession,
  run: Pick<TestPlanV2Run, 'id' | 'testPlanId'>,
): Promise<{ messages: ChatMessage[]; secrets: string[] }> {
  try {
    const found = await findEarlierAnswers(run, {
      chatRepo,
      testPlanV2RunRepo: { list: testPlanId => getPlatform().data.testPlanRuns.list({ testPlanId }) },
    });
    if (!found || found.sessionId === sessionId) return { messages: [], secrets: found?.secrets ?? [] };
    const messages = answersAsMessages(found.answers, sessionId);
    for (const message of messages) await chatRepo.addMessage(message);
    return { messages, secrets: found.secrets };
  } catch (error) {
    console.warn('[remoteEngine] Earlier answers stay in their chat:', error);
    return { messages: [], secrets: [] };
  }
}
