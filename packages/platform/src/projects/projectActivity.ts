import { askWebService } from '../bridge/webClient.ts';
import { wholeList } from '../records/wholeRecords.ts';

/** Something that a member of the organisation did in a shared project. The web service writes them down. */
export interface ActivityEntry {
  id: string;
  /** "plan_created", "plan_edited", "plan_deleted", "run_started", "share_toggled", or what a newer service knows. */
  action: string;
  actor: {
    /** The signed-in user. */
    isViewer?: boolean;
    name?: string;
    email?: string;
  };
  entityType: string;
  entityId: string;
  /** As it was called then. */
  entityName?: string;
  summary?: { orgShared?: boolean; testPlanId?: string };
  createdAt: number;
}

interface ActivityPage {
  /** Newest first. */
  items?: ActivityEntry[];
  /** Leads to the next page, if there is one. */
  nextCursor?: string | null;
}

const PAGE_SIZE = 30;

export async function listProjectActivity(projectId: string, cursor?: string): Promise<ActivityPage> {
  const query = new URLSearchParams({ projectId, limit: String(PAGE_SIZE), ...(cursor && { cursor }) });
  const page = await askWebService<ActivityPage>(`/api/sync/entities/project-activity?${query}`);
  return { ...page, items: wholeList('projectActivity', page?.items) };
}
