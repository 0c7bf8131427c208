// A message box beside four agents whose pictures come from outside, for measurements.
import { TypedEmitter } from '@zorvanta/engine-core';
import {
  appStore,
  type ChatAgent,
  type ChatAgentEvents,
  getAgentOrchestrator,
  setAgentOrchestrator,
} from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { Provider } from 'jotai';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import '../../kit/base.css';
import { ChatInput } from '../composer/ChatInput.tsx';
import { sampleChat } from '../transcript/recordedChat.fixture.ts';
import { TranscriptStage } from '../transcript/transcriptStage.fixture.tsx';
import { useAgentVideos } from './useAgentVideos.tsx';

/**
 * The messages and the events below all carry this one id, which is also the one given to the
 * hook.
 */
const sessionId = 'chat';
const children = ['1', '2', '3', '4'].map(id => ({ id, label: `Agent ${id}`, type: 'explorer' as const }));
/**
 * One system message for each agent; the hook takes the agents' ids and labels from these.
 */
const spawned = children.map(
  (childAgent): ChatMessage => ({
    id: childAgent.id,
    sessionId,
    role: 'system',
    timestamp: 1,
    actionName: 'spawn_agent',
    childAgent,
  }),
);
/**
 * The transcript shows the sample chat with the spawn messages behind it, while the hook is given
 * the spawn messages alone.
 */
const messages = [...sampleChat().messages, ...spawned];
/**
 * Stands in for the chat's agent: what is emitted here reaches whoever listens to the agent that
 * the orchestrator hands out.
 */
const agent = new TypedEmitter<ChatAgentEvents>();

function Chat() {
  const [text, setText] = useState('');
  const { videos, openVideo, openedVideo } = useAgentVideos('project', sessionId, spawned);
  return (
    <>
      <TranscriptStage messages={messages} host={{ videos, openVideo }} />
      <ChatInput
        draftId="watched"
        value={text}
        onChange={setText}
        onSubmit={() => {}}
        onStop={async () => {}}
        isStreaming
      />
      {openedVideo}
    </>
  );
}

/**
 * The handle for a script in the page: start announces all four agents, show sends one picture to
 * one of them, and stop ends all four.
 */
const watchedAgents = {
  start() {
    for (const childAgent of children) agent.emit('screencast:started', { sessionId, childAgent });
  },
  // The place counts from zero, so show(0, data) draws for "Agent 1".
  show(place: number, data: string) {
    agent.emit('screencast:frame', { sessionId, childAgent: children[place], data, timestamp: 0 });
  },
  stop() {
    for (const childAgent of children) {
      agent.emit('screencast:stopped', { sessionId, childAgent, turnId: 'turn', actionMarkers: [] });
    }
  },
};
// Put on the window because a script outside this module cannot reach its constants.
Object.assign(window, { watchedAgents });

// Has to be set before the agent is asked for below. Any session id gets the same emitter.
setAgentOrchestrator({
  getOrCreateAgent: async () => agent as unknown as ChatAgent,
  getExistingAgent: () => null,
  removeAgent: () => {},
});
// Awaited, so the agent has been handed out before anything is drawn.
await getAgentOrchestrator()?.getOrCreateAgent(sessionId);
createRoot(document.getElementById('root') as HTMLElement).render(
  <Provider store={appStore}>
    <Chat />
  </Provider>,
);
