import {
  type AttachmentMeta,
  attachmentCategoryOf,
  type ChatSession,
  extractFileTags,
  type ProjectFileRecord,
} from '@zorvanta/shared-types';
import { getDesktopApi, hostFailureText } from '../../bridge/desktopApi.ts';
import { getWebClient } from '../../bridge/webClient.ts';
import { loadProjectFilesAction, projectFilesAtom } from '../../projects/projectFiles.ts';
import { projectFileUrl, resolveFileTags, unknownFiles } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { showToast } from '../../state/toasts.ts';
import { rememberFiles } from './chatAttachments.ts';
import type { ChatDraft } from './chatDrafts.ts';

/**
 * The project's files that a message names in braces. The agents of this machine read what its host has stored, so they get
 * copies; those elsewhere fetch the files themselves. Rejects when one cannot be had, and has told the user.
 */
export async function copyNamedFiles(session: ChatSession, draft: ChatDraft): Promise<AttachmentMeta[]> {
  const host = getDesktopApi()?.attachments;
  if (!getWebClient() || extractFileTags(draft.text).length === 0) return [];
  try {
    const files = await findFiles(session.projectId, draft);
    const copies = await Promise.all(
      files.map(async file =>
        host
          ? host.storeFromPath(session.id, await host.fetchRemoteCopy(projectFileUrl(file), file.name))
          : projectFileToAttachment(file, session.id),
      ),
    );
    rememberFiles(copies);
    return copies;
  } catch (error) {
    showToast(appStore, hostFailureText(error), { kind: 'error' });
    throw error;
  }
}

function projectFileToAttachment(file: ProjectFileRecord, sessionId: string): AttachmentMeta {
  const { id, name: originalName, mimeType, sizeBytes, r2Key } = file;
  const category = attachmentCategoryOf(mimeType);
  const place = { r2Key, r2Url: projectFileUrl(file), usedBy: [`projectFile:${id}`] };
  return { id, sessionId, originalName, mimeType, sizeBytes, category, ...place };
}

async function findFiles(projectId: string, { text, attachments }: ChatDraft): Promise<ProjectFileRecord[]> {
  const files = await appStore
    .set(loadProjectFilesAction, projectId)
    .catch(() => appStore.get(projectFilesAtom)[projectId] ?? []);
  const { resolved, unresolved } = resolveFileTags(text, files);
  if (unresolved.length > 0) throw new Error(unknownFiles(unresolved));
  // A message that is sent once more has its copies.
  const own = new Set(attachments.map(({ originalName }) => originalName));
  return resolved.filter(({ name }) => !own.has(name));
}
