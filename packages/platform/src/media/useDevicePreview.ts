// Not in use yet: the host refuses whatever concerns phones.
import type { MobileConfig } from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { DevicePreview } from './devicePreview.ts';

interface PreviewedDevice {
  projectId: string;
  /** Absent for web projects. */
  config: MobileConfig | undefined;
  /** An agent shows the device itself. */
  isAgentLive: boolean;
}

/** Shows the device of the project on the screen in `devicePreviewAtom`. Gives a function that connects anew. */
export function useDevicePreview({ projectId, config, isAgentLive }: PreviewedDevice): () => void {
  const [preview] = useState(() => {
    const device = getDesktopApi()?.device;
    return device && new DevicePreview(device);
  });
  const [attempt, setAttempt] = useState(1);

  // Each attempt connects anew.
  useEffect(() => () => preview?.stop(), [preview, attempt]);
  useEffect(() => {
    if (!config || !canBePreviewed(config)) preview?.stop();
    else if (isAgentLive) preview?.pause();
    else void preview?.start(projectId, config);
  }, [preview, projectId, config, isAgentLive, attempt]);
  return () => setAttempt(attempt + 1);
}

/** Pictures of a real iOS device take too long for a live view. */
function canBePreviewed({ deviceMode, deviceId, avdName, simulatorUdid }: MobileConfig): boolean {
  return deviceMode !== 'device' && Boolean(deviceId || avdName || simulatorUdid);
}
