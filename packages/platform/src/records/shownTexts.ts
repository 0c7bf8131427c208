// Nothing here calls `sanitizeRunRecordTexts` and `sanitizeChatMessageTexts`: screens clean single texts, after they have
// looked for a failure that they can explain.
import { PROVIDER_UNAVAILABLE_SUMMARY } from '@zorvanta/engine-core';
import { type ChatMessage, isRecord, type TestPlanV2Run } from '@zorvanta/shared-types';

/**
 * Parts of what model providers answer when they refuse a call. Everyday words such as "billing" or "quota" are not
 * among them: the applications under test have billing pages too, and what an agent found there must be shown.
 */
const PROVIDER_REFUSALS = [
  'ai_apicallerror',
  'ai_retryerror',
  'provider_location_unsupported',
  'location is not supported for the api use',
  'exceeded your current quota',
  'resource_exhausted',
  'resource has been exhausted',
  'api key not valid. please pass a valid api key',
  'incorrect api key provided',
  'invalid x-api-key',
  'credit balance is too low to access',
  'overloaded_error',
  'the model is overloaded',
  'generativelanguage.googleapis.com',
];

/** The text to show: users can do nothing with the raw words of a model's provider. */
export function sanitizeProviderErrorText(text: unknown): string | undefined {
  if (typeof text !== 'string' || text.trim() === '') return undefined;
  const lowerCase = text.toLowerCase();
  const isRefusal = PROVIDER_REFUSALS.some(part => lowerCase.includes(part));
  return isRefusal ? PROVIDER_UNAVAILABLE_SUMMARY : text.trim();
}

/** The very same message when nothing in it changes. */
export function sanitizeChatMessageTexts<Message extends Pick<ChatMessage, 'text' | 'actionArgs'>>(
  message: Message,
): Message {
  const { actionArgs } = message;
  const cleanArgs = isRecord(actionArgs)
    ? withCleanTexts(actionArgs, ['summary', 'error', 'errorMessage'])
    : actionArgs;
  const clean = withCleanTexts(message, ['text']);
  return cleanArgs === actionArgs ? clean : { ...clean, actionArgs: cleanArgs };
}

/** The very same run when nothing in it changes. */
export function sanitizeRunRecordTexts(run: TestPlanV2Run): TestPlanV2Run {
  const clean = withCleanTexts(run, ['summary', 'errorMessage']);
  const messages = run.messages?.map(message =>
    isRecord(message) ? sanitizeChatMessageTexts(message) : message,
  );
  const changed = messages?.some((message, position) => message !== run.messages![position]);
  return changed ? { ...clean, messages } : clean;
}

function withCleanTexts<T extends object>(record: T, fields: (keyof T)[]): T {
  const changes = fields
    .filter(field => typeof record[field] === 'string')
    .map(field => [field, sanitizeProviderErrorText(record[field])] as const)
    .filter(([field, text]) => text !== record[field]);
  return changes.length === 0 ? record : { ...record, ...Object.fromEntries(changes) };
}
