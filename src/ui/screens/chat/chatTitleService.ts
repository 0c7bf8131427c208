/*
 * Asks a model for a short chat title, through the engine when others pay and otherwise with a
 * prompt built here, and falls back to one fixed title.
 */
import { askEngineForChatTitle, askQuickModel, llmAccessService } from '@zorvanta/platform';

export const NO_TITLE = 'New Chat';

const READ_LENGTH = 500;
const MAX_LENGTH = 60;

const INSTRUCTIONS =
  'Generate a concise 3-5 word title summarizing WHAT is being tested or asked. Never include process words like ' +
  '"testing", "test", "verification", "check", "session", "QA", "validate". Focus only on the subject matter.';

/** Has a small model name a chat after its first message. Never fails: without a good title it gives `NO_TITLE`. */
export async function generateChatTitle(projectId: string, text: string): Promise<string> {
  try {
    // Awaited inside the `try`, since a promise merely returned would reject past the `catch`.
    const answer = llmAccessService.othersPay
      ? await askEngineForChatTitle(text)
      : await askModel(projectId, text);
    const title = answer.trim();
    // An overlong answer is dropped, not cut: 60 characters pass, 61 give `NO_TITLE`, as does a
    // blank answer.
    return title && title.length <= MAX_LENGTH ? title : NO_TITLE;
  } catch (error) {
    console.warn('[chatTitleService] Failed to generate title:', error);
    return NO_TITLE;
  }
}

function askModel(projectId: string, text: string): Promise<string> {
  const prompt = [
    INSTRUCTIONS,
    `User message: "${text.slice(0, READ_LENGTH)}"`,
    'Reply with ONLY the title, no quotes, no punctuation at the end.',
  ];
  return askQuickModel(projectId, {
    messages: [{ role: 'user', content: prompt.join('\n\n') }],
    temperature: 0.1,
  });
}
