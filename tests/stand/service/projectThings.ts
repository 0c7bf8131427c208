// What else a project has with the service: files for its tests, shared accounts, keys, and what was done in it.
import type { ProjectFileRecord } from '@zorvanta/shared-types';
import { Refusal, type Routes } from './routes.ts';

/**
 * As kept here, with the content. `withoutData` takes it off before a record is sent.
 */
type StoredFile = ProjectFileRecord & { dataBase64: string };

/**
 * Keeps files per project in memory. The routes go through `#change` or replace the whole list.
 */
export class ProjectThings {
  readonly #files = new Map<string, StoredFile[]>();
  /**
   * Shared by files and uploads, so a number is not used twice: `file/1` may be followed by
   * `upload-2`.
   */
  #made = 0;

  /**
   * Gives an empty list for an unknown project, without storing it.
   */
  filesOf(projectId: string): StoredFile[] {
    return this.#files.get(projectId) ?? [];
  }

  readonly routes: Routes = {
    'GET /api/projects/:id/files': {
      answer: ({ places: [projectId] }) => ({ files: this.filesOf(projectId!).map(withoutData) }),
    },
    'POST /api/projects/:id/files': {
      fields: ['name', 'mimeType', 'dataBase64'],
      answer: ({ places: [projectId], body }) => {
        // Comes first, so a refused upload uses up no number and stores nothing.
        this.#demandFreeName(projectId!, body.name);
        const id = `file/${++this.#made}`;
        // The fixed fields follow the body, so nothing sent along can replace the id or the
        // version.
        const file = {
          ...body,
          ...sizeOf(body),
          id,
          r2Key: id,
          r2Url: `https://files.test/${id}`,
          version: 1,
        };
        // Sets a new list instead of pushing, since the list of a project without files is not in
        // the map.
        this.#files.set(projectId!, [...this.filesOf(projectId!), file]);
        return { file: withoutData(file) };
      },
    },
    'PUT /api/projects/:id/files/:file': {
      fields: ['mimeType', 'dataBase64'],
      // New content keeps id, name and address, and raises the version by one.
      answer: ({ places: [projectId, id], body }) =>
        this.#change(projectId!, id!, file => ({ ...body, ...sizeOf(body), version: file.version + 1 })),
    },
    'PATCH /api/projects/:id/files/:file': {
      fields: ['name'],
      answer: ({ places: [projectId, id], body }) => {
        this.#demandFreeName(projectId!, body.name);
        return this.#change(projectId!, id!, () => body);
      },
    },
    'DELETE /api/projects/:id/files/:file': {
      answer: ({ places: [projectId, id] }) => {
        // An edit that changes nothing, made for its check: an unknown file is refused with 404
        // before anything is filtered.
        this.#change(projectId!, id!, () => ({}));
        this.#files.set(
          projectId!,
          this.filesOf(projectId!).filter(file => file.id !== id),
        );
        return {};
      },
    },
    'DELETE /api/projects/:id/browser-profile': { answer: () => ({}) },
    'POST /api/attachments/upload': {
      fields: ['sessionId', 'fileName', 'mimeType', 'dataBase64'],
      // The content serves to work out the size and is not kept.
      answer: ({ body: { sessionId, fileName, ...body } }) => {
        const id = `upload-${++this.#made}`;
        const place = { r2Key: id, r2Url: `https://files.test/${id}` };
        return { id, sessionId, originalName: fileName, mimeType: body.mimeType, ...sizeOf(body), ...place };
      },
    },
    'GET /api/service-keys': { query: ['projectId'], answer: () => ({ items: [], canMintOrgKey: false }) },
    'GET /api/email/readiness': { answer: () => ({ available: false }) },
    'GET /api/sync/entities/project-activity': {
      query: ['projectId', 'limit', 'cursor'],
      answer: () => ({ items: [] }),
    },
  };

  /**
   * The suggestion puts the number before the last extension: `cart.csv` becomes `cart (2).csv`,
   * and `notes` becomes `notes (2)`.
   */
  #demandFreeName(projectId: string, name: string): void {
    if (!this.filesOf(projectId).some(file => file.name === name)) return;
    throw new Refusal(409, {
      error: 'This name is taken',
      suggestedName: name.replace(/(\.\w+)?$/, ' (2)$1'),
    });
  }

  /**
   * Finds the file within this one project and alters it in place, so the stored list need not be
   * set again. `edit` sees the old state, which is how the version can be counted up.
   */
  #change(projectId: string, id: string, edit: (file: StoredFile) => Partial<StoredFile>): object {
    const file = this.filesOf(projectId).find(known => known.id === id);
    if (!file) throw new Refusal(404, { error: 'There is no such file' });
    Object.assign(file, edit(file));
    return { file: withoutData(file) };
  }
}

const withoutData = ({ dataBase64: _, ...file }: StoredFile): ProjectFileRecord => file;

/**
 * Counts the decoded bytes, not the characters of the text: `aGk=` has a size of 2.
 */
const sizeOf = ({ dataBase64 }: { dataBase64: string }) => ({
  sizeBytes: atob(dataBase64).length,
  updatedAt: Date.now(),
});
