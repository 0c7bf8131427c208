/*
 * Lets the user search a project's labels, tick them, and, unless it serves as a filter, create
 * and delete them. Until the first click there is only the trigger; after it a second component
 * takes over with the popover, the atoms and the requests. The labels come from a shared atom that
 * is loaded again at each opening. The selection belongs to the parent, which gets an edit to
 * apply rather than a finished list.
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
} from '@zorvanta/platform';
import type { LabelRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Tag, Trash2 } from 'lucide-react';
import {
  type ComponentProps,
  type CSSProperties,
  cloneElement,
  type ReactElement,
  useEffect,
  useState,
} from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { Popover } from '../../kit/Popover.tsx';
import { QuestionDialog } from '../../kit/QuestionDialog.tsx';
import { Checkbox } from '../../kit/Toggles.tsx';
import styles from './LabelPicker.module.css';

/**
 * One shared array, so a project whose labels are not known yet gets the same value at each
 * rendering.
 */
const NO_LABELS: LabelRecord[] = [];

export interface LabelPickerProps {
  projectId: string;
  selectedLabelIds: readonly string[];
  /** Gets what to do with the labels that are chosen by then: they may have changed since they were drawn. */
  onChange: (edit: (labelIds: readonly string[]) => string[]) => void;
  /** In place of the small one. */
  trigger?: ReactElement<ComponentProps<'button'>>;
  /** They choose what is shown, and stay as they are. */
  isFilter?: boolean;
}

/** Chooses among the labels of a project, makes new ones and deletes old ones. */
export function LabelPicker(props: LabelPickerProps) {
  // Goes to true once and never back: closing the popover leaves the full picker in place. Until
  // then the trigger's own onClick, if it has one, is replaced by the one that sets this.
  const [isWanted, setIsWanted] = useState(false);
  const {
    trigger = (
      <IconButton label="Edit labels">
        <Tag size={16} />
      </IconButton>
    ),
  } = props;
  // A long list has hundreds, of which hardly one is opened.
  return isWanted ? (
    <WantedPicker {...props} trigger={trigger} />
  ) : (
    cloneElement(trigger, { onClick: () => setIsWanted(true), 'aria-haspopup': 'dialog' })
  );
}

/**
 * Drawn from the first click on. The trigger is required here because the default has been filled
 * in already.
 */
function WantedPicker(props: LabelPickerProps & Required<Pick<LabelPickerProps, 'trigger'>>) {
  const { projectId, selectedLabelIds, onChange, trigger, isFilter = false } = props;
  const labels = useAtomValue(labelsAtom)[projectId] ?? NO_LABELS;
  // Starts open, because the click that brought this component up was meant to open it.
  const [isOpen, setIsOpen] = useState(true);
  const [search, setSearch] = useState('');
  // The label that the user is being asked about; the question is drawn as long as it is set.
  const [toDelete, setToDelete] = useState<LabelRecord>();
  // Trimmed once for searching, comparing and creating, so blanks around a name never become part
  // of a label.
  const name = search.trim();
  const isSought = (label: LabelRecord) => label.name.toLowerCase().includes(name.toLowerCase());
  // Case is ignored: with a label "Smoke" in the project, typing "smoke" finds it and offers
  // nothing to create. A filter never creates.
  const isNew =
    !isFilter && name !== '' && !labels.some(label => label.name.toLowerCase() === name.toLowerCase());

  // Opening and closing both clear the search, so the whole list is there the next time.
  const open = (next: boolean) => {
    setIsOpen(next);
    setSearch('');
  };
  // Runs again whenever isOpen changes, but loads only when it has become true, or when the
  // project changes while it is open.
  useEffect(() => {
    // Without an answer the known ones stay.
    if (isOpen) appStore.set(loadLabelsAction, projectId).catch(() => {});
  }, [isOpen, projectId]);
  // The id is taken out first and then put at the end if chosen, so it cannot stand there twice.
  // From a and b, ticking a gives b and a; unticking it gives b.
  const toggle = (id: string, isChosen: boolean) =>
    onChange(labelIds => [...labelIds.filter(each => each !== id), ...(isChosen ? [id] : [])]);
  // The colour is missing when the label is made with Enter instead of a click on a colour.
  const create = async (color?: string) => {
    try {
      const { id } = await appStore.set(createLabelAction, { projectId, name, color });
      // A new label is chosen right away. This needs the id from the answer, so it cannot happen
      // before the request has ended.
      toggle(id, true);
      // Cleared only after success: when creating fails, the name stays in the field and can be
      // tried again.
      setSearch('');
    } catch (error) {
      showToast(appStore, `Couldn't create "${name}": ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  // The label's name is renamed here because name already means what was typed in the search.
  const remove = async ({ id, name: deleted }: LabelRecord) => {
    try {
      // Comes before the selection is touched, so a label that could not be deleted stays chosen.
      await appStore.set(deleteLabelAction, { projectId, labelId: id });
      if (selectedLabelIds.includes(id)) toggle(id, false);
    } catch (error) {
      showToast(appStore, `Couldn't delete "${deleted}": ${hostFailureText(error)}`, { kind: 'error' });
    }
  };

  return (
    <>
      <Popover ariaLabel="Labels" align="end" open={isOpen} onOpenChange={open} trigger={trigger}>
        <div className={styles.picker}>
          <Input
            autoFocus
            aria-label={isFilter ? 'Search label' : 'Search or create label'}
            placeholder={isFilter ? 'Search label...' : 'Search or create label...'}
            value={search}
            onChange={event => setSearch(event.target.value)}
            onKeyDown={event => {
              // An Enter that confirms a composed character, as in Japanese input, must not create
              // the label. Without a new name the key does nothing here.
              if (event.key === 'Enter' && isNew && !event.nativeEvent.isComposing) void create();
            }}
          />
          <ul className={styles.labels}>
            {labels.filter(isSought).map(label => (
              <li key={label.id} style={{ '--label': label.color } as CSSProperties}>
                <Checkbox
                  checked={selectedLabelIds.includes(label.id)}
                  onChange={isChosen => toggle(label.id, isChosen)}
                  label={
                    <span className={styles.label}>
                      <span className={styles.dot} />
                      <span className={styles.name}>{label.name}</span>
                    </span>
                  }
                />
                {!isFilter && (
                  <IconButton
                    size="sm"
                    label={`Delete label "${label.name}"`}
                    className={styles.delete}
                    onClick={() => {
                      // It would lie above the question.
                      open(false);
                      // Kept outside the popover's content, so the question can be drawn after the
                      // popover has closed.
                      setToDelete(label);
                    }}
                  >
                    <Trash2 size={14} />
                  </IconButton>
                )}
              </li>
            ))}
          </ul>
          {labels.length === 0 && !isNew && <p className={styles.none}>No labels yet</p>}
          {isNew && (
            <div className={styles.create}>
              <p>Pick a color for “{name}”</p>
              <div className={styles.colours}>
                {LABEL_COLOURS.map(({ name: colourName, colour }) => (
                  <button
                    key={colour}
                    type="button"
                    title={colourName}
                    className={styles.colour}
                    style={{ '--label': colour } as CSSProperties}
                    onClick={() => void create(colour)}
                  />
                ))}
              </div>
            </div>
          )}
        </div>
      </Popover>
      {toDelete && (
        <QuestionDialog
          title="Delete label"
          text={`Delete label "${toDelete.name}"? It will be removed from all test plans.`}
          accept="Delete"
          isDangerous
          onAnswer={accepted => {
            // The deletion goes on by itself and reports its own failure, so the question need not
            // wait for it.
            if (accepted) void remove(toDelete);
            // Either answer takes the question away.
            setToDelete(undefined);
          }}
        />
      )}
    </>
  );
}
