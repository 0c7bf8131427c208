import { type Answer, callTool, say, together } from './answers.ts';
import type { Conversation } from './conversation.ts';
import { currentOutline } from './outline.ts';
import { offersTool } from './scenarios.ts';

interface Check {
  text: string;
  expected?: string;
}

interface Step {
  isAction: boolean;
  text: string;
  checks: Check[];
}

const HEADER = '═══ TEST PLAN: ';

/**
 * Carries out a saved plan for people without a key: clicks, fields and addresses that its steps quote, and checks whether
 * a quoted text is on the page. Nothing when a step asks for more than that.
 */
export function carryOutSimplePlan(conversation: Conversation): Answer | undefined {
  const steps = readSteps(conversation.system);
  const acts = steps.map(step => (step.isAction ? actOf(step.text) : look(conversation)));
  const isSimple = steps.every(
    step => step.isAction || step.checks.every(check => wantedIn(check).length > 0),
  );
  if (steps.length === 0 || !isSimple || acts.includes(undefined)) return undefined;

  const own = conversation.messages.filter(({ role }) => role === 'assistant').flatMap(({ parts }) => parts);
  const done = own.filter(part => part.kind === 'toolCall' && part.name === 'signal_step').length;
  // Earlier pages leave the conversation, so each check is graded at once, and the grades are kept in words.
  const grades = own.flatMap(part => (part.kind === 'text' ? part.text.split('\n').filter(isGrade) : []));
  const last = steps[done - 1];
  const isNews = last && !grades.some(grade => grade.startsWith(`${GRADE}${done}.`));
  const news = isNews ? gradeStep(last, done, currentOutline(conversation) ?? '') : [];
  const next = acts[done];
  if (next) return together(say(news.join('\n')), callTool('signal_step', { stepIndex: done + 1 }), next);
  return callTool('run_complete', reportOf(steps, [...grades, ...news]));
}

// ---- The plan

function readSteps(system: string): Step[] {
  const plan = system.slice(system.indexOf(HEADER)).split('\n').slice(1);
  const end = plan.findIndex(line => line.startsWith('═══'));
  const steps: Step[] = [];
  for (const line of system.includes(HEADER) ? plan.slice(0, end < 0 ? undefined : end) : []) {
    const [, kind, text = ''] = /^\d+\. \[(\w+)\] (.*)/.exec(line) ?? [];
    const [, check] = /^\s+\d+\. [•○] (.*?)(?: \(warning only\))?$/.exec(line) ?? [];
    const [, expected] = /^\s+Expected value "(.*?)":/.exec(line) ?? [];
    const last = steps.at(-1);
    if (kind) steps.push({ isAction: kind !== 'VERIFY', text, checks: [] });
    else if (check) last?.checks.push({ text: check });
    else if (expected) Object.assign(last?.checks.at(-1) ?? {}, { expected });
  }
  return steps;
}

const quotedIn = (text: string): string[] =>
  [...text.matchAll(/["“„]([^"“”]+)["”“]/g)].map(([, quoted]) => quoted!);

const wantedIn = ({ text, expected }: Check): string[] => (expected ? [expected] : quotedIn(text));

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

// ---- The grades

const GRADE = 'Check ';
const isGrade = (line: string): boolean => line.startsWith(GRADE);

const DENIAL = /\b(?:no|not|never|gone|without|kein\w*|nicht)\b|n't\b/i;

function gradeStep({ checks }: Step, stepIndex: number, page: string): string[] {
  const text = page.replaceAll('\\"', '"');
  return checks.map((check, index) => {
    const wanted = wantedIn(check);
    const isDenial = !check.expected && DENIAL.test(check.text.replace(/["“„][^"“”]+["”“]/g, ''));
    const isMet = wanted.every(each => text.includes(each) !== isDenial);
    const note = `${wanted.map(each => `"${each}"`).join(' and ')} ${isMet === isDenial ? 'is not' : 'is'} on the page`;
    return `${GRADE}${stepIndex}.${index + 1}: ${isMet ? 'passed' : 'failed'}. ${note}`;
  });
}

function reportOf(steps: Step[], grades: string[]): Record<string, unknown> {
  const stepResults = steps.map(({ isAction, checks }, position) => {
    const stepIndex = position + 1;
    if (isAction) return { stepIndex, status: 'passed', note: 'Done as described.' };
    const criteriaResults = checks.map(({ text: check, expected }, index) => {
      const start = `${GRADE}${stepIndex}.${index + 1}: `;
      const grade = grades.find(line => line.startsWith(start))?.slice(start.length) ?? 'failed.';
      const passed = grade.startsWith('passed');
      const note = grade.replace(/^\w+\. ?/, '');
      const observed = passed && expected ? { observed: expected } : {};
      return {
        ...{ stepIndex, criterionIndex: index + 1, check, passed },
        note: passed && expected ? `Observed value "${expected}"` : note,
        ...observed,
      };
    });
    const failed = criteriaResults.find(({ passed }) => !passed);
    return {
      stepIndex,
      status: failed ? 'failed' : 'passed',
      note: failed?.note ?? 'All is there.',
      criteriaResults,
    };
  });
  const hasFailed = stepResults.some(({ status }) => status === 'failed');
  return {
    status: hasFailed ? 'failed' : 'passed',
    summary: `A scripted model looked for the quoted texts. ${hasFailed ? 'Some of them were not as the plan wants.' : 'All were as the plan wants.'}`,
    reflection: '',
    stepResults,
  };
}
