// What somebody does on one of several machines, by the same actions as the screens. Runs in a page of its own.
import type { AuthUser, SignInTokens } from '@zorvanta/shared/records';
import type { IssueRecord, IssueStatus, PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { ReplayRunner } from '../../../../tests/stand/replay/replayRunner.ts';
import { pageSettings } from '../bridge/pageSettings.ts';
import { setAgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { changeProject } from '../projects/changeProject.ts';
import { saveCredentialAction } from '../projects/credentials.ts';
import {
  deleteIssueAtom,
  dismissedIssuesAtom,
  issuesAtom,
  type ListedIssue,
  loadIssuesAction,
  readIssueAction,
  resolvedIssuesAtom,
  saveIssueAction,
  updateIssueStatus,
} from '../projects/issues.ts';
import {
  createLabelAction,
  deleteLabelAction,
  labelsAtom,
  loadLabelsAction,
  updateLabelAction,
} from '../projects/labels.ts';
import {
  addMemoryAction,
  deleteMemoryAction,
  loadMemoryAction,
  memoryAtom,
  updateMemoryAction,
} from '../projects/memory.ts';
import { loadProjectsAction, projectsAtom } from '../projects/projects.ts';
import {
  changeTestPlanAction,
  createTestPlanAction,
  loadProjectTestPlansAction,
  testPlansAtom,
} from '../projects/testPlans.ts';
import { isSame } from '../records/cloud/mergeChange.ts';
import { namedChanges } from '../records/cloud/peoplesFields.ts';
import { isNewRecord } from '../records/cloud/recordChange.ts';
import { listSentChanges } from '../records/cloud/sentChanges.ts';
import { listSyncEntries, type SyncOutboxEntry } from '../records/cloud/syncQueue.ts';
import { drainSyncQueue, onOvertakenChange, onRefusedChange } from '../records/index.ts';
import { startBatch } from '../runs/batches.ts';
import { latestRunOf } from '../runs/latestRuns.ts';
import { startPlanRun } from '../runs/planRuns.ts';
import { setRunners } from '../runs/runnerRegistry.ts';
import { batchRunAtom } from '../runs/whatRuns.ts';
import { webAuthTokenStore } from '../signIn/tokens.ts';
import { recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { readDurableRecords } from '../state/durableRecords.ts';
import { createWhole } from './createProject.ts';
import { deleteProjectAction } from './deleteProject.ts';
import { deleteTestPlan } from './deleteTestPlan.ts';
import { signOut } from './signOut.ts';
import { startPlatform } from './startPlatform.ts';

/**
 * `word`, `seen` and `gone` are pieces of text to be looked for, often cut from JSON like
 * `"status":"confirmed"`. `choose` gives what is known beforehand, with an empty `recordId` where
 * the id only turns out in `act`.
 */
export interface Deed {
  what: string;
  recordId: string;
  /** What the record says from then on, as nobody else has said it. Absent for a deletion. */
  word?: string;
  /** Of an issue. When others have decided the same, nothing is lost. */
  decision?: string;
  /** What stood in its place on the screen, or all that was deleted. */
  seen?: string;
  /** What the record no longer says. */
  gone?: string;
  /** Where it goes with its project. */
  projectId?: string;
  /** What the user was told when it did not work. */
  failure?: string;
}

/** What is known of it before it is done. */
interface Intent extends Partial<Deed> {
  /** Gives what only turns out then. */
  work(): Promise<Partial<Deed> | undefined>;
}

const projectId = 'p1';
type Pick1 = <T>(items: readonly T[] | undefined) => T | undefined;

/**
 * A list that has not been loaded counts as empty, so a deed that needs a record from it is not
 * offered.
 */
const listOf = <T>(lists: Readonly<Record<string, T[] | undefined>>): T[] => lists[projectId] ?? [];
const plans = () => listOf(appStore.get(testPlansAtom));
const issues = () =>
  [issuesAtom, resolvedIssuesAtom, dismissedIssuesAtom].flatMap(list => listOf(appStore.get(list)));
/**
 * A missing `isOwner` counts as one's own. The prefix is the one that 'make a project with a
 * label' gives, so `p1` and `p2` are not among those that can be deleted here.
 */
const ownProjects = () =>
  appStore.get(projectsAtom).filter(({ id, isOwner }) => isOwner !== false && id.startsWith('project-'));
const actionStep = (text: string): PlanStep => ({ type: 'action', text });

/** Whoever has dismissed and confirmed it again has decided, too. */
const decisionOf = ({ status, resolvedAt, dismissedAt }: Partial<IssueRecord>): string =>
  JSON.stringify([status, resolvedAt, dismissedAt]);
const statusOf = ({ status }: Pick<IssueRecord, 'status'>): string => `"status":"${status}"`;
/**
 * The status alone cannot tell a confirmed issue that was never decided on from one confirmed
 * again, so the times are added: without any, this gives `["confirmed",null,null]`.
 */
const seenOf = (issue: ListedIssue): string =>
  issue.status === 'confirmed' ? decisionOf(issue) : statusOf(issue);

/** Nothing when there is nothing to do it to. */
const DEEDS: Record<string, (pick: Pick1, word: string) => Intent | undefined> = {
  'make a plan': (_, word) => ({
    word,
    async work() {
      const steps = [actionStep('Open the shop')];
      const { id } = await appStore.set(createTestPlanAction, { projectId, title: word, steps });
      return { recordId: id };
    },
  }),
  'rename a plan': (pick, word) =>
    changePlan(
      pick(plans()),
      word,
      ({ title }) => title,
      () => ({ title: word }),
    ),
  'add a step': (pick, word) =>
    changePlan(pick(plans()), word, undefined, ({ steps }) => ({ steps: [...steps, actionStep(word)] })),
  'rewrite the first step'(pick, word) {
    // The text is taken when the deed is chosen and compared with the stored plan when it is done.
    // A difference throws, and `act` turns that into a `failure`. For a plan without steps both
    // are undefined, and the new step becomes the first.
    const shown = pick(plans());
    const seen = shown?.steps[0]?.text;
    return changePlan(
      shown,
      word,
      () => seen,
      ({ steps: [first, ...others] }) => {
        // The editor of the steps looks at this as well.
        if (first?.text !== seen) throw new Error('The same steps were changed elsewhere.');
        return { steps: [actionStep(word), ...others] };
      },
    );
  },
  'tick a label': (pick, word) =>
    changePlan(pick(plans()), word, undefined, ({ labels = [] }) => ({ labels: [...labels, word] })),
  'untick a label'(pick) {
    // Plans without labels are left out first, so that a chosen plan has something to lose. The
    // same chance then picks both the plan and its label.
    const plan = pick(plans().filter(({ labels = [] }) => labels.length > 0));
    const gone = pick(plan?.labels);
    return takeBack(plan, gone, ({ labels }) => ({ labels: labels?.filter(label => label !== gone) }));
  },
  'take a step out'(pick) {
    // The first step is not offered, so there must be at least two. Steps are dropped by their
    // text and not by their place, because `gone` promises that the plan no longer says it
    // anywhere.
    const plan = pick(plans().filter(({ steps }) => steps.length > 1));
    const gone = pick(plan?.steps.slice(1))?.text;
    return takeBack(plan, gone, ({ steps }) => ({ steps: steps.filter(({ text }) => text !== gone) }));
  },
  'rename a plan and take it back'(pick, word) {
    // Both edits belong to one deed. With the title "Lamp" and the word "w7", `seen` becomes
    // "Lamp", `gone` becomes "w7" and there is no `word`. The old title is the one shown at
    // choosing.
    const plan = pick(plans());
    const there = changePlan(plan, word, undefined, () => ({ title: word }));
    const back = takeBack(plan, word, () => ({ title: plan!.title }));
    // One after the other, as the second edit has to find the first one stored. A failure of
    // either ends up in the result.
    const work = async () => ({ ...(await there!.work()), ...(await back!.work()) });
    return back && { ...back, seen: plan!.title, work };
  },
  'delete a plan': pick =>
    deletion(pick(plans()), ({ id }) => appStore.set(deleteTestPlan, { projectId, testPlanId: id })),
  'make a label': (_, word) => ({
    word,
    work: async () => ({ recordId: (await appStore.set(createLabelAction, { projectId, name: word })).id }),
  }),
  'rename a label'(pick, word) {
    const label = pick(listOf(appStore.get(labelsAtom)));
    // The label is sent as it was when chosen, with only the name replaced. `label!` holds because
    // the intent is given only when there is a label.
    const work = async () => void (await appStore.set(updateLabelAction, { ...label!, name: word }));
    return label && { recordId: label.id, word, seen: label.name, work };
  },
  'delete a label': pick =>
    deletion(pick(listOf(appStore.get(labelsAtom))), ({ id }) =>
      appStore.set(deleteLabelAction, { projectId, labelId: id }),
    ),
  'note a fact': (_, word) => ({
    word,
    work: async () => ({ recordId: (await appStore.set(addMemoryAction, { projectId, text: word })).id }),
  }),
  'correct a fact'(pick, word) {
    const item = pick(listOf(appStore.get(memoryAtom)));
    const work = async () => void (await appStore.set(updateMemoryAction, { item: item!, text: word }));
    return item && { recordId: item.id, word, seen: item.text, work };
  },
  'delete a fact': pick =>
    deletion(pick(listOf(appStore.get(memoryAtom))), ({ id }) =>
      appStore.set(deleteMemoryAction, { projectId, memoryId: id }),
    ),
  'file an issue'(_, word) {
    const now = Date.now();
    // Made from the word, so the id is known before the work is done. It also means that a word
    // may serve for one issue only.
    const id = `issue-${word}`;
    const issue = { id, projectId, title: word, description: '', status: 'confirmed', severity: 'low' };
    const rest = { category: 'logical', reproSteps: [], url: '', createdAt: now, updatedAt: now };
    const record = { ...issue, ...rest } as unknown as IssueRecord;
    const work = async () => void (await appStore.set(saveIssueAction, record));
    return { recordId: id, word, work };
  },
  'decide on an issue up to three times'(pick) {
    const issue = pick(issues());
    if (!issue) return undefined;
    const decisions: IssueStatus[] = ['dismissed', 'confirmed', 'resolved'];
    // This `seen` comes from the list. When the work succeeds, it gives another one that takes in
    // what was read and decided on the way.
    return {
      ...{ recordId: issue.id, seen: seenOf(issue) },
      async work() {
        // Its page reads it anew.
        let seen = seenOf((await appStore.set(readIssueAction, issue.id).catch(() => null)) ?? issue);
        let decided: IssueRecord | null = null;
        // The chance that chose the issue also sets the number of decisions: 0.5 gives index 1 of
        // three, thus two decisions, first dismissed and then confirmed.
        for (const status of decisions.slice(0, pick([1, 2, 3]))) {
          // Whoever goes on from a decision knows of all that say the same.
          if (decided) seen += statusOf(decided);
          // Each decision waits for the one before. Only the last result counts in the end: null
          // there is reported as a deletion.
          decided = await appStore.set(updateIssueStatus, { issueId: issue.id, status });
        }
        // For two decisions on a confirmed issue, `seen` is its first decision with
        // `"status":"dismissed"` appended, `word` is the confirmed one with its times, and
        // `decision` is `"status":"confirmed"`.
        return decided
          ? { seen, word: decisionOf(decided), decision: statusOf(decided) }
          : { failure: 'It has been deleted.' };
      },
    };
  },
  'delete an issue': pick =>
    deletion(pick(issues()), ({ id }) => appStore.set(deleteIssueAtom, { projectId, issueId: id })),
  'make a project with a label'(_, word) {
    const times = { createdAt: Date.now(), updatedAt: Date.now() };
    const project = { id: `project-${word}`, name: word, defaultUrl: null, ...times };
    // Label and project bear the same word, but the deed names the project alone. The label is
    // made in the callback that `createWhole` receives, not after it.
    const addLabel = () => appStore.set(createLabelAction, { projectId: project.id, name: word });
    const work = () => createWhole(project, undefined, async () => void (await addLabel()));
    return { recordId: project.id, word, work: async () => void (await work()) };
  },
  'make a label in a project of mine'(pick, word) {
    const project = pick(ownProjects());
    return (
      project && {
        ...{ word, projectId: project.id },
        async work() {
          const label = await appStore.set(createLabelAction, { projectId: project.id, name: word });
          return { recordId: label.id };
        },
      }
    );
  },
  'delete a project of mine': pick =>
    deletion(pick(ownProjects()), ({ id }) => appStore.set(deleteProjectAction, id)),
  'change the project twice'(_, word) {
    const project = appStore.get(projectsAtom).find(({ id }) => id === projectId);
    // The two renames start without waiting for each other: "w7" is first set as "W7", then as
    // "w7". The deed claims the second, so it relies on changes of one project being applied in
    // the order of the calls.
    const rename = (name: string) => changeProject(projectId, () => ({ name }));
    const work = async () => void (await Promise.all([rename(word.toUpperCase()), rename(word)]));
    if (!project || project.isOwner === false) return undefined;
    return { recordId: projectId, word, seen: project.name, work };
  },
  'share or unshare'() {
    const project = appStore.get(projectsAtom).find(({ id }) => id === 'p2');
    if (!project || project.isOwner === false) return undefined;
    const { orgShared = false } = project;
    // Gives the state before and after as JSON pieces: for a project not yet shared, `seen` is
    // `"orgShared":false` and `word` is `"orgShared":true`. The new value is fixed at choosing,
    // not at doing.
    const [seen, word] = [orgShared, !orgShared].map(isShared => `"orgShared":${isShared}`);
    const share = () => changeProject('p2', () => ({ orgShared: !orgShared }), { awaitCloud: true });
    return { recordId: 'p2', word, seen, work: async () => void (await share()) };
  },
  'save a password': (_, word) => ({
    word,
    async work() {
      const { id } = await appStore.set(saveCredentialAction, { projectId, name: word, secret: word });
      return { recordId: id };
    },
  }),
  'run a plan'(pick) {
    const plan = pick(plans());
    return (
      plan && {
        async work() {
          await startPlanRun(plan.id);
          // The status is the one at this moment, and nothing here waits for a later one. Without
          // any run for the plan, the deed counts as failed.
          const { run } = appStore.get(latestRunOf(plan.id));
          return run
            ? { recordId: run.id, word: `"status":"${run.status}"` }
            : { failure: 'It did not begin.' };
        },
      }
    );
  },
  'run a batch'() {
    const ids = plans().map(({ id }) => id);
    return {
      async work() {
        // The last two plans as listed at choosing, or fewer if there are not so many.
        // `startBatch` is not awaited, so the loop below needs the batch to be in `batchRunAtom`
        // by the time the call returns; otherwise it ends at once.
        startBatch(projectId, ids.slice(-2), 'sequential');
        while (appStore.get(batchRunAtom)?.status === 'running') await moment();
        const batch = appStore.get(batchRunAtom);
        return batch
          ? { recordId: batch.batchRunId, word: `"status":"${batch.status}"` }
          : { failure: 'It did not begin.' };
      },
    };
  },
};

const moment = () => new Promise(resolve => setTimeout(resolve, 100));

/**
 * `seen` is read from the plan on the screen when the deed is chosen, whereas `change` gets the
 * stored plan when it is done. What others have changed in between is therefore part of what
 * `change` works on. Gives nothing without a plan.
 */
function changePlan(
  plan: TestPlanRecord | undefined,
  word: string,
  seen: ((shown: TestPlanRecord) => string | undefined) | undefined,
  change: (stored: TestPlanRecord) => Partial<TestPlanRecord>,
): Intent | undefined {
  // Fields that `change` does not name stay as they are stored.
  const edit = (stored: TestPlanRecord) => ({ ...stored, ...change(stored) });
  return (
    plan && {
      ...{ recordId: plan.id, word, seen: seen?.(plan) },
      async work() {
        const changed = await appStore.set(changeTestPlanAction, { testPlanId: plan.id, edit });
        return changed ? {} : { failure: 'It has been deleted.' };
      },
    }
  );
}

/** `gone` is what the plan no longer says then. */
function takeBack(
  plan: TestPlanRecord | undefined,
  gone: string | undefined,
  change: (stored: TestPlanRecord) => Partial<TestPlanRecord>,
): Intent | undefined {
  // The empty word is only there for the signature and is removed again, since a plan that loses
  // something says nothing new. What goes away was also what was seen, so `gone` serves as both.
  const intent = changePlan(plan, '', () => gone, change);
  return intent && { ...intent, word: undefined, gone };
}

/**
 * Keeps the whole record as JSON, because any part of it may have to be accounted for once it is
 * deleted. `record!` is read only in the work, which exists only with a record.
 */
function deletion<T extends { id: string }>(
  record: T | undefined,
  remove: (record: T) => Promise<unknown>,
): Intent | undefined {
  const work = async () => void (await remove(record!));
  return record && { recordId: record.id, seen: JSON.stringify(record), work };
}

/**
 * One line of text to search for the words of a deed: the id, then all of a new record or only the
 * changed fields, then the decision in the form that `decisionOf` gives a deed. A deletion has no
 * payload and ends in `[null,null,null]`.
 */
function wordsOf(change: SyncOutboxEntry): string {
  const named = isNewRecord(change) ? change.payload : namedChanges(change);
  return `${change.entityId} ${JSON.stringify(named)} ${decisionOf(change.payload ?? {})}`;
}

/**
 * Handed from `choose` to `act`. There is one place for it, so a second `choose` replaces a deed
 * that has not been done.
 */
let next: Intent | undefined;
/** Told in words that pass, or that the user may have read before. */
const overtaken: string[] = [];

/**
 * `open` comes first, then pairs of `choose` and `act`. `pause` and `settle` bring the sending to
 * rest, and `told` gives what the user could read about changes that did not go through.
 */
const machine = {
  deeds: Object.keys(DEEDS),

  async open(url: string, user: AuthUser, tokens: SignInTokens): Promise<void> {
    pageSettings.webApiUrl = url;
    // The tokens are stored before the platform starts, which then finds somebody signed in. They
    // are given an hour, whatever they say themselves.
    await webAuthTokenStore.setData({ ...tokens, user, expiresAt: Date.now() + 3_600_000, isBrought: true });
    // With nothing stored, the text 'null' is parsed and the owner is null.
    appStore.set(recordsOwnerAtom, JSON.parse(localStorage.getItem('cache:owner') ?? 'null'));
    // Plans run in this window, and end with it.
    setAgentOrchestrator({
      getOrCreateAgent: () => Promise.reject(new Error('Nobody chats')),
      getExistingAgent: () => null,
      removeAgent() {},
    });
    setRunners(async session => new ReplayRunner(session, 100));
    // Both listeners are in place before `startPlatform`, so that they also hear of changes left
    // from an earlier page and sent during the start.
    onOvertakenChange(({ base, changed }) => void overtaken.push(`${base.id} ${JSON.stringify(changed)}`));
    onRefusedChange(change => void overtaken.push(wordsOf(change)));
    await startPlatform();
    await machine.look();
  },

  /** Reads all lists anew. */
  async look(): Promise<void> {
    const lists = [loadProjectTestPlansAction, loadLabelsAction, loadMemoryAction, loadIssuesAction];
    // A list that cannot be loaded, as without a network, neither stops the others nor makes
    // `look` fail.
    await Promise.allSettled([
      appStore.set(loadProjectsAction),
      ...lists.map(load => appStore.set(load, projectId)),
    ]);
  },

  /** `chance`, between 0 and 1, chooses the record. */
  choose(what: string, word: string, chance: number): Deed | undefined {
    // With a chance of 0.5, three records give index 1. No list or an empty one gives undefined,
    // and so would a chance of exactly 1. All picks within a deed share this chance.
    next = DEEDS[what]!((items = []) => items[Math.floor(chance * items.length)], word);
    if (!next) return undefined;
    // The function is taken out, so that only plain data is handed back.
    const { work: _, ...intent } = next;
    return { what, recordId: '', ...intent };
  },

  /** Does what was chosen, and gives what has turned out. */
  async act(): Promise<Partial<Deed>> {
    // Does not reject: whatever the work throws becomes the text of a `failure`, as a user would
    // be told of it. Work that gives nothing counts as done.
    try {
      return (await next!.work()) ?? {};
    } catch (error) {
      return { failure: String(error) };
    }
  },

  /** Resolves when nothing is on its way to the service, whether it has arrived or waits again. */
  async pause(): Promise<void> {
    // Held and requested locks both count, since a request still waiting will send later. The
    // query covers all pages of the same origin, but only for the moment, hence the polling.
    const names = async () => {
      const { held = [], pending = [] } = await navigator.locks.query();
      return [...held, ...pending].filter(({ name }) => name?.startsWith('zorvanta-sync:'));
    };
    while ((await names()).length > 0) await moment();
  },

  /** Sends what waits, and gives how much is left to do. */
  async settle(): Promise<number> {
    await drainSyncQueue();
    const owner = appStore.get(recordsOwnerAtom);
    // Refused changes are not counted, as sending alone does not settle them; `told` lists them.
    // Changes already sent still count while `base` differs from `payload`.
    const waiting = (await listSyncEntries(owner)).filter(({ status }) => status !== 'failed');
    const unseen = (await listSentChanges(owner)).filter(({ base, payload }) => !isSame(base, payload));
    return waiting.length + unseen.length;
  },

  /** All that the user can still read of changes that did not go through, each with the id of its record. */
  async told(): Promise<string[]> {
    const refused = (await listSyncEntries()).filter(({ status }) => status === 'failed');
    const steps = (await readDurableRecords()).filter(({ kind }) => kind === 'overtakenSteps');
    // A refusal in this page may appear twice, from the queue and from `overtaken`. The latter
    // lives in memory only and is empty again after a reload, while the other two are read from
    // storage.
    return [
      ...refused.map(wordsOf),
      ...steps.map(record => `${record.id} ${JSON.stringify(record)}`),
      ...overtaken,
    ];
  },

  signOut,
};

export type Machine = typeof machine;

// Makes it reachable by name for scripts that are run in the page.
Object.assign(globalThis, { machine });
