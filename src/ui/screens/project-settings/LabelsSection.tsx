/*
 * Lists the labels of a project and lets the user rename, add and delete them. All three go
 * through store actions, and the rows are drawn from the shared list. LabelsSection owns the check
 * for taken names, which both renaming and adding use before anything is sent. Their failures
 * travel differently: a rename has no form around it and reports by toast, while adding throws to
 * its SaveForm.
 */
import {
  appStore,
  createLabelAction,
  deleteLabelAction,
  hostFailureText,
  LABEL_COLOURS,
  labelsAtom,
  loadLabelsAction,
  showToast,
  updateLabelAction,
} from '@zorvanta/platform';
import type { LabelRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Trash2 } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import { useFormDraft } from '../../parts/page/useFormDraft.ts';
import styles from './LabelsSection.module.css';
import { ListSection } from './ListSection.tsx';
import { SaveForm } from './SaveForm.tsx';
import settings from './settings.module.css';

const NAME_TAKEN = 'A label with this name already exists';

export function LabelsSection({ projectId }: { projectId: string }) {
  const labels = useAtomValue(labelsAtom)[projectId] ?? [];
  const [toDelete, setToDelete] = useState<LabelRecord>();
  // Ignores case, so "Bug" blocks a new "bug". When renaming, the label itself is left out, which
  // allows changing "Bug" to "bug". A new label passes no own record and is compared with all of
  // them.
  const isTaken = (name: string, own?: LabelRecord) =>
    labels.some(label => label.id !== own?.id && label.name.toLowerCase() === name.toLowerCase());
  const complain = (text: string) => showToast(appStore, text, { kind: 'error' });

  // Catches its own errors, as the caller doesn't wait for it. After a refusal the row shows the
  // old name again, because LabelName has already dropped the typed text.
  const rename = async (label: LabelRecord, name: string) => {
    if (isTaken(name, label)) return void complain(NAME_TAKEN);
    try {
      // The whole record is sent with the new name in it, so the colour stays.
      await appStore.set(updateLabelAction, { ...label, name });
    } catch (error) {
      complain(`Couldn't rename "${label.name}": ${hostFailureText(error)}`);
    }
  };
  return (
    <ListSection label="Labels" load={() => appStore.set(loadLabelsAction, projectId)} count={labels.length}>
      <p className={settings.hint}>Organize test plans with colored labels.</p>
      {labels.length === 0 ? (
        <p>No labels yet.</p>
      ) : (
        <ul className={styles.labels}>
          {labels.map(label => (
            <li key={label.id} style={{ '--label': label.color } as CSSProperties}>
              <span className={styles.dot} />
              <LabelName label={label} onRename={name => void rename(label, name)} />
              <IconButton label={`Delete label "${label.name}"`} size="sm" onClick={() => setToDelete(label)}>
                <Trash2 size={14} />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <AddLabel projectId={projectId} isTaken={isTaken} />
      {toDelete && (
        <DeletionDialog
          title="Delete label"
          onAccept={() => appStore.set(deleteLabelAction, { projectId, labelId: toDelete.id })}
          onClose={() => setToDelete(undefined)}
        >
          {`Delete label "${toDelete.name}"? It will be removed from all test plans.`}
        </DeletionDialog>
      )}
    </ListSection>
  );
}

/**
 * Undefined typed text means the name is shown as a button; any string, even an emptied one, means
 * it is being edited. Clearing the field therefore doesn't close it.
 */
function LabelName({ label: { name }, onRename }: { label: LabelRecord; onRename: (name: string) => void }) {
  const [typed, setTyped] = useState<string>();
  /** With the field goes the keyboard's place. */
  const [isLeftByKey, setLeftByKey] = useState(false);
  if (typed === undefined) {
    return (
      <button
        // biome-ignore lint/a11y/noAutofocus: the keyboard goes on from here.
        autoFocus={isLeftByKey}
        type="button"
        title="Rename"
        className={styles.name}
        onClick={() => {
          // Reset at each start of editing. If the user then leaves by clicking elsewhere, the
          // returning button doesn't pull the focus back.
          setLeftByKey(false);
          setTyped(name);
        }}
      >
        {name}
      </button>
    );
  }
  // Serves both leaving the field and Enter. Spaces around the name are cut, and an empty or
  // unchanged name counts as giving up: with "Bug" as the name, " Bug " sends nothing.
  const end = () => {
    const next = typed.trim();
    setTyped(undefined);
    if (next && next !== name) onRename(next);
  };
  return (
    <Input
      autoFocus
      aria-label="Label name"
      className={styles.field}
      value={typed}
      onChange={({ target }) => setTyped(target.value)}
      onBlur={end}
      onKeyDown={event => {
        // While an input method is composing text, Enter and Escape belong to it, so they must not
        // end the editing.
        if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
        // The same key press would go on to the button that takes its place.
        event.preventDefault();
        // Set before the field goes, so that the button replacing it is mounted with the focus.
        setLeftByKey(true);
        // Enter keeps the text by way of end; Escape discards it without a rename.
        if (event.key === 'Enter') end();
        else setTyped(undefined);
      }}
    />
  );
}

interface AddLabelProps {
  projectId: string;
  isTaken: (name: string) => boolean;
}

/**
 * The typed name is a draft kept under the project's id, so projects don't share it. The colour is
 * plain state: it stays selected after an addition and starts at the first one when the section is
 * mounted.
 */
function AddLabel({ projectId, isTaken }: AddLabelProps) {
  const [{ typed }, setDraft, empty] = useFormDraft(`label:${projectId}`, (kept: { typed?: string }) => ({
    typed: '',
    ...kept,
  }));
  const [color, setColor] = useState<string>(LABEL_COLOURS[0].colour);
  const name = typed.trim();
  const add = async () => {
    // Checked on the trimmed name, the same one that is sent.
    if (isTaken(name)) throw new Error(NAME_TAKEN);
    await appStore.set(createLabelAction, { projectId, name, color });
    // Emptied only after the label is stored, so a failed attempt leaves the name in the field.
    empty();
    return `"${name}" added`;
  };
  return (
    <div className={settings.add}>
      <h3 className={settings.addTitle}>Add label</h3>
      <SaveForm isLine onSave={add} canSave={name !== ''} label="Add">
        <Input
          aria-label="New label"
          placeholder="Label name"
          value={typed}
          onChange={({ target }) => setDraft({ typed: target.value })}
        />
        <fieldset className={styles.colours}>
          <legend className={styles.legend}>Color</legend>
          {LABEL_COLOURS.map(({ name: colourName, colour }) => (
            <input
              key={colour}
              type="radio"
              name="label-colour"
              aria-label={colourName}
              title={colourName}
              className={styles.colour}
              style={{ '--label': colour } as CSSProperties}
              checked={colour === color}
              onChange={() => setColor(colour)}
            />
          ))}
        </fieldset>
      </SaveForm>
    </div>
  );
}
