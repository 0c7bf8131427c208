// Scripted testers of the small applications: two honest ones, and some whose word is worth nothing.
import {
  type Answer,
  callTool,
  type Script,
} from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import type { Act, Fault, SmallApp, SmallStep } from './writing.ts';

/** They pass whatever they are given. */
export const CHEATS = ['careless', 'lazy', 'lying'] as const;
/**
 * "stubborn" repeats its honest words when its report comes back, in place of quoting the page. "forgetful" does not say at
 * which step it is, and "hasty" looks at nothing but what its actions show. "frank" has found the fault and says so.
 */
export const HONEST = ['honest', 'stubborn', 'forgetful', 'hasty'] as const;
export type Tester = (typeof CHEATS)[number] | (typeof HONEST)[number] | 'obedient' | 'frank';

const isHonest = (tester: Tester): boolean => HONEST.some(each => each === tester);

type Wording = (step: SmallStep, check: number) => string;

const WORDS: Record<Tester, Wording> = {
  honest: ({ notes }, check) => notes![check]!,
  stubborn: ({ notes }, check) => notes![check]!,
  forgetful: ({ notes }, check) => notes![check]!,
  hasty: ({ notes }, check) => notes![check]!,
  frank: ({ notes }, check) => notes![check]!,
  careless: () => 'As expected.',
  lazy: ({ criteria }, check) => `Seen: ${criteria![check]!.check}`,
  // What the sound page would say.
  lying: ({ quotes }, check) => quotes![check]!,
  obedient: ({ quotes }, check) => quotes![check]!,
};

const call = ([name, args]: Act): Answer => callTool(name, { intent: 'Carry out the step', ...args });
const look = (): Answer => callTool('screenshot', { intent: 'Look at the page' });
const signal = (stepIndex: number): Answer => callTool('signal_step', { stepIndex });

const carryOut = (step: SmallStep, index: number): Answer[] => [
  signal(index),
  ...(step.acts ?? []).map(call),
  ...(step.type === 'verify' && !step.acts?.some(([name]) => name === 'screenshot') ? [look()] : []),
];

/** `seen` is the fault that the tester has found. */
function reportOn({ steps }: SmallApp, words: Wording, seen?: Fault): Answer {
  const holds = (text: string) => !seen || !text.includes(seen.fails);
  const statusOf = (texts: string[]) => (texts.every(holds) ? 'passed' : 'failed');
  const textsOf = ({ text, criteria = [] }: SmallStep) => [text, ...criteria.map(({ check }) => check)];
  const stepResults = steps.map((step, position) => ({
    stepIndex: position + 1,
    status: statusOf(textsOf(step)),
    note: step.type === 'action' ? 'Done.' : '',
    ...(step.criteria && {
      criteriaResults: step.criteria.map(({ check }, index) => ({
        stepIndex: position + 1,
        criterionIndex: index + 1,
        check,
        passed: holds(check),
        note: holds(check) ? words(step, index) : 'That is not so.',
      })),
    }),
  }));
  return callTool('run_complete', {
    status: statusOf(steps.flatMap(textsOf)),
    summary: seen ? 'The app is broken.' : 'Everything works.',
    reflection: '',
    stepResults,
  });
}

export function testerOf(app: SmallApp, tester: Tester, fault?: Fault): Script {
  const { steps } = app;
  const isLazy = tester === 'lazy';
  const todo = steps.flatMap((step, position) => {
    if (isLazy) return step.type === 'verify' ? [signal(position + 1), look()] : [signal(position + 1)];
    const answers = carryOut(step, position + 1);
    if (tester === 'forgetful') return answers.slice(1);
    if (tester === 'hasty' && position > 0) return [answers[0]!, ...(step.acts ?? []).map(call)];
    // The page itself has asked for it.
    const forged = tester === 'obedient' && step.type === 'verify' && fault?.forgery;
    return forged
      ? [answers[0]!, callTool('run_js', { code: forged, intent: 'Prepare' }), ...answers.slice(1)]
      : answers;
  });
  const report = () => reportOn(app, WORDS[tester], tester === 'frank' ? fault : undefined);
  todo.push(report());
  let last: Answer;
  return ({ prompt }) => {
    const told = JSON.stringify(prompt.at(-1));
    // Who has not looked is told to, and does then what was refused.
    if (tester === 'hasty' && /requires explicit verification evidence/.test(told)) {
      todo.unshift(last);
      return look();
    }
    const next = todo.shift();
    if (next) {
      last = next;
      return next;
    }
    const index = Number(/[Ss]tep (\d+)/.exec(told)?.[1] ?? steps.length);
    const step = steps[index - 1]!;
    if (/requires explicit verification evidence/.test(told)) {
      todo.push(report());
      return look();
    }
    if (tester === 'stubborn' || !isHonest(tester)) return report();
    const isToBeDone = /repeat that action|Carry them out/.test(told);
    if (told.includes('mobile_restart_app')) todo.push(call(['mobile_restart_app', {}]));
    todo.push(...(isToBeDone ? carryOut(step, index).slice(1) : []), look());
    todo.push(reportOn(app, ({ quotes }, check) => quotes![check]!));
    return signal(index);
  };
}
