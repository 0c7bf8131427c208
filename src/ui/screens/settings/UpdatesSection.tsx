import { getDesktopApi, hostFailureText } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { RELEASE_SERVER_URL } from '@zorvanta/shared/settings';
import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { useQuestionBeforeEnd } from '../../parts/account/useQuestionBeforeEnd.tsx';
import { type UpdateState, useUpdateState } from '../../parts/account/useUpdateState.ts';

/** Nothing in a build that looks for no updates. */
export function UpdatesSection({ releaseServer = RELEASE_SERVER_URL }) {
  const updater = getDesktopApi()?.updater;
  if (!updater || !releaseServer) return null;
  return (
    <CollapsibleSection label="Updates">
      <Updates updater={updater} />
    </CollapsibleSection>
  );
}

function Updates({ updater }: { updater: DesktopAPI['updater'] }) {
  const [isPackaged, setPackaged] = useState(false);
  const { state, setState } = useUpdateState(updater);
  const { question, ask } = useQuestionBeforeEnd();
  useEffect(() => {
    getDesktopApi()
      ?.app.isPackaged()
      .then(setPackaged, () => {});
  }, []);
  if (!isPackaged) return 'Auto-updates are only available in packaged builds.';

  const check = () => {
    setState({ name: 'checking' });
    // How it went arrives as an event.
    updater.check().catch(() => {});
  };
  const install = () =>
    updater.install().catch((error: unknown) => setState({ name: 'error', reason: hostFailureText(error) }));

  const views: Record<UpdateState['name'], () => ReactNode> = {
    idle: () => <Button onClick={check}>Check for Updates</Button>,
    checking: () => (
      <SettingRow title="Checking for updates...">
        <Spinner size={16} />
      </SettingRow>
    ),
    'up-to-date': () => <SettingRow mark="on" title="You're up to date!" />,
    downloading: () =>
      state.name === 'downloading' && (
        <SettingRow title={`Downloading v${state.version}...`}>
          <progress aria-label="Download" max={100} value={state.percent} /> {Math.round(state.percent)}%
        </SettingRow>
      ),
    ready: () =>
      state.name === 'ready' && (
        <SettingRow mark="on" title={`Version ${state.version} is ready to install`}>
          <Button variant="primary" onClick={() => ask('Restart to Update', install)}>
            Restart to Update
          </Button>
        </SettingRow>
      ),
    error: () =>
      state.name === 'error' && (
        <SettingRow mark="danger" title="Update check failed" description={state.reason}>
          <Button onClick={check}>Try Again</Button>
        </SettingRow>
      ),
  };
  return (
    <div role="status">
      {views[state.name]()}
      {question}
    </div>
  );
}
