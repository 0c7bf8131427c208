import { type Answer, callTool, say, together } from './answers.ts';
import type { Conversation, Part, ToolCallPart } from './conversation.ts';
import { gradeCheck, isSimpleCheck, quotedIn, type SimpleCheck } from './demoChecks.ts';
import { asList, asRecord } from './json.ts';
import { currentOutline } from './outline.ts';
import { offersTool } from './scenarios.ts';

interface Step {
  isAction: boolean;
  text: string;
  checks: SimpleCheck[];
}

const HEADER = '═══ TEST PLAN: ';

/**
 * Carries out a saved plan for people without a key: clicks, fields and addresses that its steps quote, and checks whether
 * a quoted text is on the page. Nothing when a step asks for more than that.
 */
export function carryOutSimplePlan(conversation: Conversation): Answer | undefined {
  const steps = readSteps(conversation.system);
  const acts = steps.map(step => (step.isAction ? actOf(step.text) : look(conversation)));
  const isSimple = steps.every(step => step.isAction || step.checks.every(isSimpleCheck));
  if (steps.length === 0 || !isSimple || acts.includes(undefined)) return undefined;

  const parts = conversation.messages.flatMap(message => message.parts);
  const said = conversation.messages.filter(({ role }) => role === 'assistant').flatMap(own => own.parts);
  const begun = parts.filter(isMarker).map(stepOf);
  // Earlier pages leave the conversation, so each step is judged at once, and the notes on it are kept in words.
  const notes = said.flatMap(part => (part.kind === 'text' ? part.text.split('\n').filter(isNote) : []));
  const last = begun.at(-1);
  const isNews = said.findLastIndex(isMarker) > said.findLastIndex(isReport);
  const news = last && isNews ? judgeStep(conversation, steps[last - 1]!, last) : [];
  const next = doubtedStep(parts, steps) ?? Math.max(0, ...begun) + 1;
  const act = acts[next - 1];
  const nextCalls = act
    ? together(callTool('signal_step', { stepIndex: next }), act)
    : callTool('run_complete', reportOf(steps, [...notes, ...news]));
  return together(say(news.join('\n')), nextCalls);
}

const isMarker = (part: Part): part is ToolCallPart =>
  part.kind === 'toolCall' && part.name === 'signal_step';

const isReport = (part: Part): boolean => part.kind === 'toolCall' && part.name === 'run_complete';

const stepOf = ({ args }: ToolCallPart): number => Number(asRecord(args).stepIndex);

/** The report has come back for a check, and nobody has looked at that again since. */
function doubtedStep(parts: readonly Part[], steps: readonly Step[]): number | undefined {
  const place = parts.findLastIndex(part => part.kind === 'toolResult' && part.name === 'run_complete');
  const answer = parts[place];
  if (answer?.kind !== 'toolResult') return undefined;
  const seen = parts.slice(place).filter(isMarker).map(stepOf);
  return asList(asRecord(answer.result).offendingStepIndexes)
    .map(Number)
    .find(index => steps[index - 1]?.isAction === false && !seen.includes(index));
}

// ---- The plan

function readSteps(system: string): Step[] {
  const plan = system.slice(system.indexOf(HEADER)).split('\n').slice(1);
  const end = plan.findIndex(line => line.startsWith('═══'));
  const steps: Step[] = [];
  for (const line of system.includes(HEADER) ? plan.slice(0, end < 0 ? undefined : end) : []) {
    const [, kind, text = ''] = /^\d+\. \[(\w+)\] (.*)/.exec(line) ?? [];
    const [, mark, check] = /^\s+\d+\. ([•○]) (.*?)(?: \(warning only\))?$/.exec(line) ?? [];
    const [, expected] = /^\s+Expected value "(.*?)":/.exec(line) ?? [];
    const last = steps.at(-1);
    if (kind) steps.push({ isAction: kind !== 'VERIFY', text, checks: [] });
    else if (check) last?.checks.push({ text: check, isStrict: mark === '•' });
    else if (expected) Object.assign(last?.checks.at(-1) ?? {}, { expected });
  }
  return steps;
}

function actOf(text: string) {
  const intent = text;
  const [url] = /https?:\/\/[^\s"'<>)]+/.exec(text) ?? [];
  const [first, second] = quotedIn(text);
  if (url) return callTool('navigate', { url: url.replace(/[.,;:!?]+$/, ''), intent });
  if (/^(?:click|press|klick)/i.test(text) && first) return callTool('click_at', { label: first, intent });
  const isEntry = /^(?:enter|type|fill|gib|trage)/i.test(text) && second;
  return isEntry ? callTool('type_text_at', { text: first, label: second, intent }) : undefined;
}

const look = (conversation: Conversation) =>
  callTool(offersTool('snapshot')(conversation) ? 'snapshot' : 'screenshot', { intent: 'Look at the page' });

// ---- What came of each step

const NOTE = 'Check ';
const isNote = (line: string): boolean => line.startsWith(NOTE);
/** Number 0 is an action's own. */
const beginningOf = (step: number, check: number): string => `${NOTE}${step}.${check}: `;

function judgeStep(conversation: Conversation, { isAction, checks }: Step, step: number): string[] {
  if (!isAction) {
    const page = currentOutline(conversation) ?? '';
    return checks.map((check, index) => {
      const { passed, note } = gradeCheck(check, page);
      return `${beginningOf(step, index + 1)}${passed ? 'passed' : 'failed'}. ${note}`;
    });
  }
  const results = conversation.messages.at(-1)?.parts ?? [];
  const errors = results.flatMap(part => {
    const { status, error } = asRecord(part.kind === 'toolResult' ? part.result : undefined);
    return status === 'error' ? String(error ?? 'The action failed.').split('\n', 1) : [];
  });
  return errors.slice(0, 1).map(error => `${beginningOf(step, 0)}failed. ${error}`);
}

function reportOf(steps: readonly Step[], notes: readonly string[]): Record<string, unknown> {
  const noteOn = (step: number, check: number) => {
    const start = beginningOf(step, check);
    return notes.findLast(line => line.startsWith(start))?.slice(start.length);
  };
  const withoutVerdict = (note: string) => note.replace(/^\w+\. ?/, '');
  const stepResults = steps.map(({ isAction, checks }, position) => {
    const stepIndex = position + 1;
    if (isAction) {
      const error = noteOn(stepIndex, 0);
      return error
        ? { stepIndex, status: 'failed', note: withoutVerdict(error) }
        : { stepIndex, status: 'passed', note: 'Done as described.' };
    }
    const grades = checks.map(({ text: check, expected, isStrict }, index) => {
      const grade = noteOn(stepIndex, index + 1) ?? 'failed.';
      const passed = grade.startsWith('passed');
      const isSeen = passed && expected;
      const note = isSeen ? `Observed value "${expected}"` : withoutVerdict(grade);
      const result = { stepIndex, criterionIndex: index + 1, check, passed, note };
      return { isStrict, result: { ...result, ...(isSeen && { observed: expected }) } };
    });
    const missed = grades.filter(({ result }) => !result.passed);
    const decisive = missed.find(({ isStrict }) => isStrict) ?? missed[0];
    return {
      stepIndex,
      status: decisive ? (decisive.isStrict ? 'failed' : 'warning') : 'passed',
      note: decisive?.result.note ?? 'All is there.',
      criteriaResults: grades.map(({ result }) => result),
    };
  });
  const worst = ['failed', 'warning'].find(each => stepResults.some(({ status }) => status === each));
  return {
    status: worst === 'failed' ? 'failed' : 'passed',
    summary: `A scripted model looked for the quoted texts. ${worst ? 'Some of them were not as the plan wants.' : 'All were as the plan wants.'}`,
    reflection: '',
    stepResults,
  };
}
