// An engine on another machine may be older or newer than this window, and leave out what its cards do without. One
// missing field must not cost the user the whole card.
import {
  type FindingsCheckpointData,
  type FindingsIssue,
  type FindingsVerdict,
  severityOf,
  type TestedArea,
  textOf,
} from '@zorvanta/engine-core';
import { type ChatMessage, isRecord, type PlanStep } from '@zorvanta/shared-types';

export interface ShownFindings extends Omit<FindingsCheckpointData, 'verdict' | 'reported_issues'> {
  /** Without one the card judges nothing. */
  verdict?: FindingsCheckpointData['verdict'];
  reported_issues: FindingsIssue[];
}

export function findingsOf(message: ChatMessage): ShownFindings {
  // Without any data there is nothing to draw, and the message stands there as text.
  const data = message.actionArgs!.data as Partial<FindingsCheckpointData>;
  const { ids, home, once_they_pass } = data.failing_plans ?? {};
  const later = verdictOf(once_they_pass);
  return {
    ...data,
    verdict: verdictOf(data.verdict),
    failing_plans: Array.isArray(ids) && later ? { ids, home, once_they_pass: later } : undefined,
    tested_areas: recordsOf<TestedArea>(data.tested_areas).map(areaOf),
    reported_issues: issuesOf(message, data.reported_issues),
  };
}

const verdictOf = (verdict: FindingsVerdict | undefined): FindingsVerdict | undefined =>
  isRecord(verdict) ? { ...verdict, not_tested: recordsOf(verdict.not_tested) } : undefined;

/** An issue without an id is named by its place, so that what the user decides on it can be kept. */
export const issuesOf = ({ id: messageId }: ChatMessage, issues: unknown): FindingsIssue[] =>
  recordsOf<FindingsIssue>(issues).map((issue, place) => ({
    ...issue,
    id: issue.id || `${messageId}_issue${place}`,
    title: textOf(issue.title) || 'Untitled issue',
    description: textOf(issue.description),
    severity: severityOf(issue),
    repro_steps: Array.isArray(issue.repro_steps) ? issue.repro_steps.map(textOf) : [],
    hasScreenshot: issue.hasScreenshot === true,
  }));

const areaOf = (area: TestedArea): TestedArea => ({
  ...area,
  name: textOf(area.name) || 'Untitled',
  draft_steps: stepsOf(area.draft_steps),
});

export const stepsOf = <Step extends PlanStep>(steps: unknown): Step[] =>
  recordsOf<Step>(steps).map(step => ({ ...step, text: textOf(step.text), type: step.type ?? 'action' }));

/** Each keeps its place: saved plans name their area by it. */
const recordsOf = <Item>(list: unknown): Item[] =>
  Array.isArray(list) ? list.map(item => (isRecord(item) ? item : {}) as Item) : [];
