import type { TestedArea } from '@zorvanta/engine-core';
import { ArrowRight, Check, Copy } from 'lucide-react';
import { useState } from 'react';
import { Button, IconButton } from '../../../../kit/Button.tsx';
import { bindShortWords } from '../../../../kit/bindShortWords.ts';
import { classNames } from '../../../../kit/classNames.ts';
import { useCopy } from '../../../../kit/useCopy.ts';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import { CollapseToggle } from './CollapseToggle.tsx';
import { numbered } from './issueText.ts';
import type { SavedPlan } from './savedPlans.ts';
import styles from './TestedAreaRow.module.css';

const SHOWN_AT_FIRST = 3;

interface TestedAreaRowProps {
  /** Counted from 1. */
  number: number;
  /** Names it in the whole transcript. */
  place: string;
  area: TestedArea;
  plan: SavedPlan;
  onSave: () => Promise<void>;
  onOpen: () => void;
}

/** What was done in one area, to be kept as a test plan. */
export function TestedAreaRow({ number, place, area, plan, onSave, onOpen }: TestedAreaRowProps) {
  const {
    name,
    // By this the sidebar lists it once it is saved.
    draft_title: title = name,
    draft_steps: steps = [],
    coverage_not_tested: notTested = [],
  } = area;
  const { opened, toggle } = useTranscript();
  const [isSaving, setIsSaving] = useState(false);
  const { isCopied, copy } = useCopy(numbered(steps.map(({ text }) => text)));
  const isLong = steps.length > SHOWN_AT_FIRST;
  const isWhole = opened.has(place) || !isLong;
  // With the button goes the keyboard's place, and "Open" takes it over.
  const [isInUse, setIsInUse] = useState(false);
  const save = async () => {
    setIsInUse(true);
    setIsSaving(true);
    await onSave();
    setIsSaving(false);
  };
  return (
    <li className={classNames(styles.row, isLong && styles.foldable)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button below does it for the keyboard. */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same. */}
      <div
        className={styles.content}
        onClick={() => {
          if (isLong && getSelection()?.isCollapsed !== false) toggle(place);
        }}
      >
        <h4 className={styles.name}>
          {number}. {bindShortWords(title)}{' '}
          <span className={styles.count}>
            {steps.length} {steps.length === 1 ? 'step' : 'steps'}
          </span>
        </h4>
        <ol className={styles.steps}>
          {(isWhole ? steps : steps.slice(0, SHOWN_AT_FIRST)).map(({ text, type }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the steps never change.
            <li key={index} className={classNames(type.startsWith('verify') && styles.check)}>
              {bindShortWords(text)}
            </li>
          ))}
        </ol>
        {notTested.length > 0 && <p className={styles.gaps}>Not tested: {notTested.join(', ')}</p>}
      </div>
      <div className={styles.actions}>
        {isLong && <CollapseToggle of="steps" place={place} />}
        <IconButton size="sm" label={isCopied ? 'Copied' : 'Copy steps'} onClick={copy}>
          {isCopied ? <Check size={14} /> : <Copy size={14} />}
        </IconButton>
        {plan === 'saved' ? (
          <>
            {/* Not where "Save" was, or a double click would go there. */}
            <Button size="sm" variant="ghost" className={styles.end} autoFocus={isInUse} onClick={onOpen}>
              Open
              <ArrowRight size={14} />
            </Button>
            <span className={styles.saved}>
              <Check size={14} />
              Saved
            </span>
          </>
        ) : (
          <Button size="sm" className={styles.end} loading={isSaving} onClick={save}>
            {isSaving ? 'Saving…' : plan === 'gone' ? 'Save again' : 'Save test plan'}
          </Button>
        )}
      </div>
    </li>
  );
}
