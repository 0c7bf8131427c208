/*
 * Draws the part of a question that takes the answer: a lone text field for a free reply,
 * otherwise a row for each option, with a field below a chosen free_text one. No state is kept
 * here; clicks go out through onUse, typing through onType, and what is shown follows from the
 * answer passed in. Single choice behaves as a radio group with one tab stop and arrow keys,
 * multiple choice as checkboxes that are each reached with Tab.
 */
import { Check } from 'lucide-react';
import { Fragment, type KeyboardEvent } from 'react';
import { TextArea } from '../../../../kit/Input.tsx';
import { keyNames } from '../../../../kit/keyNames.ts';
import { SuggestionRow } from '../../panels/SuggestionRow.tsx';
import type { QuestionAnswer } from './answers.ts';
import styles from './QuestionBlock.module.css';
import { isFreeReply, type Question, type QuestionOption } from './questions.ts';

export interface QuestionAnswersProps {
  question: Question;
  answer: QuestionAnswer;
  /** Id of the element with the question. */
  labelledBy: string;
  onUse: (option: QuestionOption) => void;
  onType: (text: string) => void;
  /** Ctrl+Enter. */
  onDone: () => void;
}

/** The text field or the options with which one question is answered. */
export function QuestionAnswers(props: QuestionAnswersProps) {
  const { question, answer, labelledBy, onUse } = props;
  const { options, multiSelect } = question;
  const isChosen = ({ id }: QuestionOption) => answer.optionIds.includes(id);
  if (isFreeReply(question)) {
    // The cast relies on a free reply having an option. Its label serves as the placeholder and
    // its hint stands above the field.
    const [{ label, hint }] = options as [QuestionOption];
    return (
      <>
        {hint && <p className={styles.hint}>{hint}</p>}
        <ReplyField {...props} placeholder={label} />
      </>
    );
  }
  // The first chosen option, or the first of all while none is chosen, so that Tab can still enter
  // the group. With A, B and C unanswered, A gets tabIndex 0 and the others -1.
  const tabStop = options.find(isChosen) ?? options[0];
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have a name.
    <div role={multiSelect ? 'group' : 'radiogroup'} aria-labelledby={labelledBy} className={styles.options}>
      {options.map(option => (
        <Fragment key={option.id}>
          <SuggestionRow
            index={option.id}
            label={option.label || 'Other'}
            description={option.hint}
            active={isChosen(option)}
            onClick={() => onUse(option)}
            onKeyDown={multiSelect ? undefined : moveFocus}
            {...(option.kind === 'chat_redirect'
              ? { 'aria-pressed': undefined }
              : {
                  role: multiSelect ? 'checkbox' : 'radio',
                  'aria-checked': isChosen(option),
                  // The others are reached with the arrow keys.
                  tabIndex: multiSelect || option === tabStop ? 0 : -1,
                })}
          >
            {option.kind === 'credentials_modal' && isChosen(option) && answer.credentialsSaved && (
              <span className={styles.saved}>
                <Check size={14} /> Credential saved — click again to edit
              </span>
            )}
          </SuggestionRow>
          {option.kind === 'free_text' && isChosen(option) && <ReplyField {...props} />}
        </Fragment>
      ))}
    </div>
  );
}

function ReplyField({
  answer,
  labelledBy,
  onType,
  onDone,
  placeholder,
}: QuestionAnswersProps & { placeholder?: string }) {
  return (
    <TextArea
      ref={goToEnd}
      aria-labelledby={labelledBy}
      className={styles.reply}
      placeholder={
        placeholder || `Type your reply (verification link, code, …). ${keyNames('Mod+Enter')} to send.`
      }
      value={answer.otherText ?? ''}
      onChange={event => onType(event.target.value)}
      onKeyDown={event => {
        // Enter alone falls through and starts a new line; only with Ctrl or Cmd does it finish
        // the answer.
        if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
        event.preventDefault();
        onDone();
      }}
    />
  );
}

/** Whoever comes back to a half-written reply goes on writing. */
const goToEnd = (field: HTMLTextAreaElement | null): void => {
  // Kept outside the component so that the ref callback stays the same function. React would call
  // an inline one again on each render, and the caret would jump to the end while the user types
  // in the middle. On unmount the field is null.
  field?.setSelectionRange(field.value.length, field.value.length);
};

const STEPS: Partial<Record<string, number>> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/** Without choosing: an option may open a dialog. */
function moveFocus(event: KeyboardEvent<HTMLButtonElement>): void {
  // Undefined for keys other than the arrows, which then keep their usual effect, such as Space
  // pressing the button.
  const step = STEPS[event.key];
  const rows = [...(event.currentTarget.parentElement?.querySelectorAll('button') ?? [])];
  const place = rows.indexOf(event.currentTarget);
  if (!step) return;
  event.preventDefault();
  // Wraps around at both ends. With three rows, down from the last gives 3 % 3 = 0, the first; up
  // from the first gives -1 % 3 = -1, which at() reads as the last.
  rows.at((place + step) % rows.length)?.focus();
}
