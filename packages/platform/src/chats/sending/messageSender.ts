import { asksToGoOn } from '@zorvanta/engine-core';
import type { AttachmentMeta, ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { trackEvent } from '../../bridge/telemetry.ts';
import { forgetOtherRecordings } from '../../media/childStreams.ts';
import { projectByIdAtom } from '../../projects/projects.ts';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { childAgentIdOf } from '../messages/childAgents.ts';
import { deleteMessagesFrom } from '../messages/deleteMessagesFrom.ts';
import { shownAs } from '../messages/messageKinds.ts';
import { nameChat } from '../titles/nameChat.ts';
import { chatActivityOf } from '../turns/chatActivity.ts';
import type { AgentNews, ChatAgent } from '../turns/chatAgent.ts';
import { duringTurn } from '../turns/turnsUnderWay.ts';
import { filesOf } from './chatAttachments.ts';
import { type ChatDraft, changeChatDraftAction, chatDraftOfSessionAtom, EMPTY_DRAFT } from './chatDrafts.ts';
import { copyNamedFiles } from './namedFiles.ts';
import {
  addOutgoingMessage,
  deliverMessage,
  isItsTurn,
  type OutgoingMessage,
  outgoingOfSessionAtom,
  recallOutgoingMessages,
  resumeOutgoingMessages,
} from './outgoingMessages.ts';
import { TurnLatency } from './turnLatency.ts';
import { TurnOutcomes } from './turnOutcomes.ts';

/** The chat that messages are sent from. */
export interface SendingChat {
  readonly projectId: string;
  readonly state: { session: ChatSession | null; messages: readonly ChatMessage[] };
  /** Resolves when the chat can take messages. */
  ready(): Promise<unknown>;
  /** Brings what the project says by now into its session. */
  renew(): Promise<void>;
  /** Nothing where none could be started. */
  getAgent(): Promise<ChatAgent | undefined>;
  /** "truncated": everything from that time on is gone. */
  dispatch(change: { type: 'truncated'; timestamp: number } | { type: 'error-forgotten' }): void;
  setSession(session: ChatSession): void;
  /** Tells the user what the page could not do for them. */
  fail(message: string, error: unknown): void;
}

/** The one way from a chat's page to its agent. What cannot be sent stands in the message box again. */
export class MessageSender {
  readonly #chat: SendingChat;
  readonly #latency = new TurnLatency();
  readonly #outcomes = new TurnOutcomes();
  /** The user has stopped a turn that is yet to begin. */
  #isStopWanted = false;
  readonly #underWay = new Set<string>();

  constructor(chat: SendingChat) {
    this.#chat = chat;
  }

  /** Sends what stands in the message box. Resolves when the turn that it starts has ended. */
  async sendDraft(): Promise<void> {
    const { session } = this.#chat.state;
    if (!session) return;
    // What stands there now, not what was last drawn: a second click finds it empty.
    const { text, attachments } = appStore.get(chatDraftOfSessionAtom)(session.id);
    if (!text.trim()) return;
    trackEvent('coordinator_started', session.id, {
      entry_path: 'chat',
      prompt_length: text.trim().length,
      has_attachments: attachments.length > 0,
      target_type: this.#targetType,
    });
    const sending = this.#send(session, { text: text.trim(), attachments }, () =>
      nameChat(this.#chat.state.session ?? session, text, named => this.#chat.setSession(named)),
    );
    appStore.set(changeChatDraftAction, { sessionId: session.id, change: () => EMPTY_DRAFT });
    await sending;
  }

  /** Sends what a card says in the user's name, past the message box. */
  async say(text: string, attachments: AttachmentMeta[] = []): Promise<void> {
    const { session } = this.#chat.state;
    if (session) await this.#send(session, { text, attachments });
  }

  /** Sends a changed version of an earlier message and forgets everything that came after it. */
  async resubmitFrom(messageId: string, text: string): Promise<void> {
    const { session, messages } = this.#chat.state;
    const edited = messages.find(message => message.id === messageId);
    if (!edited || !session) return;
    await this.#send(session, { text, attachments: filesOf(edited) }, async message => {
      const agent = await this.#chat.getAgent();
      if (!agent) throw new Error('There is no agent that could forget what came after it.');
      // The agent first: should it fail to forget, the messages are all still there.
      await agent.truncateBeforeResubmit(session, edited.timestamp);
      // The user may have stopped it meanwhile.
      if (!(await isItsTurn(message))) return;
      await deleteMessagesFrom(this.#chat.projectId, session.id, edited.timestamp);
      this.#chat.dispatch({ type: 'truncated', timestamp: edited.timestamp });
      const left = this.#chat.state.messages.flatMap(message => [message.id, childAgentIdOf(message) ?? '']);
      forgetOtherRecordings(session.id, new Set(left));
    });
  }

  /** Begins the last turn anew, or lets the agent go on from where it is. */
  async resume(how: 'again' | 'onward'): Promise<void> {
    const { session, messages } = this.#chat.state;
    if (!session || appStore.get(chatActivityOf(session.id)).isRunning) return;
    if (how === 'onward') return this.say('Continue');
    const requests = messages.filter(message => shownAs(message) === 'request');
    // "How far are you?" was answered beside the work, and "Continue" names none.
    const asides = new Set(messages.map(({ actionArgs }) => actionArgs?.answersAside));
    const tasks = requests.filter(({ text = '', timestamp }) => !asides.has(timestamp) && !asksToGoOn(text));
    // The first look around is no answer to a message: the agent writes the address into the chat by itself.
    if (beginsWithLook(session) && requests.length < 2) return this.#lookAround(session);
    const request = tasks.at(-1) ?? requests.at(-1);
    if (request?.text) await this.say(request.text, filesOf(request));
  }

  /** What a new chat begins with, or what was under way when the page went away. */
  async sendWaiting(session: ChatSession): Promise<void> {
    try {
      const outgoing = appStore.get(outgoingOfSessionAtom)(session.id);
      // Whoever has written already wants that, and no look around.
      const isEmpty = this.#chat.state.messages.length === 0 && outgoing.length === 0;
      const isNew = !session.routingContext?.bootstrapStartedAt && isEmpty;
      if (beginsWithLook(session) && isNew) return await this.#lookAround(session);
      const [first] = outgoing.filter(({ id }) => !this.#underWay.has(id));
      if (!first) return;
      nameChat(session, first.text, named => this.#chat.setSession(named));
      await resumeOutgoingMessages(session);
    } catch (error) {
      this.#takeBack(session, error);
    }
  }

  async stop(): Promise<void> {
    const { session } = this.#chat.state;
    if (!session) return;
    recallOutgoingMessages(session.id);
    // What is still under way is with the agent, which has not begun.
    this.#isStopWanted = appStore.get(outgoingOfSessionAtom)(session.id).length > 0;
    await this.#stopAgent();
  }

  hear(news: AgentNews): void {
    this.#latency.hear(news);
    this.#outcomes.hear(news);
    if (news.type !== 'session:status-changed' || news.event.status !== 'running') return;
    if (this.#isStopWanted) void this.#stopAgent();
    this.#isStopWanted = false;
  }

  /** `prepare` runs when nothing can keep the message from its agent any more, and before the agent gets it. */
  async #send(
    session: ChatSession,
    draft: ChatDraft,
    prepare?: (message: OutgoingMessage) => Promise<void> | void,
  ): Promise<void> {
    this.#isStopWanted = false;
    this.#chat.dispatch({ type: 'error-forgotten' });
    this.#latency.begin(session.id, draft.text);
    this.#outcomes.messageSent(session.id, () => ({
      target_type: this.#targetType,
      plan_id_present: this.#chat.state.messages.some(bringsPlan),
    }));
    const message = addOutgoingMessage(session.id, draft);
    this.#underWay.add(message.id);
    try {
      await this.#chat.ready();
      const [files] = await Promise.all([copyNamedFiles(session, message), this.#chat.renew()]);
      if (!(await isItsTurn(message))) return;
      await prepare?.(message);
      // It has to be heard from its first word on.
      await this.#chat.getAgent();
      await deliverMessage(this.#chat.state.session ?? session, message, files);
    } catch (error) {
      this.#takeBack(session, error);
    } finally {
      this.#underWay.delete(message.id);
    }
  }

  #takeBack(session: ChatSession, error: unknown): void {
    recallOutgoingMessages(session.id);
    this.#chat.fail('Your message was not sent. It is back in the message box.', error);
  }

  async #stopAgent(): Promise<void> {
    const agent = await this.#chat.getAgent();
    await agent?.stop('user_stopped');
  }

  async #lookAround(session: ChatSession): Promise<void> {
    const log = (error: unknown) => console.error('[chat] The first look around:', error);
    const agent = await this.#chat.getAgent();
    // The chat may be shown anew, here or in another window, before there is a word of it.
    await navigator.locks.request(`zorvanta:look:${session.id}`, { ifAvailable: true }, async lock => {
      await agent?.attached;
      if (!lock || agent?.isRunning) return;
      const bootstrapStartedAt = Date.now();
      const started = { ...session, routingContext: { ...session.routingContext, bootstrapStartedAt } };
      this.#chat.setSession(started);
      await duringTurn(session.id, async () => agent?.startBootstrap?.(started).catch(log));
      // Not sooner: a page that goes away before there is a word of it has to begin again.
      const { routingContext } = (await chatRepo.getSession(session.id)) ?? started;
      const noted = { routingContext: { bootstrapStartedAt, ...routingContext } };
      await chatRepo.updateSessionFields(session.id, noted).catch(log);
    });
  }

  get #targetType() {
    return appStore.get(projectByIdAtom)(this.#chat.projectId)?.targetType ?? 'web';
  }
}

/** The project was made to be explored, before anybody asked for anything. */
const beginsWithLook = ({ routingContext }: ChatSession): boolean =>
  routingContext?.bootstrapSource === 'welcome_url_form';

const bringsPlan = ({ role, actionArgs }: ChatMessage): boolean =>
  role === 'model' &&
  Boolean(actionArgs?.savedTestPlanId || actionArgs?.draftTestCase || actionArgs?.testPlanId);
