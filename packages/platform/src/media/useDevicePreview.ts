import type { MobileConfig } from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { DevicePreview } from './devicePreview.ts';

interface PreviewedDevice {
  projectId: string;
  config: MobileConfig;
  /** An agent may have started the device, or started it anew. */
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
    if (canBePreviewed(config)) void preview?.start(projectId, config);
    else preview?.stop();
  }, [preview, projectId, config, isAgentLive, attempt]);
  return () => setAttempt(attempt + 1);
}

/** Pictures of a real iPhone take too long for a live view. */
export function canBePreviewed({ deviceMode, deviceId, avdName, simulatorUdid }: MobileConfig): boolean {
  return deviceMode !== 'device' && Boolean(deviceId || avdName || simulatorUdid);
}
