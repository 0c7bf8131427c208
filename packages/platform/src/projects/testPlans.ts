import {
  newId,
  normalizeAuthSetup,
  type PlanStep,
  type SessionConfig,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { getPlatform } from '../services/platformServices.ts';
import { canReadRecordsAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import {
  dropFromProject,
  mergeListed,
  type PerProject,
  putInProject,
  whileBeingSaved,
} from '../state/recordLists.ts';
import { keepPlanFiles } from './planFiles.ts';
import { loadProjectsAction } from './projects.ts';

/** In memory only: 500 plans would fill local storage, and each change of one would write them all. */
export const testPlansAtom = atom<PerProject<TestPlanRecord[]>>({});
/** Projects whose plans were all read. The list of any other may hold no more than what was saved in this window. */
export const listedProjectsAtom = atom<ReadonlySet<string>>(new Set<string>());
/** True only while there is nothing to show yet. */
export const testPlansLoadingAtom = atom(false);
export const testPlansErrorAtom = atom<string | null>(null);

/** Fails when the plans cannot be read. */
export const loadProjectTestPlansAction = atom(null, async (get, set, projectId: string) => {
  if (!projectId) return;
  const before = get(testPlansAtom)[projectId];
  if (!before?.length) set(testPlansLoadingAtom, true);
  set(testPlansErrorAtom, null);
  try {
    const listed = await getPlatform().data.testPlans.list({ projectId });
    set(testPlansAtom, lists => ({
      ...lists,
      [projectId]: mergeListed(listed, before ?? [], lists[projectId] ?? []),
    }));
    if (!get(listedProjectsAtom).has(projectId)) {
      set(listedProjectsAtom, known => new Set(known).add(projectId));
    }
    // Its owner may have deleted the whole project, or does not share it any more.
    if (before?.length && listed.length === 0) void set(loadProjectsAction);
  } catch (error) {
    set(testPlansErrorAtom, failureText(error, 'Failed to load test plans'));
    throw error;
  } finally {
    set(testPlansLoadingAtom, false);
  }
});

/** The plans of all projects. Never fails; what went wrong stands in `testPlansErrorAtom`. */
export const loadAllTestPlansAction = atom(null, async (get, set) => {
  if (!get(canReadRecordsAtom)) return;
  const before = get(testPlansAtom);
  if (Object.keys(before).length === 0) set(testPlansLoadingAtom, true);
  set(testPlansErrorAtom, null);
  try {
    const listed = Map.groupBy(await getPlatform().data.testPlans.list(), plan => plan.projectId);
    set(testPlansAtom, lists => ({
      ...lists,
      ...Object.fromEntries(
        Array.from(listed, ([projectId, plans]) => [
          projectId,
          mergeListed(plans, before[projectId] ?? [], lists[projectId] ?? []),
        ]),
      ),
    }));
  } catch (error) {
    set(testPlansErrorAtom, failureText(error, 'Failed to load test plans'));
  } finally {
    set(testPlansLoadingAtom, false);
  }
});

export interface NewTestPlan {
  projectId: string;
  title: string;
  steps: PlanStep[];
  sourceSessionId?: string;
  config?: Partial<SessionConfig>;
  labels?: string[];
}

/** The new plan comes first in the list, which shows it at once. */
export const createTestPlanAction = atom(
  null,
  async (get, set, { steps, config, labels = [], ...fields }: NewTestPlan): Promise<TestPlanRecord> => {
    set(testPlansErrorAtom, null);
    const positions = (get(testPlansAtom)[fields.projectId] ?? []).flatMap(
      plan => plan.sortIndices?._global ?? [],
    );
    // The plan follows its project to another address.
    const { initialUrl: _, ...planConfig } = config ?? {};
    const now = Date.now();
    const plan: TestPlanRecord = {
      id: newId('tp'),
      ...fields,
      ...normalizeAuthSetup(steps),
      ...(config && { config: planConfig }),
      labels,
      sortIndices: { _global: positions.length > 0 ? Math.min(...positions) - 1 : 1 },
      createdAt: now,
      updatedAt: now,
    };
    set(testPlansAtom, lists => putInProject(lists, plan));
    try {
      await whileBeingSaved(plan, getPlatform().data.testPlans.upsert(plan));
      keepPlanFiles(plan);
      return plan;
    } catch (error) {
      const message = failureText(error, 'Failed to create test plan');
      set(testPlansErrorAtom, message);
      set(testPlansAtom, lists => dropFromProject(lists, plan.projectId, plan.id));
      throw error instanceof Error ? error : new Error(message);
    }
  },
);

/** For what the user has changed, and no agent. */
export function postPlanEdited({ id: testPlanId, projectId, title, steps }: TestPlanRecord): void {
  postUserActivity('test_plan_upserted', projectId, { testPlanId, title, stepCount: steps.length });
}

/**
 * Writes a few fields over the plan as it is stored by now, and shows it. An edit that gives back the same plan changes
 * nothing. Null when the plan is gone.
 */
export const changeTestPlanAction = atom(
  null,
  async (
    _get,
    set,
    { testPlanId, edit }: { testPlanId: string; edit: (stored: TestPlanRecord) => TestPlanRecord },
  ): Promise<TestPlanRecord | null> => {
    let hasNewSteps = false;
    const changed = await getPlatform().data.testPlans.change(testPlanId, stored => {
      const edited = edit(stored);
      hasNewSteps = edited.steps !== stored.steps;
      return edited === stored ? stored : { ...edited, updatedAt: Date.now() };
    });
    if (changed && hasNewSteps) keepPlanFiles(changed);
    if (changed) set(replaceCachedTestPlanAction, changed);
    return changed;
  },
);

/** Shows a plan that is stored already. A plan that the list does not have stays out. */
export const replaceCachedTestPlanAction = atom(null, (get, set, plan: TestPlanRecord) => {
  if (get(testPlansAtom)[plan.projectId]?.some(({ id }) => id === plan.id)) {
    set(testPlansAtom, lists => putInProject(lists, plan));
  }
});

/** For agents, which save plans by themselves: the list takes the plan in. */
export function upsertTestPlanInCache(plan: TestPlanRecord): void {
  if (!plan.projectId || !plan.id) return;
  keepPlanFiles(plan);
  appStore.set(testPlansAtom, lists => putInProject(lists, plan));
}

export interface TestPlanMove {
  projectId: string;
  id: string;
  /** The order that changes: of all plans, or of one label's. */
  scopeKey: string;
  /** All plans of the list in their new order. */
  newIds: string[];
}

/** Puts a plan in its new place at once, and back again when that cannot be stored. */
export const reorderTestPlanAction = atom(
  null,
  async (get, set, { projectId, id, scopeKey, newIds }: TestPlanMove) => {
    const plans = get(testPlansAtom)[projectId] ?? [];
    const before = new Map(plans.map(plan => [plan.id, plan.sortIndices?.[scopeKey]]));
    if (!before.has(id) || !newIds.includes(id)) return;
    const position = newPosition(newIds, id, before);
    if (position === 'unchanged') return;

    const { testPlans } = getPlatform().data;
    const after: Positions =
      position === 'renumber'
        ? new Map(newIds.map((each, place) => [each, place + 1]))
        : new Map([[id, position]]);
    const show = (positions: Positions) =>
      set(testPlansAtom, lists => ({
        ...lists,
        [projectId]: (lists[projectId] ?? []).map(plan => withPosition(plan, scopeKey, positions)),
      }));
    show(after);
    const saving =
      position === 'renumber'
        ? testPlans.rebalanceOrder(scopeKey, newIds)
        : testPlans.patchOrder(id, scopeKey, position);
    const moved = get(testPlansAtom)[projectId]!.filter(plan => after.has(plan.id));
    try {
      await Promise.all(moved.map(plan => whileBeingSaved(plan, saving)));
    } catch (error) {
      show(new Map(Array.from(after.keys(), each => [each, before.get(each)])));
      throw error;
    }
  },
);

type Positions = ReadonlyMap<string, number | undefined>;

function withPosition(plan: TestPlanRecord, scopeKey: string, positions: Positions): TestPlanRecord {
  if (!positions.has(plan.id)) return plan;
  const { [scopeKey]: _, ...others } = plan.sortIndices ?? {};
  const position = positions.get(plan.id);
  return { ...plan, sortIndices: position === undefined ? others : { ...others, [scopeKey]: position } };
}

/** Between its new neighbours, so that one stored number moves the plan. */
function newPosition(ids: string[], id: string, positions: Positions): number | 'unchanged' | 'renumber' {
  const place = ids.indexOf(id);
  const [previousId, nextId] = [ids[place - 1], ids[place + 1]];
  const own = positions.get(id);
  const previous = previousId === undefined ? undefined : positions.get(previousId);
  const next = nextId === undefined ? undefined : positions.get(nextId);

  // Plans without a position follow all others, so a number alone cannot bring this one behind its neighbour.
  if (previousId !== undefined && previous === undefined) return 'renumber';
  const staysBetween =
    own !== undefined &&
    own > (previous ?? Number.NEGATIVE_INFINITY) &&
    own < (next ?? Number.POSITIVE_INFINITY);
  if (staysBetween) return 'unchanged';
  if (previous === undefined) return next === undefined ? 1 : next - 1;
  if (next === undefined) return previous + 1;
  // The numbers between the two are used up.
  return Math.abs(next - previous) < 1e-9 ? 'renumber' : (previous + next) / 2;
}
