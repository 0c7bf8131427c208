import { getDesktopApi, isOwnerAwayAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { SettingsFrame } from '../../parts/account/SettingsFrame.tsx';
import { useAuth } from '../../parts/account/useAuth.ts';
import { AboutSection } from './AboutSection.tsx';
import { AccountSection } from './AccountSection.tsx';
import { ModelKeysSection } from './ModelKeysSection.tsx';
import { NotificationsSection } from './NotificationsSection.tsx';
import { StorageSection } from './StorageSection.tsx';
import { SyncStatusIndicator } from './SyncStatusIndicator.tsx';
import { UpdatesSection } from './UpdatesSection.tsx';

/** Everything that belongs to no single project. */
export function SettingsPage() {
  const { webApiUrl } = useAuth();
  const isOwnerAway = useAtomValue(isOwnerAwayAtom);
  return (
    <SettingsFrame title="Global settings">
      {!isOwnerAway && <ModelKeysSection />}
      <NotificationsSection />
      {!isOwnerAway && <StorageSection />}
      {webApiUrl && <AccountSection />}
      {webApiUrl && <SyncStatusIndicator />}
      <UpdatesSection />
      {getDesktopApi() && <AboutSection />}
    </SettingsFrame>
  );
}
