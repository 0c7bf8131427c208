// Lead agents in a page of their own, for measurements: store and agents are real, the model answers at once.
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { ModelCallRequest } from '@zorvanta/shared/records';
import { type ChatMessage, newId } from '@zorvanta/shared-types';
import { modelAnswer } from '../../../engine-core/src/llm/fakeModel.fixture.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { DEFAULT_SESSION_CONFIG } from '../projects/chatSessionConfig.ts';
import { writeMessage } from '../records/chatRecords.ts';
import { runInStores } from '../records/database.ts';
import { chatRepo } from '../records/index.ts';
import { LocalDatabase } from '../records/localDatabase.ts';
import { LocalAgents } from './agentOrchestrator.ts';

/** Called at each question to a model. */
let hearQuestion = () => {};

const call = (toolName: string, input: object) =>
  modelAnswer([{ type: 'tool-call', toolCallId: newId('call'), toolName, input: JSON.stringify(input) }]);

async function doGenerate({ options }: ModelCallRequest) {
  hearQuestion();
  const tools = options.tools?.map(({ name }) => name) ?? [];
  if (!tools.includes('assistant_v2_report')) {
    const isClassifier = JSON.stringify(options.prompt[0]).includes('Classify the user');
    return modelAnswer([{ type: 'text', text: isClassifier ? 'CONVERSATION' : 'The cart works.' }]);
  }
  return call('assistant_v2_report', { status: 'ok', summary: 'The cart works.', reflection: 'None.' });
}

const host = {
  attachments: {},
  computerUse: { cleanupSession: async () => {} },
  device: {},
  extension: {},
  fileRead: {},
  llm: { doGenerate },
  screencast: { onFrame() {}, onStarted() {}, onStopped() {} },
  secrets: { getAllApiKeys: async () => ({ openai: 'key' }) },
  system: { getMemoryInfo: async () => ({ totalMemBytes: 32 * 1024 ** 3 }) },
} as unknown as DesktopAPI;

let agents: LocalAgents;
let START = Date.now() - 1_000_000;

/** As agents leave them: most are steps of a child, each with the outline of its page. */
function messageAt(index: number, sessionId: string): ChatMessage {
  const message = { id: newId('msg'), sessionId, timestamp: START + index };
  if (index % 10 === 0) return { ...message, role: 'user', text: `What about product ${index}?` };
  if (index % 10 === 9) return { ...message, role: 'model', text: `Product ${index} is fine.` };
  return {
    ...message,
    role: 'system',
    text: `Opened product ${index}`,
    actionName: 'click_at',
    actionArgs: { label: `Product ${index}`, intent: 'Look at the product' },
    childAgent: { id: `child-${Math.ceil(index / 10)}`, label: 'Products', type: 'explorer' },
    url: `https://shop.test/products/${index}`,
    a11ySnapshotText: `- heading "Product ${index}"\n`.repeat(100),
  };
}

const stage = {
  chatRepo,
  async newChat(messageCount: number): Promise<string> {
    const config = { ...DEFAULT_SESSION_CONFIG, initialUrl: 'https://shop.test/' };
    const { id } = await chatRepo.createSession('p1', config);
    await chatRepo.updateSessionFields(id, { kind: 'assistant_v2' });
    await runInStores(LocalDatabase, ['chatMessages'], 'readwrite', async transaction => {
      const store = transaction.objectStore('chatMessages');
      for (let index = 0; index < messageCount; index++) await writeMessage(store, messageAt(index, id));
    });
    START += messageCount;
    return id;
  },

  /** Milliseconds until a model is asked for the first time. */
  async ask(id: string): Promise<number> {
    const [agent, session] = await Promise.all([agents.getOrCreateAgent(id), chatRepo.getSession(id)]);
    const start = performance.now();
    let first = 0;
    hearQuestion = () => {
      first ||= performance.now() - start;
    };
    await agent.sendMessage(session!, 'And the cart?');
    return first;
  },
};

declare global {
  interface Window {
    leadAgentStage: typeof stage;
  }
}

await startPlatform();
window.desktopAPI = host;
agents = new LocalAgents(host);
window.leadAgentStage = stage;
