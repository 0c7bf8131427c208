/*
 * Lets the user choose a model and tells which ones lack a key. It holds no state: the value is
 * split into provider and name, the options are built from the catalogue plus what the present
 * value needs, and changes go out through onChange as a whole id. For an OpenAI model a text field
 * joins the list and edits the name part alone. If the chosen model has no key, a line below names
 * the one that answers meanwhile.
 */
import { getDesktopApi, llmAccessAtom } from '@zorvanta/platform';
import {
  DEFAULT_OPENAI_COMPATIBLE_MODEL,
  downgradeUnusableByokModel,
  MODEL_CATALOGUE,
  parseModelId,
  providerDisplayName,
} from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Input } from '../../kit/Input.tsx';
import { Select, type SelectOption } from '../../kit/Select.tsx';
import styles from './ModelPicker.module.css';
import { providerModelsUsable } from './modelProviders.ts';

export interface ModelPickerProps {
  /** "provider:model name" */
  value: string;
  /**
   * Gets "openai:" with nothing after it while the name field is empty, so a caller that saves at
   * once must cope with that.
   */
  onChange: (modelId: string) => void;
  disabled?: boolean;
}

export function ModelPicker({ value, onChange, disabled }: ModelPickerProps) {
  const access = useAtomValue(llmAccessAtom);
  const { provider: chosenProvider, modelName } = parseModelId(value);
  const isOpenai = chosenProvider === 'openai';
  // A model without a key stays on offer, and the description just says what it needs.
  const describe = (provider: string) =>
    providerModelsUsable(provider, access) ? undefined : `Requires ${providerDisplayName(provider)} API key`;

  const options: SelectOption[] = MODEL_CATALOGUE.map(({ id, provider, label }) => ({
    value: id,
    label,
    description: describe(provider),
  }));
  // A chosen OpenAI model brings this entry along even without a desktop or a key, since the
  // select shows this option for it.
  if (isOpenai || (getDesktopApi() && providerModelsUsable('openai', access))) {
    options.push({
      // Whatever its name: a select whose chosen option changes goes back to the one it began with.
      value: DEFAULT_OPENAI_COMPATIBLE_MODEL,
      label: 'OpenAI-compatible (BYOK)',
      description: describe('openai'),
    });
  }

  // With "google:gemini-3-flash-preview" as the value and no such id in the catalogue, the select
  // would have no option to show. OpenAI names are left out, as the entry above stands for them.
  if (!isOpenai && !options.some(option => option.value === value)) {
    // Chosen before the list changed, and still in use.
    options.push({ value, label: modelName, description: describe(chosenProvider) });
  }

  // The same id comes back when the chosen model can answer, and then the line at the bottom is
  // not drawn.
  const answering = downgradeUnusableByokModel(value, access.providerKeys ?? {});
  return (
    <div className={styles.picker}>
      <Select
        ariaLabel="AI Model"
        placeholder="Select model..."
        testId="model-picker-select"
        options={options}
        value={isOpenai ? DEFAULT_OPENAI_COMPATIBLE_MODEL : value}
        onChange={onChange}
        disabled={disabled}
      />
      {isOpenai && (
        <Input
          aria-label="OpenAI model name"
          placeholder="Model name (e.g. gpt-5.4)"
          data-testid="openai-model-name-input"
          spellCheck={false}
          value={modelName}
          disabled={disabled}
          onChange={event => onChange(`openai:${event.target.value.trim()}`)}
        />
      )}
      {answering !== value && (
        <p className={styles.answering}>It has no key yet. Until then, {nameOf(answering)} answers.</p>
      )}
    </div>
  );
}

/**
 * An id outside the catalogue has no label, so its bare name is shown: "openai:own/model:7b"
 * becomes "own/model:7b".
 */
const nameOf = (modelId: string): string =>
  MODEL_CATALOGUE.find(({ id }) => id === modelId)?.label ?? parseModelId(modelId).modelName;
