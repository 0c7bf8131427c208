/*
 * Shows what a card offers as numbered rows above the message box, where a click only chooses and
 * Submit acts. If the card also needs a sign-in method, that is asked first, and Next and Previous
 * move between the two questions. A plain offer starts folded in a small window. Closing is noted
 * in a shared atom under the card's id, while the chosen row and the current step live in this
 * component and end with it.
 */
import { appStore, useMediaQuery } from '@zorvanta/platform';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../../../kit/Button.tsx';
import { useCardChat } from '../../../parts/transcript/cardChat.ts';
import { AuthMethodQuestion, isAuthChoiceComplete } from './AuthMethodQuestion.tsx';
import { PanelFrame } from './PanelFrame.tsx';
import { SuggestionRow } from './SuggestionRow.tsx';
import styles from './SuggestionsPanel.module.css';
import { type ComposerSuggestions, closedSuggestionsAtom, type Suggestion } from './suggestions.ts';

/** There the card itself needs the room, also where only the text is large. */
const SMALL_WINDOW = '(width < 480px) or (height < 660px)';

/** What a card offers to do next. */
export function SuggestionsPanel(suggestions: ComposerSuggestions) {
  const { ownerId, items, authChoice, counter } = suggestions;
  // Both ways out of the panel, closing and submitting, lead the keyboard back to the message box.
  const { focusMessageBox } = useCardChat();
  // By its words: a card may offer more while the user is choosing.
  const [chosen, setChosen] = useState<string>();
  // Undefined until the user first presses Next or Previous, which the effect below needs to tell
  // a fresh panel from a step back.
  const [isAuthAnswered, setAuthAnswered] = useState<boolean>();
  const content = useRef<HTMLDivElement>(null);
  // The keyboard goes on at the first choice of the other question.
  useEffect(() => {
    // Skipped on the first render, or the panel would take the keyboard from the message box just
    // by appearing.
    if (isAuthAnswered !== undefined) content.current?.querySelector('button')?.focus();
  }, [isAuthAnswered]);
  const [isSubmitting, setSubmitting] = useState(false);
  const isAskingAuth = authChoice !== undefined && !isAuthAnswered;
  // Undefined when nothing is chosen or the chosen words are no longer offered; Submit is then
  // disabled.
  const item = items.find(({ label }) => label === chosen);
  // What belongs to a decision always shows.
  const isOffer = !authChoice && !counter;
  const isSmall = useMediaQuery(SMALL_WINDOW);
  // Once unfolded the list stays so, and its first row takes the focus, because the button that
  // had it is gone.
  const [isUnfolded, setIsUnfolded] = useState(false);

  // Stores whose suggestions were closed, not merely that some were, so those of another card
  // still appear. A `chat_redirect` row does the same: the user goes on in their own words.
  const close = () => {
    appStore.set(closedSuggestionsAtom, ownerId);
    focusMessageBox();
  };
  const submit = async ({ onClick }: Suggestion) => {
    setSubmitting(true);
    // This panel goes away, and the keyboard would begin at the top of the window.
    focusMessageBox();
    // The button must come free after a failure too, so that the user can submit the same choice
    // again.
    try {
      await onClick();
    } finally {
      setSubmitting(false);
    }
  };

  // A chosen row keeps the list open when the window shrinks; otherwise the choice and its Submit
  // button would both disappear.
  if (isOffer && isSmall && !isUnfolded && !item) {
    return (
      <PanelFrame
        title={titleOf(suggestions, false)}
        action={
          <Button size="sm" onClick={() => setIsUnfolded(true)}>
            Show {items.length} suggestions
          </Button>
        }
        closeLabel="Close suggestions"
        onClose={close}
      />
    );
  }
  return (
    <PanelFrame
      title={titleOf(suggestions, isAskingAuth)}
      detail={authChoice ? `Question ${isAskingAuth ? 1 : 2} of 2` : countOf(suggestions)}
      closeLabel="Close suggestions"
      onClose={close}
    >
      <div ref={content} className={styles.rows}>
        {isAskingAuth && <AuthMethodQuestion {...authChoice} />}
        {!isAskingAuth &&
          items.map(({ label, description, disabled, kind }, index) => (
            <SuggestionRow
              // biome-ignore lint/suspicious/noArrayIndexKey: models may suggest the same twice.
              key={index}
              index={index + 1}
              label={label}
              description={description}
              disabled={disabled}
              hideIndex={!authChoice && items.length === 1}
              active={label === chosen}
              autoFocus={isUnfolded && index === 0}
              onClick={kind === 'chat_redirect' ? close : () => setChosen(label)}
            />
          ))}
        <div className={styles.buttons}>
          {isAskingAuth ? (
            <Button
              size="sm"
              variant="primary"
              disabled={!isAuthChoiceComplete(authChoice.choice)}
              onClick={() => setAuthAnswered(true)}
            >
              Next
            </Button>
          ) : (
            <>
              {authChoice && (
                <Button size="sm" disabled={isSubmitting} onClick={() => setAuthAnswered(false)}>
                  Previous
                </Button>
              )}
              <Button
                size="sm"
                variant="primary"
                loading={isSubmitting}
                disabled={!item || item.disabled}
                onClick={() => item && submit(item)}
              >
                Submit
              </Button>
            </>
          )}
        </div>
      </div>
    </PanelFrame>
  );
}

/**
 * The sign-in steps have fixed titles that go before a card's own `headerLabel`. The folded panel
 * can pass false, as it never has an `authChoice`.
 */
function titleOf({ authChoice, headerLabel, counter }: ComposerSuggestions, isAskingAuth: boolean): string {
  if (isAskingAuth) return 'How should the agent test sign up?';
  if (authChoice) return 'Review and pick items to test above';
  return headerLabel ?? (counter ? 'Review and tick what should run' : 'What to test');
}

/**
 * Without a counter it gives undefined, and the frame shows no detail. With 2 of 4 ticked it reads
 * "Selected 2 / 4".
 */
const countOf = ({ counter }: ComposerSuggestions): string | undefined =>
  counter && `Selected ${counter.selected} / ${counter.total}`;
