/*
 * Edits the steps of a plan as plain text and hands the result to `onSave`. Each change is written
 * to `planDraftsAtom` under the plan's id, and the text area reads it back from there, so the
 * component holds no copy of its own. A draft carries `text` and also `from`, the text it was
 * begun with, which tells whether anything was changed. Saving and cancelling both end in `close`,
 * which drops the draft before it calls `onClose`; a refused save leaves the draft alone.
 */
import { appStore, hostFailureText, type PlanDraft, planDraftsAtom, trackEvent } from '@zorvanta/platform';
import type { ProjectFileRecord, TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import {
  type ReactNode,
  type Ref,
  type SyntheticEvent,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { Button } from '../../kit/Button.tsx';
import { TextArea } from '../../kit/Input.tsx';
import { FileTaggedText } from '../composer/FileTagChip.tsx';
import { useFileTagTextarea } from '../composer/useFileTagTextarea.tsx';
import { ArrowReadings } from './ArrowReadings.tsx';
import { ChangedMeanwhile } from './ChangedMeanwhile.tsx';
import { matchEditedSteps } from './editedSteps.ts';
import styles from './StepsEditor.module.css';
import { insertedText, renderStepsText } from './stepsText.ts';

const EXAMPLE = `1. Navigate to https://example.com
2. Click Submit button
3. Verify form submitted
   • Success message appears
   ○ Page title updates`;

export interface OpenEditor {
  /** False when nothing could be saved, and the user has been told why. */
  save: () => Promise<boolean>;
}

interface StepsEditorProps {
  /** For whoever needs the plan as it is written here. */
  ref?: Ref<OpenEditor>;
  /** Stands beside the buttons. */
  heading: ReactNode;
  plan: TestPlanRecord;
  projectFiles?: readonly ProjectFileRecord[];
  /** When it rejects, the text stays. */
  onSave: (draft: PlanDraft) => Promise<void>;
  onClose: () => void;
}

/** A plan as text. What is written and not saved is still there after a restart. */
export function StepsEditor({ ref, heading, plan, projectFiles = [], onSave, onClose }: StepsEditorProps) {
  const { id, steps } = plan;
  // Rendered once, when the editor opens. If `steps` change later, the text under the user's hands
  // does not.
  const [opened] = useState(() => renderStepsText(steps));
  // Without a draft, `text` and `from` are equal, which `save` takes as nothing to send.
  const { text, from } = useAtomValue(planDraftsAtom)[id] ?? { text: opened, from: opened };
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const errorId = useId();
  const textAreaRef = useRef<HTMLTextAreaElement>(null);

  const change = (next: string) => {
    setError('');
    // `from` is passed on unchanged with each edit. Replacing it with the new text would make
    // every draft look unedited.
    appStore.set(planDraftsAtom, drafts => ({ ...drafts, [id]: { text: next, from } }));
  };
  const picker = useFileTagTextarea({ value: text, onChange: change, files: projectFiles, textAreaRef });
  const insert = (event: SyntheticEvent<HTMLTextAreaElement>, added: string) => {
    const { value, selectionStart, selectionEnd } = event.currentTarget;
    // The new text is worked out from what stands before and after the selection, since the
    // selection is what it replaces.
    const written = insertedText(added, value.slice(0, selectionStart), value.slice(selectionEnd));
    // Nothing to adapt, so the browser's own handling of the key or paste goes ahead.
    if (written === added) return;
    event.preventDefault();
    // Unlike a new value, it can be undone.
    document.execCommand('insertText', false, written);
  };
  const close = () => {
    // Takes out this plan's entry only; drafts of other plans live in the same atom.
    appStore.set(planDraftsAtom, ({ [id]: _done, ...others }) => others);
    onClose();
  };

  // Returns false so that `save` can show the reason and answer its caller in one statement.
  const refuse = (reason: string) => {
    setError(reason);
    return false;
  };
  const save = async () => {
    const edited = matchEditedSteps(text, steps);
    // Checked before `isSaving` is set, so the text stays editable after this refusal.
    if (edited.length === 0)
      return refuse('A plan needs at least one step. "Cancel" brings back the old ones.');
    setSaving(true);
    try {
      // Unchanged text skips `onSave` but still counts as a successful save: the event is sent and
      // the editor closes.
      if (text !== from) await onSave({ text, from });
    } catch (cause) {
      // Reset on failure only. After a success the text stays read-only until the owner removes
      // the editor.
      setSaving(false);
      return refuse(`Nothing was saved: ${hostFailureText(cause)}`);
    }
    const counts = { step_count_before: steps.length, step_count_after: edited.length };
    trackEvent('test_plan_edit_saved', '', { test_plan_id: id, ...counts });
    close();
    return true;
  };
  // Without a dependency list the handle is renewed on each render, so a caller's `save` sees the
  // current text and not that of the first render.
  useImperativeHandle(ref, () => ({ save }));

  return (
    <div className={styles.editor}>
      {/* Above the text: the end of a long plan lies below the window. */}
      <div className={styles.head}>
        {heading}
        <Button size="sm" disabled={isSaving} onClick={close}>
          Cancel
        </Button>
        <Button size="sm" variant="primary" loading={isSaving} onClick={save}>
          Save
        </Button>
      </div>
      {error && (
        <p id={errorId} role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <p className={styles.hint}>
        A number begins a step. Below it, <code>•</code> or <code>-</code> begins what must be true,{' '}
        <code>○</code> what only warns, <code>→</code> an exact value, and <code>File:</code> what the step
        uploads. In quotation marks, an arrow is text.
      </p>
      <ChangedMeanwhile draft={{ text, from }} steps={steps} />
      <ArrowReadings text={text} steps={steps} />
      {picker.menu}
      <TextArea
        ref={textAreaRef}
        autoFocus
        aria-label="Steps"
        aria-describedby={error ? errorId : undefined}
        {...picker.aria}
        error={Boolean(error)}
        className={styles.text}
        placeholder={EXAMPLE}
        spellCheck={false}
        readOnly={isSaving}
        value={text}
        onChange={picker.handleChange}
        onKeyDown={event => {
          // During composition, as with Japanese input, Enter confirms the characters and must not
          // break the line.
          const isLineBreak = event.key === 'Enter' && !event.nativeEvent.isComposing;
          // The picker is asked first. A key it reports as handled inserts no line break.
          if (!picker.handleKeyDown(event) && isLineBreak) insert(event, '\n');
        }}
        onPaste={event => insert(event, event.clipboardData.getData('text/plain'))}
        onBlur={picker.close}
      />
      <FileTaggedText text={text} files={projectFiles} />
    </div>
  );
}
