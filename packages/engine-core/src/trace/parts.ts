/*
 * Tells trace parts apart by which key is present, not by its value, so an empty text still counts
 * as text. Each interrupted answer is a new record, so changing one leaves the others alone.
 */
import type {
  FunctionCallPart,
  FunctionResponsePart,
  InlineDataPart,
  TextPart,
  TracePart,
} from '@zorvanta/shared-types';

export const isTextPart = (part: TracePart): part is TextPart => 'text' in part;
export const isInlineDataPart = (part: TracePart): part is InlineDataPart => 'inlineData' in part;
export const isFunctionCallPart = (part: TracePart): part is FunctionCallPart => 'functionCall' in part;
export const isFunctionResponsePart = (part: TracePart): part is FunctionResponsePart =>
  'functionResponse' in part;

/** The answer to a call that was never carried out. */
export const interruptedResponse = (): Record<string, unknown> => ({
  status: 'interrupted',
  reason: 'interrupted — synthetic response injected during stop',
});
