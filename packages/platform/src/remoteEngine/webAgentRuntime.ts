import { within } from '@zorvanta/engine-core';
import type { AttachmentMeta, ChatMessage, ChatSession, TestPlanRecord } from '@zorvanta/shared-types';
import { obstacleTo, tellObstacle } from '../chats/sending/obstacles.ts';
import type { ChatAgent } from '../chats/turns/chatAgent.ts';
import { loadProjectTestPlansAction, upsertTestPlanInCache } from '../projects/testPlans.ts';
import { appStore } from '../state/appStore.ts';
import { refusalText } from './engineClient.ts';
import { LEAVING_PATIENCE_MS, WebRuntimeBase } from './webRuntimeBase.ts';

/** An engine that rests for so long has not taken a message. */
const ECHO_PATIENCE_MS = 3000;

/** The lead agent of one chat, at work on an engine elsewhere. */
export class WebAgentRuntime extends WebRuntimeBase implements ChatAgent {
  protected readonly engineSessionKind = 'agent';

  /** The engine has told what it works on. */
  readonly #request = Promise.withResolvers<void>();

  /** A message that an earlier page has sent may still be on its way into the chat. */
  protected override async reattach(): Promise<void> {
    await super.reattach();
    if (this.isTaken) await within(ECHO_PATIENCE_MS, this.#request.promise);
  }

  /** Resolves when the turn that the message starts has ended. */
  async sendMessage(
    session: ChatSession,
    text: string,
    attachments: AttachmentMeta[] = [],
    entryId?: string,
  ): Promise<void> {
    const body = { text, ...(attachments.length > 0 && { attachments }), ...(entryId && { entryId }) };
    // Like every agent, the engine first of all adds the message to the chat.
    const arrived = Promise.withResolvers<true>();
    const stopListening = this.on('message:added', ({ message }) => {
      if (message.role === 'user' && message.text?.trim() === text.trim()) arrived.resolve(true);
    });
    await this.withAccounts(async () => {
      if (!(await this.ask(session, '/message', body, 'Failed to send message'))) return;
      // A turn that the message has interrupted ends first.
      do await this.untilIdle();
      while (!(await within(ECHO_PATIENCE_MS, arrived.promise)) && this.isRunning);
      await this.untilIdle();
    });
    stopListening();
  }

  async startBootstrap(session: ChatSession): Promise<void> {
    const obstacle = await obstacleTo('', session);
    if (obstacle) return tellObstacle(session.id, obstacle);
    await this.withAccounts(async () => {
      if (await this.ask(session, '/bootstrap', {}, 'Failed to bootstrap session')) await this.untilIdle();
    });
  }

  /** Another window may have begun what the user wants to end here. */
  override async stop(reason?: string): Promise<void> {
    if (!this.isRunning) await this.attach();
    await super.stop(reason);
    // Whoever signs out next could not do it any more.
    if (!this.isRunning) await within(LEAVING_PATIENCE_MS, this.lease.release('stopped'));
  }

  /** Fails when the engine is not ready for the changed message: old answers are worth more than one that gets lost. */
  async truncateBeforeResubmit(session: ChatSession, messageTimestamp: number): Promise<void> {
    await this.withAccounts(() => this.startAnew(session, messageTimestamp));
  }

  /** Runs a script in the page that the agent looks at. */
  async evaluate(expression: string): Promise<unknown> {
    if (!this.engine) throw new Error('No engine session');
    const response = await this.engine.send('POST', '/evaluate', { expression });
    if (!response.ok) throw new Error(await refusalText(response, 'Evaluate failed', 'Evaluate failed'));
    return (await response.json()).result;
  }

  async setUserProvidedTestEmail(email: string): Promise<void> {
    if (email) await this.engine?.send('POST', '/user-provided-test-email', { email });
  }

  protected react(type: string, payload: Record<string, unknown>): boolean {
    const { message } = payload as { message?: ChatMessage };
    if (message?.role === 'user') this.#request.resolve();
    if (type === 'test_plan:saved') {
      const { plan, projectId } = payload as { plan?: TestPlanRecord; projectId?: string };
      if (plan) upsertTestPlanInCache(plan);
      if (projectId) void appStore.set(loadProjectTestPlansAction, projectId).catch(() => {});
    }
    return true;
  }
}
