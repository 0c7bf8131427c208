import { pageSettings } from '../../bridge/pageSettings.ts';
import { llmAccessService } from '../../llm/llmAccess.ts';
import { askQuickModel } from '../../llm/sessionModel.ts';

export const NO_TITLE = 'New Chat';

const READ_LENGTH = 500;
const MAX_LENGTH = 60;

const INSTRUCTIONS =
  'Generate a concise 3-5 word title summarizing WHAT is being tested or asked. Never include process words like ' +
  '"testing", "test", "verification", "check", "session", "QA", "validate". Focus only on the subject matter.';

/** Has a small model name a chat after its first message. Never fails: without a good title it gives `NO_TITLE`. */
export async function generateChatTitle(projectId: string, text: string): Promise<string> {
  try {
    const answer = llmAccessService.othersPay ? await askEngine(text) : await askModel(projectId, text);
    const title = answer.trim();
    return title && title.length <= MAX_LENGTH ? title : NO_TITLE;
  } catch (error) {
    console.warn('[chat] No title was found:', error);
    return NO_TITLE;
  }
}

function askModel(projectId: string, text: string): Promise<string> {
  const prompt = [
    INSTRUCTIONS,
    `User message: "${text.slice(0, READ_LENGTH)}"`,
    'Reply with ONLY the title, no quotes, no punctuation at the end.',
  ];
  const question = { messages: [{ role: 'user' as const, content: prompt.join('\n\n') }], temperature: 0.1 };
  // Agents wait for the same model, which answers few calls at a time.
  return askQuickModel(projectId, question, AbortSignal.timeout(PATIENCE_MS));
}

const PATIENCE_MS = 30_000;

/** A browser may have no model of its own. */
async function askEngine(text: string): Promise<string> {
  const { engineUrl, engineToken } = pageSettings;
  const response = await fetch(`${engineUrl}/api/engine/chat-title`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...(engineToken && { Authorization: `Bearer ${engineToken}` }),
    },
    body: JSON.stringify({ text }),
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  if (!response.ok) throw new Error(`The engine answered ${response.status}`);
  const { title }: { title?: unknown } = await response.json();
  return typeof title === 'string' ? title : '';
}
