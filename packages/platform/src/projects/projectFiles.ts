// Files that a project keeps for its tests. The web service has them; without one there are none.
import { base64Of, type ProjectFileRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { askWebService, getWebClient, type RequestError } from '../bridge/webClient.ts';
import { wholeList } from '../records/wholeRecords.ts';
import { appStore } from '../state/appStore.ts';
import { persistedAtom } from '../state/persistedAtom.ts';
import { dropFromProject, type PerProject } from '../state/recordLists.ts';

/** The files of each project, as last loaded. */
export const projectFilesAtom = persistedAtom<PerProject<ProjectFileRecord[]>>('cache:projectFiles', {});
export const projectFilesLoadingAtom = atom<PerProject<boolean>>({});

export const loadProjectFilesAction = atom(
  null,
  async (_get, set, projectId: string): Promise<ProjectFileRecord[]> => {
    if (!projectId) return [];
    set(projectFilesLoadingAtom, loading => ({ ...loading, [projectId]: true }));
    try {
      const files = await listProjectFiles(projectId);
      set(projectFilesAtom, lists => ({ ...lists, [projectId]: files }));
      return files;
    } finally {
      set(projectFilesLoadingAtom, loading => ({ ...loading, [projectId]: false }));
    }
  },
);

export type FileOpResult =
  | { ok: true; file: ProjectFileRecord }
  | {
      ok: false;
      /** 0 when the service did not answer. */
      status: number;
      error: string;
      /** A free name, when the wanted one is taken. */
      suggestedName?: string;
    };

export interface FileContent {
  mimeType: string;
  blob: Blob;
}

function projectFilesPath(projectId: string, fileId?: string): string {
  const path = `/api/projects/${encodeURIComponent(projectId)}/files`;
  return fileId ? `${path}/${encodeURIComponent(fileId)}` : path;
}

export async function listProjectFiles(projectId: string): Promise<ProjectFileRecord[]> {
  if (!getWebClient()) return [];
  const answer = await askWebService<{ files?: unknown } | undefined>(projectFilesPath(projectId));
  return wholeList('projectFiles', answer?.files);
}

/** Never fails, like `renameProjectFile`: a name that is taken is an answer. */
export async function uploadProjectFile(
  projectId: string,
  { name, ...content }: FileContent & { name: string },
): Promise<FileOpResult> {
  const json = { name, ...(await encoded(content)) };
  return resultOf(askWebService(projectFilesPath(projectId), { method: 'POST', json }));
}

export function renameProjectFile(projectId: string, fileId: string, name: string): Promise<FileOpResult> {
  const path = projectFilesPath(projectId, fileId);
  return resultOf(askWebService(path, { method: 'PATCH', json: { name } }));
}

export async function replaceProjectFile(
  projectId: string,
  fileId: string,
  content: FileContent,
): Promise<void> {
  const json = await encoded(content);
  await askWebService(projectFilesPath(projectId, fileId), { method: 'PUT', json });
}

export async function deleteProjectFile(projectId: string, fileId: string): Promise<void> {
  await askWebService(projectFilesPath(projectId, fileId), { method: 'DELETE' }).catch(
    (failure: RequestError) => {
      // Another machine was faster.
      if (failure.status !== 404) throw failure;
    },
  );
  appStore.set(projectFilesAtom, lists => dropFromProject(lists, projectId, fileId));
}

async function encoded({ mimeType, blob }: FileContent) {
  return { mimeType, dataBase64: base64Of(new Uint8Array(await blob.arrayBuffer())) };
}

async function resultOf(request: Promise<{ file: ProjectFileRecord }>): Promise<FileOpResult> {
  try {
    return { ok: true, file: (await request).file };
  } catch (error) {
    const { status = 0, message, data } = error as Partial<RequestError>;
    const { suggestedName } = data ?? {};
    return {
      ok: false,
      status,
      error: message ?? String(error),
      ...(typeof suggestedName === 'string' && { suggestedName }),
    };
  }
}
