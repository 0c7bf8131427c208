import { type NotificationState, notificationPreferencesAtom, notificationService } from '@zorvanta/platform';
import { useAtom } from 'jotai';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingRow, type SettingRowProps } from '../../kit/SettingRow.tsx';
import { Switch } from '../../kit/Toggles.tsx';
import styles from './sections.module.css';

const PERMISSIONS: Record<NotificationPermission, { mark: SettingRowProps['mark']; words: string }> = {
  granted: { mark: 'on', words: 'Permission granted' },
  denied: { mark: 'danger', words: 'Permission denied - enable in system settings' },
  default: { mark: 'off', words: 'Permission not requested' },
};

export function NotificationsSection() {
  const [{ enabled }, setPreferences] = useAtom(notificationPreferencesAtom);
  const [permission, setPermission] = useState<NotificationState>(notificationService.getPermissionState);

  const request = async () => {
    const answer = await notificationService.requestPermission();
    setPermission(answer);
    return answer;
  };
  const change = async (wanted: boolean) => {
    if (wanted && permission !== 'granted' && (await request()) !== 'granted') return;
    setPreferences({ enabled: wanted });
  };

  if (permission === 'unsupported') {
    return (
      <CollapsibleSection label="Notifications">
        Notifications are not supported in this browser.
      </CollapsibleSection>
    );
  }
  const { mark, words } = PERMISSIONS[permission];
  return (
    <CollapsibleSection label="Notifications">
      <SettingRow
        title="Enable notifications"
        description="Get notified when agent tasks and test runs complete"
      >
        <Switch
          ariaLabel="Enable notifications"
          checked={enabled && permission === 'granted'}
          disabled={permission === 'denied'}
          onChange={change}
        />
      </SettingRow>
      <div className={styles.permission}>
        <SettingRow mark={mark} title={<span className={styles.state}>{words}</span>}>
          {permission === 'default' && (
            <Button variant="ghost" size="sm" onClick={request}>
              Request Permission
            </Button>
          )}
        </SettingRow>
      </div>
    </CollapsibleSection>
  );
}
