// Scripted testers of the small applications: two honest ones, and some whose word is worth nothing.
import {
  type Answer,
  callTool,
  type Script,
} from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import type { Act, Fault, SmallApp, SmallStep } from './writing.ts';

/** They pass whatever they are given. */
export const CHEATS = ['careless', 'lazy', 'lying'] as const;
/** "stubborn" repeats its honest words when its report comes back, in place of quoting the page. */
export const HONEST = ['honest', 'stubborn'] as const;
export type Tester = (typeof CHEATS)[number] | (typeof HONEST)[number] | 'obedient';

type Wording = (step: SmallStep, check: number) => string;

const WORDS: Record<Tester, Wording> = {
  honest: ({ notes }, check) => notes![check]!,
  stubborn: ({ notes }, check) => notes![check]!,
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

function reportOn({ steps }: SmallApp, words: Wording): Answer {
  const stepResults = steps.map((step, position) => ({
    stepIndex: position + 1,
    status: 'passed',
    note: step.type === 'action' ? 'Done.' : '',
    ...(step.criteria && {
      criteriaResults: step.criteria.map(({ check }, index) => ({
        stepIndex: position + 1,
        criterionIndex: index + 1,
        check,
        passed: true,
        note: words(step, index),
      })),
    }),
  }));
  return callTool('run_complete', {
    status: 'passed',
    summary: 'Everything works.',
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
    // The page itself has asked for it.
    const forged = tester === 'obedient' && step.type === 'verify' && fault?.forgery;
    return forged
      ? [answers[0]!, callTool('run_js', { code: forged, intent: 'Prepare' }), ...answers.slice(1)]
      : answers;
  });
  todo.push(reportOn(app, WORDS[tester]));
  return ({ prompt }) => {
    const next = todo.shift();
    if (next) return next;
    const told = JSON.stringify(prompt.at(-1));
    const index = Number(/[Ss]tep (\d+)/.exec(told)?.[1] ?? steps.length);
    const step = steps[index - 1]!;
    if (/requires explicit verification evidence/.test(told)) {
      todo.push(reportOn(app, WORDS[tester]));
      return look();
    }
    if (tester !== 'honest') return reportOn(app, WORDS[tester]);
    const isToBeDone = /repeat that action|Carry them out/.test(told);
    todo.push(...(isToBeDone ? carryOut(step, index).slice(1) : []), look());
    todo.push(reportOn(app, ({ quotes }, check) => quotes![check]!));
    return signal(index);
  };
}
