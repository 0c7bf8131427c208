// Answers in words that are not what the model wanted to say last.
import type { ModelAnswer, ToolSet } from '../llm/modelClient.ts';

export interface Obstacle {
  /** For the model, which gets one more try. */
  request: string;
  /** For the user, when that does not help and the words do not speak for themselves. */
  reason?: string;
}

export function obstacleTo({ finishReason, text }: ModelAnswer, tools: ToolSet): Obstacle | undefined {
  if (finishReason === 'length') {
    return {
      request:
        'Your answer was cut off, because it had reached its greatest length. Go on with the next step, and write less.',
      reason: 'The answer of the model was cut off, because it had reached its greatest length.',
    };
  }
  if (finishReason === 'content-filter') {
    return {
      request:
        "Your answer was stopped by a filter of the model's provider. Go on with the test, in other words.",
      reason: 'The answer of the model was stopped by a filter of its provider.',
    };
  }
  if (holdsWrittenCall(text, Object.keys(tools))) {
    return {
      request:
        'You wrote a tool call as text, and nothing was carried out. Call the tool itself, in the form that is meant for it.',
      reason:
        'The model wrote its actions as text instead of carrying them out. Another model may do better.',
    };
  }
  const report = REPORTS.find(name => name in tools);
  if (!report || !text.trim()) return undefined;
  return {
    request: `You answered in words alone, which end your work without its result. Go on with the next step, or call ${report} when you are done.`,
  };
}

/** Whoever has one of these has the last word with it. */
const REPORTS = ['run_complete', 'assistant_v2_report'];

const CALL_MARKS = /<\/?(?:tool_call|function_call|function=|invoke|\|tool)|\[TOOL_CALLS\]|```tool_code/i;

/** Small models do that, each in the form that it has learned. */
function holdsWrittenCall(text: string, tools: readonly string[]): boolean {
  const names = tools.filter(name => text.includes(name));
  if (names.length === 0) return false;
  if (CALL_MARKS.test(text)) return true;
  return names.some(name =>
    new RegExp(`"(?:name|tool|function)"\\s*:\\s*"${name}"|^\\s*${name}\\(.*\\)\\s*$`, 'm').test(text),
  );
}
