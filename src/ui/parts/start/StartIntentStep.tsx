/*
 * Lets the user choose how to start on the target site: with a task of their own, or with
 * discovery. The first option only opens a form, and its submission starts the project; the second
 * starts at once. The parent owns the task text, the progress and the failure, while this
 * component remembers just whether the form is open and moves the keyboard focus.
 */
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CARD_SURFACE } from '../../kit/Card.tsx';
import { classNames } from '../../kit/classNames.ts';
import { TextArea } from '../../kit/Input.tsx';
import { keyNames } from '../../kit/keyNames.ts';
import { Notice } from '../../kit/Notice.tsx';
import { shownHost } from '../project/siteAddress.ts';
import type { StartMode } from './createStartProject.ts';
import styles from './start.module.css';
import { START_PAGE_TEXTS } from './startPageTexts.ts';
import type { Target } from './targetUrl.ts';

interface StartIntentStepProps {
  target: Target;
  task: string;
  /**
   * Gets the text untrimmed at every change. As the parent holds it, the text can outlive this
   * step.
   */
  onTaskChange: (task: string) => void;
  /**
   * Disables both options, the task field and the way back, so that no second start or change of
   * target comes in between.
   */
  isCreating: boolean;
  /** Why the last try made no project. */
  failure?: string;
  /**
   * The message comes with 'specificTask' only, trimmed and not empty; discovery passes none.
   */
  onStart: (mode: StartMode, initialMessage?: string) => void;
  onBack: () => void;
}

export function StartIntentStep({
  target,
  task,
  onTaskChange,
  isCreating,
  failure,
  onStart,
  onBack,
}: StartIntentStepProps) {
  const [isSpecific, setSpecific] = useState(false);
  const heading = useRef<HTMLHeadingElement>(null);
  const taskField = useRef<HTMLTextAreaElement>(null);

  // The button that led here is gone, and the keyboard would begin at the top of the window.
  useEffect(() => heading.current?.focus(), []);
  // The field exists only once the form has been rendered, so focus has to wait for the effect.
  useEffect(() => {
    if (isSpecific) taskField.current?.focus();
  }, [isSpecific]);

  // Serves both the form and the keyboard shortcut. Preventing the default keeps the browser from
  // loading the page anew on a form submission.
  const submit = (event: FormEvent | KeyboardEvent) => {
    event.preventDefault();
    const message = task.trim();
    // The submit button is disabled for a blank task, but the shortcut gets here all the same: "
    // " trims to an empty string, and the focus goes back to the field instead of starting.
    if (message) onStart('specificTask', message);
    else taskField.current?.focus();
  };

  return (
    <div className={styles.step}>
      <div>
        <h1 ref={heading} tabIndex={-1} className={styles.heading}>
          {START_PAGE_TEXTS.intentHeading}
        </h1>
        <p className={styles.domain}>
          on <span>{shownHost(target.url)}</span>
          {target.signIn && (
            <>
              , signed in as <span>{target.signIn.username}</span>
            </>
          )}
        </p>
      </div>
      {failure && (
        <Notice tone="danger" title="The project could not be created">
          {failure}
        </Notice>
      )}
      <div className={styles.options}>
        <IntentOptionButton
          {...START_PAGE_TEXTS.primary}
          testId="intent-specific-task-btn"
          selected={isSpecific}
          disabled={isCreating}
          onClick={() => {
            setSpecific(true);
            // Matters from the second click on: the state is true already, so the effect does not
            // run again. At the first click there is no field yet and this does nothing.
            taskField.current?.focus();
          }}
        >
          {isSpecific && (
            <form onSubmit={submit} className={styles.task}>
              <TextArea
                ref={taskField}
                aria-label="Task"
                placeholder={START_PAGE_TEXTS.textareaLabel}
                data-testid="intent-task-input"
                disabled={isCreating}
                value={task}
                onChange={event => onTaskChange(event.target.value)}
                onKeyDown={event => {
                  // Enter alone keeps its usual meaning in a text area, a new line.
                  if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) submit(event);
                }}
              />
              <Button
                type="submit"
                variant="primary"
                title={keyNames('Mod+Enter')}
                data-testid="intent-submit-task-btn"
                loading={isCreating}
                disabled={!task.trim()}
              >
                {isCreating ? 'Creating…' : START_PAGE_TEXTS.submit}
              </Button>
            </form>
          )}
        </IntentOptionButton>
        <IntentOptionButton
          {...START_PAGE_TEXTS.secondary}
          testId="intent-discovery-btn"
          loading={isCreating && !isSpecific}
          disabled={isCreating}
          onClick={() => onStart('discovery')}
        />
      </div>
      <button
        type="button"
        className={styles.quietLink}
        data-testid="intent-back-btn"
        disabled={isCreating}
        onClick={onBack}
      >
        {START_PAGE_TEXTS.backLink}
      </button>
    </div>
  );
}

interface IntentOptionButtonProps {
  testId: string;
  title: string;
  caption: string;
  /** Only for an option that opens what stands in it. */
  selected?: boolean;
  disabled: boolean;
  loading?: boolean;
  onClick: () => void;
  children?: ReactNode;
}

/**
 * A card with a button and, below it, whatever the option opens. Without `selected`, aria-expanded
 * is left out altogether, so an option that opens nothing is not announced as collapsed.
 */
function IntentOptionButton({
  testId,
  title,
  caption,
  selected,
  disabled,
  loading = false,
  onClick,
  children,
}: IntentOptionButtonProps) {
  // The children stand beside the button and not in it: HTML allows no form or text field inside a
  // button, and clicks in the field would count as clicks on the option.
  return (
    <div className={classNames(CARD_SURFACE, styles.option)} data-selected={selected || undefined}>
      <button
        type="button"
        className={styles.optionButton}
        data-testid={testId}
        aria-expanded={selected}
        disabled={disabled}
        onClick={onClick}
      >
        <span className={styles.optionTitle}>{loading ? 'Creating…' : title}</span>
        <span className={styles.caption}>{caption}</span>
      </button>
      {children}
    </div>
  );
}
