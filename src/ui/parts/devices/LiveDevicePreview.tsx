/*
 * Shows the live picture of a mobile project's device and a menu for choosing another. The
 * project's config feeds both parts: Picture hands it to useDevicePreview and reads status and
 * frames from shared atoms, and DeviceMenu reads the same status atom for its name and dot. A
 * choice in the menu is written to the project through changeMobileConfig and not kept in local
 * state.
 */
import {
  appStore,
  canBePreviewed,
  devicePreviewAtom,
  devicePreviewFrameAtom,
  getDesktopApi,
  hostFailureText,
  projectByIdAtom,
  showToast,
  useDevicePreview,
} from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { Menu, MenuItem, MenuLabel } from '../../kit/Menu.tsx';
import { LiveView } from '../media/LiveView.tsx';
import styles from './LiveDevicePreview.module.css';
import { changeMobileConfig } from './mobileConfig.ts';
import {
  configuredDeviceName,
  deviceConfigOf,
  listPreviewDevices,
  type PreviewDeviceOption,
} from './previewDevices.ts';

interface LiveDevicePreviewProps {
  projectId: string;
  /** An agent of this page is at work on the device. */
  isAgentLive: boolean;
  className?: string;
}

/** The phone of a mobile project as it is now, and a choice of others. Nothing for web projects. */
export function LiveDevicePreview({ projectId, isAgentLive, className }: LiveDevicePreviewProps) {
  const device = getDesktopApi()?.device;
  const project = useAtomValue(projectByIdAtom)(projectId);
  // Picture is mounted only past this line, so its preview hook does not run for web projects.
  if (!device || project?.targetType !== 'mobile') return null;
  const config = project.mobileConfig ?? NO_DEVICE;
  return (
    <section aria-label="Device" className={classNames(styles.preview, className)}>
      <DeviceMenu device={device} projectId={projectId} config={config} />
      <Picture projectId={projectId} config={config} isAgentLive={isAgentLive} />
    </section>
  );
}

/**
 * One shared object, so a project without a config passes the same reference on each render and
 * not a fresh one.
 */
const NO_DEVICE: MobileConfig = {};

function Picture({ projectId, config, isAgentLive }: LiveDevicePreviewProps & { config: MobileConfig }) {
  // Hooks must run before any return, so this is called even for a config that cannot be
  // previewed.
  const reconnect = useDevicePreview({ projectId, config, isAgentLive });
  const { status, device, trouble } = useAtomValue(devicePreviewAtom);
  const frame = useAtomValue(devicePreviewFrameAtom);
  // Tested before the error status, so advice about the choice of device wins over a connection
  // trouble.
  if (!canBePreviewed(config)) {
    const reason = config.deviceUdid
      ? 'A real iPhone shows no live picture.'
      : 'Choose the device that this project is tested on.';
    return <p className={styles.message}>{reason}</p>;
  }
  if (status === 'error') {
    return (
      <div role="status" className={styles.message}>
        <p>{trouble ?? 'Failed to connect to device'}</p>
        <Button size="sm" onClick={reconnect}>
          Retry
        </Button>
      </div>
    );
  }
  return (
    <div className={styles.picture}>
      {/* The last picture of one device must not stand for another. */}
      <LiveView key={device?.id} frame={frame} emptyMessage="Connecting to device..." />
    </div>
  );
}

interface DeviceMenuProps {
  device: DesktopAPI['device'];
  projectId: string;
  config: MobileConfig;
}

/** Devices come and go, so they are listed anew each time that the menu opens. */
function DeviceMenu({ device, projectId, config }: DeviceMenuProps) {
  const state = useAtomValue(devicePreviewAtom);
  // Undefined while a listing runs, empty when it found nothing. The menu has a label for each.
  const [found, setFound] = useState<readonly PreviewDeviceOption[]>();
  const list = async () => {
    // Drops the earlier list, so a device that has gone cannot be picked during the new scan.
    setFound(undefined);
    setFound(await listPreviewDevices(device));
  };
  const choose = async (option: PreviewDeviceOption) => {
    // The click handler discards the promise, so a failure has to be caught here to reach the
    // user.
    try {
      await changeMobileConfig(projectId, deviceConfigOf(option));
    } catch (error) {
      showToast(appStore, `The device could not be changed: ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  // The name in the preview state comes first, then the one that the config tells.
  const name = state.device?.name ?? configuredDeviceName(config) ?? 'No device';
  // Item keys join mode and id, as in "avd Pixel", so equal ids of different kinds stay apart.
  return (
    <Menu
      align="end"
      onOpenChange={isOpen => isOpen && void list()}
      trigger={
        <Button variant="ghost" size="sm" className={styles.device} title="Choose another device">
          <span className={styles.dot} data-status={state.status} />
          <span className={styles.name}>{name}</span>
          <ChevronDown size={14} />
        </Button>
      }
    >
      {!found && <MenuLabel>Scanning...</MenuLabel>}
      {found?.length === 0 && <MenuLabel>No devices found.</MenuLabel>}
      {found?.map(option => (
        <MenuItem key={`${option.mode} ${option.id}`} onClick={() => void choose(option)}>
          {option.name}
          <span className={styles.kind}>{KINDS[option.mode]}</span>
        </MenuItem>
      ))}
    </Menu>
  );
}

const KINDS = { connected: 'Connected', avd: 'Emulator', simulator: 'Simulator' };
