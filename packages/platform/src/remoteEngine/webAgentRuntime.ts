import { within } from '@zorvanta/engine-core';
import type { AttachmentMeta, ChatMessage, ChatSession, TestPlanRecord } from '@zorvanta/shared-types';
import type { ChatAgent } from '../chats/chatAgent.ts';
import { obstacleTo, tellObstacle } from '../chats/obstacles.ts';
import { loadProjectTestPlansAction, upsertTestPlanInCache } from '../projects/testPlans.ts';
import { appStore } from '../state/appStore.ts';
import { refusalText } from './engineClient.ts';
import type { TurnEnd } from './remoteTurns.ts';
import { WebRuntimeBase } from './webRuntimeBase.ts';

/** An engine that rests for so long has not taken a message. */
const ECHO_PATIENCE_MS = 3000;

/** The lead agent of one chat, at work on an engine elsewhere. */
export class WebAgentRuntime extends WebRuntimeBase implements ChatAgent {
  protected readonly engineSessionKind = 'agent';

  /** The engine has told what it works on. */
  readonly #request = Promise.withResolvers<void>();

  /** A message that an earlier page has sent may still be on its way into the chat. */
  override reconnectToExistingSession(): Promise<void> {
    this.attached = super.reconnectToExistingSession().then(async () => {
      if (this.isRunning) await within(ECHO_PATIENCE_MS, this.#request.promise);
    });
    return this.attached;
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
    if (await this.ask(session, '/message', body, 'Failed to send message')) {
      // A turn that the message has interrupted ends first.
      do await this.untilIdle();
      while (!(await within(ECHO_PATIENCE_MS, arrived.promise)) && this.isRunning);
      await this.untilIdle();
    }
    stopListening();
  }

  async startBootstrap(session: ChatSession): Promise<void> {
    const obstacle = await obstacleTo('', session);
    if (obstacle) return tellObstacle(session.id, obstacle);
    if (await this.ask(session, '/bootstrap', {}, 'Failed to bootstrap session')) await this.untilIdle();
  }

  /** The next message makes a new session, which knows what is left of the chat by then. */
  truncateBeforeResubmit(): Promise<void> {
    return this.deleteEngine();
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

  /** A chat stays open for days, and others wait for the shared accounts. */
  protected override async endTurn(end: TurnEnd): Promise<void> {
    await super.endTurn(end);
    void this.lease.release('turn-end');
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
