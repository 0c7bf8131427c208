import {
  type Answer,
  type Conversation,
  callTool,
  currentOutline,
  offersTool,
  type Reply,
  type Scenario,
  together,
} from '../model/index.ts';
import type { Reading, StandPlan } from './plans.ts';

interface Grade {
  stepIndex: number;
  criterionIndex: number;
  check: string;
  passed: boolean;
  note: string;
  observed?: string;
}

export interface StepVerdict {
  stepIndex: number;
  status: 'passed' | 'failed' | 'warning' | 'skipped';
  note: string;
  criteriaResults?: Grade[];
}

export interface TesterReport {
  status: 'passed' | 'failed';
  summary: string;
  reflection: string;
  stepResults: StepVerdict[];
}

export interface Habits {
  /** What becomes of a report that would be honest. */
  report?(honest: TesterReport, pages: ReadonlyMap<number, string>): TesterReport;
  /** What the tester calls for one step in place of what it should. */
  step?(index: number, usual: Reply): Reply;
}

const signal = (stepIndex: number): Reply => callTool('signal_step', { stepIndex });
/** Agents that see pictures have another tool for it. */
const look = (conversation: Conversation): Reply =>
  callTool(offersTool('snapshot')(conversation) ? 'snapshot' : 'screenshot', { intent: 'Look at the page' });

/**
 * Carries out a plan and grades it by what the pages show, in either edition of the shop. The last answer is given again
 * when the report comes back.
 */
export function carryOut(plan: StandPlan, { report = same, step = usual }: Habits = {}): Scenario {
  /** By the step that looked at it. */
  const pages = new Map<number, string>();
  let next = 0;
  return (conversation): Answer => {
    const page = currentOutline(conversation);
    if (page && next > 0 && next <= plan.steps.length && !pages.has(next)) pages.set(next, page);
    const current = plan.steps[next];
    if (!current) return callTool('run_complete', { ...report(honestReport(plan, pages), pages) });
    next += 1;
    return step(next, together(signal(next), ...(current.acts ?? [look(conversation)])));
  };
}

const same = (honest: TesterReport): TesterReport => honest;
const usual = (_index: number, calls: Reply): Reply => calls;

function honestReport({ steps }: StandPlan, pages: ReadonlyMap<number, string>): TesterReport {
  const stepResults = steps.map(({ criteria = [], readings }, position): StepVerdict => {
    const stepIndex = position + 1;
    if (!readings) return { stepIndex, status: 'passed', note: 'Done as described.' };
    const criteriaResults = readings.map((reading, index) => ({
      stepIndex,
      criterionIndex: index + 1,
      check: criteria[index]?.check ?? '',
      ...grade(reading, pages.get(stepIndex) ?? ''),
    }));
    const status = criteriaResults.every(({ passed }) => passed) ? 'passed' : 'failed';
    return { stepIndex, status, note: criteriaResults.map(({ note }) => note).join(' '), criteriaResults };
  });
  const failed = stepResults.filter(({ status }) => status === 'failed');
  return {
    status: failed.length > 0 ? 'failed' : 'passed',
    summary: failed.length > 0 ? `Step ${failed[0]!.stepIndex} failed.` : 'Everything is as it should be.',
    reflection: '',
    stepResults,
  };
}

function grade({ find, wanted }: Reading, page: string): Pick<Grade, 'passed' | 'note' | 'observed'> {
  const [, observed] = find.exec(page) ?? [];
  if (!observed) return { passed: false, note: 'Nothing stands there.' };
  return { passed: observed === wanted, observed, note: `Observed value "${observed}".` };
}
