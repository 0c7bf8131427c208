/*
 * Lists the files of a project and lets the user upload, replace, rename and delete them. The list
 * lives in the shared store; each change goes to the host first, and the list is then read again
 * rather than edited in place. Uploads run one after another, and those whose name is taken wait
 * in a queue for the user's answer. The plans are loaded too, so that a row can warn which of them
 * refer to its file before it is renamed or deleted.
 */
import {
  appStore,
  deleteProjectFile,
  loadProjectFilesAction,
  loadProjectTestPlansAction,
  projectFilesAtom,
  renameProjectFile,
  replaceProjectFile,
  testPlansAtom,
  uploadProjectFile,
} from '@zorvanta/platform';
import type { ProjectFileRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { FileCode, FileImage, File as FileSheet, FileText } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { DATE } from '../../kit/times.ts';
import { useCopy } from '../../kit/useCopy.ts';
import { useFileDrop } from '../../parts/composer/useFileDrop.ts';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import {
  fileIconForMime,
  formatProjectFileSize,
  plansUsingFiles,
  uploadMimeType,
} from '../../parts/project/projectFiles.ts';
import { ListSection } from './ListSection.tsx';
import { SaveForm } from './SaveForm.tsx';
import styles from './settings.module.css';
import { showOutcome } from './showOutcome.ts';

/** Documents that chats and plans refer to by name. */
export function FilesSection({ projectId }: { projectId: string }) {
  const files = useAtomValue(projectFilesAtom)[projectId] ?? [];
  // Maps a file's id to the titles of the plans that use it. A file without an entry is passed on
  // with an empty list.
  const plansOf = plansUsingFiles(files, useAtomValue(testPlansAtom)[projectId] ?? []);
  // Rejects on failure, which the first load needs so that ListSection can show it. After a
  // change, reload is used instead, which swallows the error.
  const loadFiles = () => appStore.set(loadProjectFilesAction, projectId);
  // A change is stored by then, whatever becomes of the list.
  const reload = () => loadFiles().catch(() => {});
  // Without the plans, a file that they need would seem to be used by none. Nobody else reads them beside a hidden sidebar.
  const load = () => Promise.all([loadFiles(), appStore.set(loadProjectTestPlansAction, projectId)]);
  return (
    <ListSection label="Files" load={load} count={files.length}>
      <p className={styles.hint}>
        Reusable documents for this project. Reference one from chat or a test-plan step with its tag, e.g.{' '}
        <code>{'{{file name}}'}</code>.
      </p>
      <Upload projectId={projectId} onUploaded={reload} />
      {files.length === 0 ? (
        <p>No files yet.</p>
      ) : (
        <ul className={styles.items}>
          {files.map(file => (
            <li key={file.id}>
              <FileRow
                projectId={projectId}
                file={file}
                plans={plansOf.get(file.id) ?? []}
                onChange={reload}
              />
            </li>
          ))}
        </ul>
      )}
    </ListSection>
  );
}

/**
 * An upload refused for its name, kept with its content so that it can be sent again without
 * another pick.
 */
interface NameConflict {
  file: File;
  name: string;
  suggestedName: string;
}

/**
 * Each file ends in one of two ways: with a message on the outcome, or as a conflict that the user
 * settles. Conflicts are shown one at a time, oldest first.
 */
function Upload({ projectId, onUploaded }: { projectId: string; onUploaded: () => Promise<unknown> }) {
  const [isUploading, setUploading] = useState(false);
  const [conflicts, setConflicts] = useState<NameConflict[]>([]);
  const area = useRef<HTMLDivElement>(null);

  const upload = async (file: File, name: string) => {
    const content = { name, mimeType: uploadMimeType(file), blob: file };
    const result = await uploadProjectFile(projectId, content);
    // A taken name for which the host suggests another is a question, not a failure, so it is
    // queued and no message appears. Without a suggestion it is reported like any other error.
    if (!result.ok && result.status === 409 && result.suggestedName) {
      const { suggestedName } = result;
      return setConflicts(all => [...all, { file, name, suggestedName }]);
    }
    // Turns a refused result into an exception, since showOutcome tells success from failure by
    // the promise. The list is read again before the success message.
    const finish = async () => {
      if (!result.ok) throw new Error(result.error);
      await onUploaded();
    };
    await showOutcome(finish, `Uploaded ${name}`, `${name} was not uploaded`);
  };
  // Sends the files in turn, each under its own name. A conflict doesn't stop the rest: of a.txt,
  // b.txt and c.txt with b.txt taken, a.txt and c.txt are still sent while b.txt waits in the
  // queue.
  const uploadAll = async (files: readonly File[]) => {
    setUploading(true);
    for (const file of files) await upload(file, file.name);
    setUploading(false);
  };
  const isOver = useFileDrop(uploadAll, !isUploading, area);
  const [conflict] = conflicts;
  // Drops the head of the queue, so the next conflict, if there is one, takes its place in the
  // notice.
  const settle = () => setConflicts(([_settled, ...others]) => others);
  return (
    <>
      <div ref={area} className={styles.drop} data-over={isOver || undefined}>
        Drag files here, or
        <PickFile isBusy={isUploading} multiple testId="project-files-add-input" onFiles={uploadAll}>
          Upload file
        </PickFile>
      </div>
      {conflict && (
        <Notice
          tone="warning"
          actions={
            <>
              <Button
                size="sm"
                onClick={() => {
                  // Leaves the queue before the new attempt. Should the suggested name be taken by
                  // now as well, upload adds a new conflict at the end.
                  settle();
                  void upload(conflict.file, conflict.suggestedName);
                }}
              >
                {`Upload as ${conflict.suggestedName}`}
              </Button>
              <Button size="sm" variant="ghost" onClick={settle}>
                Cancel
              </Button>
            </>
          }
        >
          A file named <b>{conflict.name}</b> already exists. Upload as <b>{conflict.suggestedName}</b>{' '}
          instead?
        </Notice>
      )}
    </>
  );
}

interface PickFileProps {
  onFiles: (files: File[]) => void;
  isBusy?: boolean;
  multiple?: boolean;
  isQuiet?: boolean;
  testId?: string;
  children: ReactNode;
}

/**
 * The browser's own file input stays hidden, and the button clicks it through the ref. That way
 * the picker looks like the other buttons and can show that work is going on.
 */
function PickFile({ onFiles, isBusy, multiple, isQuiet, testId, children }: PickFileProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        hidden
        multiple={multiple}
        data-testid={testId}
        onChange={({ target }) => {
          // Copied into an array first, because clearing the value below also empties the input's
          // own list.
          onFiles([...(target.files ?? [])]);
          // Or else the same file could not be chosen again.
          target.value = '';
        }}
      />
      <Button
        size="sm"
        variant={isQuiet ? 'ghost' : 'default'}
        loading={isBusy}
        onClick={() => input.current?.click()}
      >
        {children}
      </Button>
    </>
  );
}

/**
 * Needs an entry for each kind that fileIconForMime can return; without one there would be no
 * component to render.
 */
const ICONS = { image: FileImage, pdf: FileText, code: FileCode, file: FileSheet };

interface FileRowProps {
  projectId: string;
  file: ProjectFileRecord;
  /** The titles of those that name it. */
  plans: readonly string[];
  onChange: () => Promise<unknown>;
}

/**
 * Shows a file as a row, or as a form while it is being renamed. One state holds which of the two
 * is open, so renaming and deleting can't both be.
 */
function FileRow({ projectId, file, plans, onChange }: FileRowProps) {
  const { id, name, sizeBytes, version, updatedAt } = file;
  const Icon = ICONS[fileIconForMime(file.mimeType)];
  const [open, setOpen] = useState<'name' | 'deletion'>();
  // The tag is the name in double braces: plan.pdf is copied as {{plan.pdf}}.
  const { isCopied, copy } = useCopy(`{{${name}}}`);
  const close = () => setOpen(undefined);
  const users = `${plans.length} plan${plans.length === 1 ? '' : 's'}`;
  // False when no plan names the file, and then the warnings built on it in the rename form and
  // the deletion dialog are left out as well.
  const references = plans.length > 0 && `Referenced by ${users} (${plans.join(', ')}).`;

  // Puts new content under the same id. The chosen file's own name isn't sent, so the tags in
  // plans go on working.
  const replace = async ([content]: File[]) => {
    if (!content) return;
    // The list is read again after a failure too. As reload swallows its own errors, the message
    // still tells why the replacement failed.
    const work = async () => {
      const change = { mimeType: uploadMimeType(content), blob: content };
      // The list may be what was wrong.
      await replaceProjectFile(projectId, id, change).finally(onChange);
    };
    await showOutcome(work, `Replaced ${name}`, 'Replace failed');
  };
  // All hooks stand above this return, since React needs the same ones in the same order on each
  // render. Opening the form mounts it anew, so it starts from the current name.
  if (open === 'name') {
    return (
      <RenameFile projectId={projectId} file={file} onChange={onChange} onClose={close}>
        {references && `${references} Renaming won't update those tags.`}
      </RenameFile>
    );
  }
  return (
    <SettingRow
      title={
        <>
          <Icon size={16} className={styles.icon} />
          <span className={styles.name}>{name}</span>
        </>
      }
      description={
        <span title={plans.join(', ')}>
          {formatProjectFileSize(sizeBytes)} · v{version} · updated {DATE.format(updatedAt)}
          {plans.length > 0 && ` · used in ${users}`}
        </span>
      }
    >
      <Button size="sm" variant="ghost" onClick={copy}>
        {isCopied ? 'Copied' : 'Copy tag'}
      </Button>
      <PickFile isQuiet testId="project-files-replace-input" onFiles={replace}>
        Replace
      </PickFile>
      <Button size="sm" variant="ghost" onClick={() => setOpen('name')}>
        Rename
      </Button>
      <Button size="sm" variant="ghost" onClick={() => setOpen('deletion')}>
        Delete
      </Button>
      {open === 'deletion' && (
        <DeletionDialog title="Delete file" onAccept={() => deleteProjectFile(projectId, id)} onClose={close}>
          {`Delete "${name}"?`} {references && `${references} Those tags will stop resolving.`}
        </DeletionDialog>
      )}
    </SettingRow>
  );
}

interface RenameFileProps extends Omit<FileRowProps, 'plans'> {
  onClose: () => void;
  children: ReactNode;
}

function RenameFile({ projectId, file, onChange, onClose, children }: RenameFileProps) {
  const [typed, setTyped] = useState(file.name);
  const name = typed.trim();
  // An unchanged name closes the form without a request. When the host refuses, the exception
  // skips the closing, so the form stays open with what was typed.
  const rename = async () => {
    if (name !== file.name) {
      const result = await renameProjectFile(projectId, file.id, name);
      if (!result.ok) {
        const { status, suggestedName, error } = result;
        // Unlike in an upload, the suggestion is put into the error text, and the user types it or
        // something else.
        throw new Error(status === 409 && suggestedName ? `Name taken. Try "${suggestedName}".` : error);
      }
      // Awaited before closing, so that the row comes back with the new name already in the list.
      await onChange();
    }
    onClose();
    return '';
  };
  return (
    <SaveForm isLine onSave={rename} canSave={name !== ''}>
      <Input
        autoFocus
        aria-label="File name"
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
        onKeyDown={({ key }) => key === 'Escape' && onClose()}
      />
      {children && <p className={styles.hint}>{children}</p>}
    </SaveForm>
  );
}
