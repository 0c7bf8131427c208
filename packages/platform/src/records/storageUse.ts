// How much a browser keeps for this page. In the desktop application, the host tells how much room pictures take.
import type { ProjectRecord } from '@zorvanta/shared-types';
import { chatRepo } from './chatRepo.ts';
import { LocalDatabase } from './localDatabase.ts';
import { RecordStore } from './recordStore.ts';

export interface WebStorageStats {
  totalUsageBytes: number;
  /** Those that have anything, in the order of the given list. */
  projectBreakdown: ProjectUse[];
}

export interface ProjectUse {
  projectId: string;
  projectName: string;
  sessionCount: number;
  messageCount: number;
  testPlanCount: number;
  issueCount: number;
}

export async function measureWebStorage(projects: readonly ProjectRecord[]): Promise<WebStorageStats> {
  const [{ usage = 0 }, uses] = await Promise.all([
    navigator.storage.estimate(),
    Promise.all(projects.map(measureProject)),
  ]);
  const hasAnything = ({ sessionCount, testPlanCount, issueCount }: ProjectUse) =>
    sessionCount + testPlanCount + issueCount > 0;
  return { totalUsageBytes: usage, projectBreakdown: uses.filter(hasAnything) };
}

async function measureProject({ id, name }: ProjectRecord): Promise<ProjectUse> {
  const count = (store: string) => new RecordStore(LocalDatabase, store).countBy('projectId', id);
  const [sessions, testPlanCount, issueCount] = await Promise.all([
    chatRepo.listSessions(id),
    count('testPlansV2'),
    count('issues'),
  ]);
  return {
    projectId: id,
    projectName: name,
    sessionCount: sessions.length,
    messageCount: await chatRepo.countMessages(sessions.map(session => session.id)),
    testPlanCount,
    issueCount,
  };
}
