import {
  defaultProjectSessionConfig,
  getDesktopApi,
  hostFailureText,
  type AgentSettings as Settings,
  saveAgentSettings,
} from '@zorvanta/platform';
import {
  DEFAULT_MODEL,
  type LayoutPreset,
  type MobileAgentMode,
  type SessionConfig,
  screenOf,
} from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Input } from '../../kit/Input.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { Select } from '../../kit/Select.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { ModelPicker } from '../../parts/account/ModelPicker.tsx';
import { useFormDraft } from '../../parts/page/useFormDraft.ts';
import {
  DEFAULT_VIEWPORT_PRESET,
  VIEWPORT_PRESETS,
  viewportLabel,
} from '../../parts/project/viewportPresets.ts';
import { SaveForm } from './SaveForm.tsx';
import styles from './settings.module.css';

const DEFAULT_MAX_ACTIONS = '300';

/** The settings as they stand in the form. */
interface Choices {
  model: string;
  layoutPreset: LayoutPreset;
  browserMode: 'headless' | 'headed';
  persistProfile: 'on' | 'off';
  agentMode: MobileAgentMode;
  maxActions: string;
}

function choicesOf(config: SessionConfig): Choices {
  return {
    model: config.model?.trim() || DEFAULT_MODEL,
    layoutPreset: config.layoutPreset ?? DEFAULT_VIEWPORT_PRESET,
    browserMode: config.headless === false ? 'headed' : 'headless',
    persistProfile: config.persistBrowserProfile === false ? 'off' : 'on',
    agentMode: config.mobileConfig?.mobileAgentMode ?? 'vision',
    maxActions: String(config.maxIterationsPerTurn ?? DEFAULT_MAX_ACTIONS),
  };
}

/** How each of them is stored. */
const STORED_AS: { [Name in keyof Choices]: (choice: Choices[Name]) => Partial<Settings> } = {
  model: model => ({ model }),
  layoutPreset: preset => ({ screen: screenOf(preset) }),
  browserMode: mode => ({ headless: mode === 'headless' }),
  persistProfile: choice => ({ persistBrowserProfile: choice === 'on' }),
  agentMode: mobileAgentMode => ({ mobileAgentMode }),
  maxActions: typed => {
    const maxIterationsPerTurn = Number(typed);
    if (!(maxIterationsPerTurn >= 1)) throw new Error('Max actions must be a number >= 1');
    return { maxIterationsPerTurn };
  },
};

/** Of what was changed alone: chats keep everything else that they were given. */
const settingsOf = (changes: Partial<Choices>): Partial<Settings> =>
  Object.assign(
    {},
    ...Object.entries(changes).map(([name, choice]) => STORED_AS[name as keyof Choices](choice as never)),
  );

interface AgentSettingsProps {
  projectId: string;
  /** Its agents test on a phone, and open no browser. */
  isMobile: boolean;
}

export function AgentSettings({ projectId, isMobile }: AgentSettingsProps) {
  /** None until they have been read. */
  const [stored, setStored] = useState<Choices>();
  const [chosen, setChosen, empty] = useFormDraft<Partial<Choices>>(`agent:${projectId}`, kept => kept);
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    defaultProjectSessionConfig(projectId).then(
      config => setStored(choicesOf(config)),
      error => setFailure(hostFailureText(error)),
    );
  }, [projectId]);

  const shown = { ...(stored ?? choicesOf({} as SessionConfig)), ...chosen };
  const changes: Partial<Choices> = Object.fromEntries(
    Object.entries(chosen).filter(([key, value]) => value !== stored?.[key as keyof Choices]),
  );
  const change = (next: Partial<Choices>) => setChosen(before => ({ ...before, ...next }));
  const save = async () => {
    await saveAgentSettings(projectId, settingsOf(changes));
    // What was chosen meanwhile differs from it, and can be saved as well.
    setStored(shown);
    empty();
    return 'Settings saved. They apply from the next message on, in every chat.';
  };

  const isDisabled = stored === undefined;
  const isNamed = !shown.model.endsWith(':');
  return (
    <CollapsibleSection label="Agent settings">
      {failure && <Notice tone="danger">{failure}</Notice>}
      <SaveForm
        onSave={save}
        canSave={isNamed && Object.keys(changes).length > 0}
        testId="assistant-settings-save"
      >
        <div className={styles.fields}>
          <SettingRow title="AI Model" description="Choose the model for agent and runner sessions">
            <ModelPicker value={shown.model} onChange={model => change({ model })} disabled={isDisabled} />
          </SettingRow>
          {isMobile ? (
            <SettingRow
              title="Agent mode"
              description="Vision only uses images; Vision + Elements adds accessibility tree data"
            >
              <Select
                className={styles.choice}
                ariaLabel="Agent mode"
                options={[
                  { value: 'vision_elements', label: 'Vision + Elements' },
                  { value: 'vision', label: 'Vision only' },
                ]}
                value={shown.agentMode}
                onChange={agentMode => change({ agentMode })}
                disabled={isDisabled}
              />
            </SettingRow>
          ) : (
            <BrowserRows shown={shown} change={change} isDisabled={isDisabled} />
          )}
          <SettingRow
            title="Max actions per turn"
            description={`Limit consecutive agent actions (default: ${DEFAULT_MAX_ACTIONS})`}
          >
            <Input
              className={styles.choice}
              aria-label="Max actions per turn"
              inputMode="numeric"
              placeholder={DEFAULT_MAX_ACTIONS}
              value={shown.maxActions}
              disabled={isDisabled}
              onChange={({ target }) => change({ maxActions: target.value.replace(/\D/g, '') })}
            />
          </SettingRow>
        </div>
      </SaveForm>
    </CollapsibleSection>
  );
}

interface BrowserRowsProps {
  shown: Choices;
  change: (next: Partial<Choices>) => void;
  isDisabled: boolean;
}

function BrowserRows({ shown, change, isDisabled }: BrowserRowsProps) {
  const hasHost = getDesktopApi() !== undefined;
  return (
    <>
      <SettingRow title="Screen resolution">
        <Select
          className={styles.choice}
          ariaLabel="Screen resolution"
          options={VIEWPORT_PRESETS.map(preset => ({ value: preset.key, label: viewportLabel(preset) }))}
          value={shown.layoutPreset}
          onChange={layoutPreset => change({ layoutPreset })}
          disabled={isDisabled}
        />
      </SettingRow>
      <SettingRow
        title="Browser mode"
        description={
          hasHost
            ? 'Headless runs faster, headed shows the browser window'
            : 'Headed mode is available in the desktop app only.'
        }
      >
        <Select
          className={styles.choice}
          ariaLabel="Browser mode"
          options={[
            { value: 'headless', label: 'Headless (default)' },
            { value: 'headed', label: 'Headed (show browser)' },
          ]}
          value={shown.browserMode}
          onChange={browserMode => change({ browserMode })}
          disabled={isDisabled || !hasHost}
        />
      </SettingRow>
      <SettingRow
        title="Persist browser profile"
        description="Reuse sign-in across runs so the agent skips re-login. Turning this off clears the saved sign-in; the next run logs in again."
      >
        <Select
          className={styles.choice}
          ariaLabel="Persist browser profile"
          testId="persist-browser-profile-select"
          options={[
            { value: 'on', label: 'On (default)' },
            { value: 'off', label: 'Off' },
          ]}
          value={shown.persistProfile}
          onChange={persistProfile => change({ persistProfile })}
          disabled={isDisabled}
        />
      </SettingRow>
    </>
  );
}
