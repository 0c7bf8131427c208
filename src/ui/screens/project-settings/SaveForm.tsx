import { appStore, hostFailureText, showToast } from '@zorvanta/platform';
import { type FormEvent, type ReactNode, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { useBriefly } from '../../kit/useBriefly.ts';
import styles from './settings.module.css';

interface SaveFormProps {
  /** Answers what is then said beside the button. What is thrown is said there as well, and nothing typed is lost. */
  onSave: () => Promise<string>;
  canSave: boolean;
  children: ReactNode;
  /** What the button says. */
  label?: string;
  /** One field, with the button beside it. */
  isLine?: boolean;
  testId?: string;
}

/** Something to fill in and save, with an answer where it was pressed. */
export function SaveForm({ onSave, canSave, children, label = 'Save', isLine, testId }: SaveFormProps) {
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string>();
  const [answer, showAnswer] = useBriefly<string>(4000);
  const form = useRef<HTMLFormElement>(null);

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (!canSave || isSaving) return;
    setSaving(true);
    setFailure(undefined);
    try {
      showAnswer(await onSave());
    } catch (error) {
      const text = hostFailureText(error);
      setFailure(text);
      // Whoever has left the page believes that it was saved.
      if (!form.current) {
        const message = `What you entered in the project settings was not saved: ${text}`;
        showToast(appStore, message, { kind: 'error', durationMs: 0 });
      }
    } finally {
      setSaving(false);
    }
  };
  return (
    <form
      ref={form}
      className={classNames(styles.form, isLine && styles.line)}
      onSubmit={save}
      onChange={() => setFailure(undefined)}
    >
      {children}
      <Button type="submit" data-testid={testId} loading={isSaving} disabled={!canSave}>
        {isSaving ? 'Saving...' : label}
      </Button>
      <span className={styles.answer}>
        <span role="status">{answer}</span>
        {failure && (
          <span role="alert" className={styles.failure}>
            {failure}
          </span>
        )}
      </span>
    </form>
  );
}
