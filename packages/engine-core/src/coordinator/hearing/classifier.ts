// What the user wants, as one short call of the model reads it.
import type { ChatMessage, TurnIntent, TurnIntentKind } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { isRefusedForGood } from '../../errors/llmErrorText.ts';
import { buildRecentAnswerContext } from '../chat/latestResult.ts';
import { askAside } from '../conversation/askAside.ts';
import type { LeadAgent } from '../lead.ts';
import { INTENT_CLASSIFIER_SYSTEM_PROMPT } from './classifierPrompt.ts';
import { isOwnWord } from './openQuestion.ts';
import { isStopReply } from './stopReply.ts';

export interface Classification {
  intent: TurnIntentKind;
  scope?: TurnIntent['scope'];
  coveragePlanning?: boolean;
  /** Goes on with what was done before. */
  taskMode?: 'continuation';
  /** Needs no testing, but the lead agent's own tools. */
  concernsRecords?: boolean;
  /** Agrees to the test that waits for it, and wants nothing else. */
  isGoAhead?: boolean;
  answerMode?: 'boundary_refusal';
}

const BROAD: Classification = { intent: 'qa_task', scope: 'broad' };
export const CONTINUATION: Classification = {
  intent: 'qa_task',
  scope: 'specific',
  taskMode: 'continuation',
};

/** Anything else means broad work. */
const LABELS: Readonly<Record<string, Classification>> = {
  QA_TASK_BROAD: BROAD,
  QA_TASK_COVERAGE_PLAN: { ...BROAD, coveragePlanning: true },
  QA_TASK_SPECIFIC: { intent: 'qa_task', scope: 'specific' },
  QA_TASK_CONTINUATION: CONTINUATION,
  QA_RECORDS: { intent: 'qa_task', scope: 'specific', concernsRecords: true },
  GO_AHEAD: { ...CONTINUATION, isGoAhead: true },
  CONVERSATION: { intent: 'conversation' },
  CAPABILITY_QUESTION: { intent: 'capability_question' },
  BOUNDARY_REFUSAL: { intent: 'capability_question', answerMode: 'boundary_refusal' },
  CONTROL: { intent: 'control' },
  INTERNAL_INFO_REQUEST: { intent: 'internal_info_request' },
};

/** A call that fails means broad work, too, unless it shows that no model will ever answer. */
export async function classifyTurnIntentAndScope(
  runtime: LeadAgent,
  request: ClassifierRequest,
): Promise<Classification> {
  const question = {
    system: INTENT_CLASSIFIER_SYSTEM_PROMPT,
    prompt: describeRequest(request),
    // One label, and room for models that cannot help thinking first.
    maxOutputTokens: 1000,
    timeoutMs: 30_000,
    maxRetries: 2,
  };
  const label = await askAside(runtime, 'classifyTurnIntentAndScope', question, isRefusal);
  return LABELS[label.toUpperCase()] ?? BROAD;
}

const isRefusal = (error: unknown): boolean =>
  isRefusedForGood(messageOf(error), { statusCode: (error as { statusCode?: number }).statusCode });

interface ClassifierRequest {
  text: string;
  /** The chat before it. */
  messages: readonly ChatMessage[];
  targetUrl: string | undefined;
  attachments: readonly { originalName: string }[];
  awaitsGoAhead: boolean;
}

const MOST_CHARS = 600;

function describeRequest(request: ClassifierRequest): string {
  const { text, messages, targetUrl, attachments, awaitsGoAhead } = request;
  const parts = {
    'Latest QA context': buildRecentAnswerContext(messages),
    // Offers and questions stand at the end.
    "Assistant's last message": textOf(messages[lastAnswer(messages)]).slice(-MOST_CHARS),
    'What the user wrote just before, and nobody has finished': unansweredOf(messages)
      .map(textOf)
      .join('\n')
      .slice(-MOST_CHARS),
    'Attached files': attachments.map(({ originalName }) => originalName).join(', '),
    Message: ends(text) || '(empty)',
  };
  return [
    `Target product surface: ${targetUrl ? `present (${targetUrl})` : 'none'}`,
    ...(messages.length === 0 ? ['This is the first message of the chat.'] : []),
    ...(awaitsGoAhead ? ['Waiting for a go-ahead: yes'] : []),
    ...Object.entries(parts).flatMap(([heading, part]) => (part ? [`${heading}:\n${part}`] : [])),
  ].join('\n\n');
}

const lastAnswer = (messages: readonly ChatMessage[]): number => messages.findLastIndex(isOwnWord);

const unansweredOf = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages
    .slice(lastAnswer(messages) + 1)
    .filter(({ role, text = '' }) => role === 'user' && !isStopReply(text));

const MOST_CHARS_AT_END = 2000;

/** Around a pasted text stands what is to be done with it. */
const ends = (text: string): string =>
  text.length <= 2 * MOST_CHARS_AT_END
    ? text
    : `${text.slice(0, MOST_CHARS_AT_END)}\n[…]\n${text.slice(-MOST_CHARS_AT_END)}`;

/** A card tells its content in the QA context; its text is only the title. */
function textOf(message: ChatMessage | undefined): string {
  if (!message?.text || message.actionName === 'present_checkpoint') return '';
  const options = message.actionArgs?.options;
  return [message.text, ...(Array.isArray(options) ? options : [])].join('\n');
}
