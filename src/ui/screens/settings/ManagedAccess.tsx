import { getDesktopApi, type LlmAccessState, llmAccessService } from '@zorvanta/platform';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { Switch } from '../../kit/Toggles.tsx';

/** For those whose model calls the web service pays, unless they want to use a key of their own. */
export function ManagedAccess({ mode, hasKey, preferByok = false }: LlmAccessState) {
  const isDesktop = getDesktopApi() !== undefined;
  return (
    <>
      {mode === 'managed' && (
        <SettingRow
          mark={hasKey ? 'on' : 'warning'}
          title={`Managed API access ${hasKey ? 'active' : 'unavailable'}`}
          description={
            !hasKey &&
            'Your managed API access has been disabled. Contact support if you believe this is an error.'
          }
        />
      )}
      <SettingRow
        title="Use my own Gemini API key"
        description={
          isDesktop
            ? 'Your own Google key is used in place of the managed access.'
            : 'Bring-your-own-key is available in the Zorvanta desktop app only. The web app always uses the managed key.'
        }
      >
        <Switch
          ariaLabel="Toggle Bring Your Own Key mode"
          checked={preferByok}
          disabled={!isDesktop}
          onChange={wanted => llmAccessService.setPreferByok(wanted)}
        />
      </SettingRow>
    </>
  );
}
