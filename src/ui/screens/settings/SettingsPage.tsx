import { SettingsFrame } from '../../parts/account/SettingsFrame.tsx';
import { AccountSection } from './AccountSection.tsx';
import { ModelKeysSection } from './ModelKeysSection.tsx';
import { NotificationsSection } from './NotificationsSection.tsx';
import { SyncStatusIndicator } from './SyncStatusIndicator.tsx';

/** Everything that belongs to no single project. */
export function SettingsPage() {
  return (
    <SettingsFrame title="Global settings">
      <ModelKeysSection />
      <NotificationsSection />
      <AccountSection />
      <SyncStatusIndicator />
    </SettingsFrame>
  );
}
