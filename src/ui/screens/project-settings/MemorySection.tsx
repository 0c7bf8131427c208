import {
  addMemoryAction,
  appStore,
  deleteMemoryAction,
  loadMemoryAction,
  memoryAtom,
  namingAccounts,
  updateMemoryAction,
} from '@zorvanta/platform';
import type { MemoryCategory, ProjectMemoryItem } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { type KeyboardEvent, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { TextArea } from '../../kit/Input.tsx';
import { Select } from '../../kit/Select.tsx';
import { TIME } from '../../kit/times.ts';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import { hasFormDraft, useFormDraft } from '../../parts/page/useFormDraft.ts';
import { groupMemoryItems, MEMORY_CATEGORY_CHOICES } from '../../parts/project/memoryCategories.ts';
import { ListSection } from './ListSection.tsx';
import styles from './MemorySection.module.css';
import { SaveForm } from './SaveForm.tsx';
import settings from './settings.module.css';

/** Agents are told the address anyway, as it is by now. */
const ADDRESS_NOTE = /^Project Default URL:[^\S\n]*\S.*$/i;

/** What agents are told of the project in every turn. */
export function MemorySection({ projectId }: { projectId: string }) {
  const all = useAtomValue(memoryAtom)[projectId] ?? [];
  const items = all.filter(({ text }) => !ADDRESS_NOTE.test(text));
  const [toDelete, setToDelete] = useState<ProjectMemoryItem>();
  return (
    <ListSection
      label="Project memory"
      load={() => appStore.set(loadMemoryAction, projectId)}
      count={items.length}
    >
      <p className={settings.hint}>
        This is injected into the agent prompt each turn (non-secret). Keep it concise and high-signal.
      </p>
      {items.length === 0 && <p>No memory yet.</p>}
      {groupMemoryItems(items).map(({ category, label, items: grouped }) => (
        <section key={category}>
          <h3 className={styles.category}>{label}</h3>
          <ul className={settings.items}>
            {grouped.map(item => (
              <li key={item.id}>
                <MemoryItem item={item} onDelete={() => setToDelete(item)} />
              </li>
            ))}
          </ul>
        </section>
      ))}
      <AddMemory projectId={projectId} />
      {toDelete && (
        <DeletionDialog
          title="Delete memory item"
          onAccept={() => appStore.set(deleteMemoryAction, { projectId, memoryId: toDelete.id })}
          onClose={() => setToDelete(undefined)}
        >
          Delete this memory item?
        </DeletionDialog>
      )}
    </ListSection>
  );
}

interface MemoryDraft {
  text: string;
  category: MemoryCategory;
}

const formOf = ({ id, projectId }: ProjectMemoryItem): string => `memory:${id}:${projectId}`;

function MemoryItem({ item, onDelete }: { item: ProjectMemoryItem; onDelete: () => void }) {
  const [isEditing, setEditing] = useState(() => hasFormDraft(formOf(item)));
  /** With the editor goes the keyboard's place. */
  const [wasEdited, setWasEdited] = useState(false);
  const close = () => {
    setEditing(false);
    setWasEdited(true);
  };
  if (isEditing) return <MemoryEditor item={item} onClose={close} />;
  return (
    <div className={styles.item}>
      <div className={styles.words}>
        <p className={styles.text}>{item.text}</p>
        <p className={settings.hint}>
          {item.source} • {TIME.format(item.updatedAt)}
        </p>
      </div>
      <Button size="sm" variant="ghost" autoFocus={wasEdited} onClick={() => setEditing(true)}>
        Edit
      </Button>
      <Button size="sm" variant="ghost" onClick={onDelete}>
        Delete
      </Button>
    </div>
  );
}

function MemoryEditor({ item, onClose }: { item: ProjectMemoryItem; onClose: () => void }) {
  const [{ text, category }, setDraft, empty] = useFormDraft<MemoryDraft>(formOf(item), kept => ({
    text: item.text,
    category: item.category ?? 'general',
    ...kept,
  }));
  const close = () => {
    empty();
    if (!hasFormDraft(formOf(item))) onClose();
  };
  const save = async () => {
    const note = await namingAccounts(item.projectId, text.trim(), true);
    await appStore.set(updateMemoryAction, { item, text: note, category: specific(category) ?? null });
    close();
    return '';
  };
  return (
    <SaveForm onSave={save} canSave={text.trim() !== ''}>
      <TextArea
        autoFocus
        aria-label="Memory item"
        value={text}
        onChange={({ target }) => setDraft({ text: target.value, category })}
        onKeyDown={saveByKey}
      />
      <div className={styles.editorEnd}>
        <CategorySelect value={category} onChange={category => setDraft({ text, category })} />
        <Button onClick={close}>Cancel</Button>
      </div>
    </SaveForm>
  );
}

function AddMemory({ projectId }: { projectId: string }) {
  const [{ text, category }, setDraft, empty] = useFormDraft<MemoryDraft>(`memory:${projectId}`, kept => ({
    text: '',
    category: 'general',
    ...kept,
  }));
  const add = async () => {
    const note = await namingAccounts(projectId, text.trim(), true);
    await appStore.set(addMemoryAction, { projectId, text: note, category: specific(category) });
    empty();
    return 'Added. Agents know it from their next turn on.';
  };
  return (
    <div className={settings.add}>
      <h3 className={settings.addTitle}>Add memory</h3>
      <SaveForm onSave={add} canSave={text.trim() !== ''} label="Add">
        <TextArea
          aria-label="New memory item"
          placeholder="High-signal note (e.g. login URL, known flaky flows, important pages)…"
          value={text}
          onChange={({ target }) => setDraft({ text: target.value, category })}
          onKeyDown={saveByKey}
        />
        <CategorySelect value={category} onChange={category => setDraft({ text, category })} />
      </SaveForm>
    </div>
  );
}

/** Enter alone begins a new line. */
function saveByKey(event: KeyboardEvent<HTMLTextAreaElement>): void {
  if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
  event.preventDefault();
  event.currentTarget.form?.requestSubmit();
}

/** Notes that are general carry no category. */
const specific = (category: MemoryCategory) => (category === 'general' ? undefined : category);

interface CategorySelectProps {
  value: MemoryCategory;
  onChange: (category: MemoryCategory) => void;
}

const CategorySelect = ({ value, onChange }: CategorySelectProps) => (
  <Select
    className={styles.choice}
    ariaLabel="Category"
    placeholder="Category"
    options={MEMORY_CATEGORY_CHOICES}
    value={value}
    onChange={onChange}
  />
);
