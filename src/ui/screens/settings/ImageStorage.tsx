import { appStore, clearPictures, hostFailureText, showToast } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { ImageStorageSettings } from '@zorvanta/shared/records';
import { useCallback, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Select } from '../../kit/Select.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { Switch } from '../../kit/Toggles.tsx';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import styles from './storage.module.css';
import { formatBytes, useMeasured } from './storageMeasures.tsx';

const GIGABYTE = 1024 ** 3;
const LIMITS = ['1', '2', '5', '10', '20'].map(value => ({ value, label: `${value} GB` }));

/** The pictures that the host keeps: of what agents saw, and of issues. */
export function ImageStorage({ images }: { images: DesktopAPI['imageStorage'] }) {
  const measure = useCallback(
    () =>
      Promise.all([images.getStats(), images.getSettings()]).then(([use, settings]) => ({ use, settings })),
    [images],
  );
  const { measured, setMeasured, notice, again } = useMeasured(measure);
  const [isClearing, setClearing] = useState(false);
  if (!measured) return notice;

  const { use, settings } = measured;
  const change = async (updates: Partial<ImageStorageSettings>) => {
    try {
      setMeasured({ use, settings: await images.updateSettings(updates) });
    } catch (error) {
      showToast(appStore, `The storage settings were not saved: ${hostFailureText(error)}`, {
        kind: 'error',
      });
    }
  };
  const clear = async () => {
    for (const { projectId } of use.projects) await clearPictures(projectId, images);
    await again();
  };
  const share = use.totalSizeBytes / settings.limitBytes;
  return (
    <div className={styles.rows}>
      {notice}
      <div>
        <SettingRow title="Images">
          {formatBytes(use.totalSizeBytes)} / {formatBytes(settings.limitBytes)}
        </SettingRow>
        <div className={styles.bar} data-full={share > 0.9 || undefined}>
          <div style={{ width: `${Math.min(share, 1) * 100}%` }} />
        </div>
      </div>
      <SettingRow
        title="Auto-cleanup"
        description="Automatically delete oldest images when storage limit is exceeded"
      >
        <Switch
          ariaLabel="Auto-cleanup"
          checked={settings.autoCleanupEnabled}
          onChange={autoCleanupEnabled => change({ autoCleanupEnabled })}
        />
      </SettingRow>
      <SettingRow title="Storage limit">
        <Select
          ariaLabel="Storage limit"
          options={LIMITS}
          value={String(settings.limitBytes / GIGABYTE)}
          placeholder={formatBytes(settings.limitBytes)}
          onChange={gigabytes => change({ limitBytes: Number(gigabytes) * GIGABYTE })}
        />
      </SettingRow>
      {use.totalSizeBytes > 0 ? (
        <Button className={styles.clear} onClick={() => setClearing(true)}>
          Clear All Images
        </Button>
      ) : (
        <p className={styles.quiet}>No images stored yet.</p>
      )}
      {isClearing && (
        <DeletionDialog
          title="Clear All Images?"
          accept="Clear All"
          busy="Clearing..."
          onAccept={clear}
          onClose={() => setClearing(false)}
        >
          This will <b>permanently delete all images</b> from all projects. This action cannot be undone.
        </DeletionDialog>
      )}
    </div>
  );
}
