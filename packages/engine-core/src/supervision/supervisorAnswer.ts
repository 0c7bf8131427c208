// Reads a judge's answer: a verdict word with its instruction, and perhaps a line of JSON about progress.
import type { LoopBreakerOutcome, SupervisorVerdict, TaskUnitProgress } from '../contracts/guards.ts';

type VerdictWord = 'continue' | 'redirect' | 'block' | 'wrap_up';

const VERDICT_WORD = /^(?:continue|redirect|block|wrap_up)\b/i;
/** Models like to put the word in bold, with the separator inside or outside. */
const SEPARATOR = /^[\s*]*[:–—-]?[\s*]*/;

function readVerdict(answer: string): { word: VerdictWord; instruction: string } | null {
  const text = withoutEdgeAsterisks(answer.trim());
  const word = VERDICT_WORD.exec(text)?.[0];
  if (!word) return null;
  return {
    word: word.toLowerCase() as VerdictWord,
    instruction: text.slice(word.length).replace(SEPARATOR, '').trimEnd(),
  };
}

function withoutEdgeAsterisks(text: string): string {
  let start = 0;
  let end = text.length;
  while (text[start] === '*') start++;
  while (end > start && text[end - 1] === '*') end--;
  return text.slice(start, end).trim();
}

/** Whatever is no verdict lets the agent go on. */
export function parseSupervisorVerdict(answer: string): SupervisorVerdict {
  const verdict = readVerdict(answer);
  switch (verdict?.word) {
    case 'redirect':
      return { action: 'redirect', message: verdict.instruction || 'Change approach.' };
    case 'block':
      return { action: 'block', reason: verdict.instruction || 'Agent is stuck.' };
    case 'wrap_up':
      return { action: 'wrap_up', message: verdict.instruction || 'Wrap up testing.' };
    default:
      return { action: 'continue' };
  }
}

/** Whatever is no clear "continue" keeps the stop. */
export function parseLoopBreakerDecision(answer: string): LoopBreakerOutcome {
  const word = readVerdict(answer)?.word;
  const seen = { rawText: answer, progress: extractTaskUnitProgress(answer) };
  if (word === 'continue') return { decision: 'continue', ...seen };
  return { decision: 'keep_block', reason: word ?? 'unparseable', ...seen };
}

/** The first complete progress record in the answer, wherever the model put it. */
export function extractTaskUnitProgress(answer: string): TaskUnitProgress | null {
  for (let start = answer.indexOf('{'); start >= 0; start = answer.indexOf('{', start + 1)) {
    const progress = readProgress(findBalancedJsonObject(answer, start));
    if (progress) return progress;
  }
  return null;
}

/** The text from the brace at `start` to the one that closes it. */
export function findBalancedJsonObject(text: string, start: number): string | null {
  let depth = 0;
  let inString = false;
  for (let position = start; position < text.length; position++) {
    const character = text[position];
    if (inString) {
      if (character === '\\') position++;
      else if (character === '"') inString = false;
    } else if (character === '"') inString = true;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return text.slice(start, position + 1);
  }
  return null;
}

function readProgress(json: string | null): TaskUnitProgress | null {
  if (!json) return null;
  try {
    const { unit, done, total, delta_evidence } = JSON.parse(json) as Partial<TaskUnitProgress>;
    const complete =
      typeof unit === 'string' &&
      Number.isFinite(done) &&
      (total === null || Number.isFinite(total)) &&
      typeof delta_evidence === 'string';
    return complete ? ({ unit, done, total, delta_evidence } as TaskUnitProgress) : null;
  } catch {
    return null;
  }
}
