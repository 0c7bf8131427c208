// A live picture of a project's phone, emulator or simulator.
import { phoneTroubleIn } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { hostFailureText } from '../bridge/desktopApi.ts';
import { appStore } from '../state/appStore.ts';
import { cameraOf } from './phoneCamera.ts';

export interface DevicePreviewState {
  status: 'disconnected' | 'connecting' | 'connected' | 'error';
  /** Stays after an error, so that the user can be told which device it was. */
  device?: { id: string; name: string };
  /** What the user can do about an error, where anybody knows. */
  trouble?: string;
}

export const devicePreviewAtom = atom<DevicePreviewState>({ status: 'disconnected' });
/** The newest picture in base64. Apart from the rest, because it changes several times a second. */
export const devicePreviewFrameAtom = atom<string>();

type Devices = Pick<
  DesktopAPI['device'],
  'takeScreenshot' | 'findRunningAvd' | 'listDevices' | 'listSimulators' | 'listRealIosDevices'
>;

const MAX_FAILURES = 5;
/** For a new project, before anybody has tested anything. */
const ASLEEP = 'The emulator does not run yet. The first test starts it.';
/** A phone that is plugged in again, or an emulator that somebody starts, shows without being asked for. */
const RETRY_MS = 5000;

/** Shows one device at a time; whatever was asked for last counts. */
export class DevicePreview {
  readonly #devices: Devices;
  /** Changes with every start and stop, so that answers that come late are known as such. */
  #generation = 0;
  #shown?: { identity: string; stopWatching: () => void };

  constructor(devices: Devices) {
    this.#devices = devices;
  }

  /** Does nothing when the device is on the screen already. */
  async start(projectId: string, config: MobileConfig): Promise<void> {
    const identity = identityOf(projectId, config);
    if (this.#shown?.identity === identity) return;
    this.stop();
    appStore.set(devicePreviewAtom, { status: 'connecting' });
    await this.#connect(projectId, config);
  }

  async #connect(projectId: string, config: MobileConfig): Promise<void> {
    const generation = this.#generation;
    const isCurrent = () => generation === this.#generation;
    const identity = identityOf(projectId, config);
    try {
      const id = await findDeviceId(this.#devices, config);
      if (!isCurrent()) return;
      if (!id) throw new Error(ASLEEP);
      const name = await findDeviceName(this.#devices, config, id);
      if (!isCurrent()) return;
      this.#shown = { identity, stopWatching: this.#watch({ id, name }, projectId, config) };
    } catch (error) {
      if (isCurrent()) this.#fail(error, projectId, config);
    }
  }

  stop(): void {
    this.#generation++;
    this.#shown?.stopWatching();
    this.#shown = undefined;
    appStore.set(devicePreviewFrameAtom, undefined);
    appStore.set(devicePreviewAtom, { status: 'disconnected' });
  }

  #watch(device: { id: string; name: string }, projectId: string, config: MobileConfig): () => void {
    let isConnected = false;
    let failures = 0;
    const { platform = 'android', deviceMode } = config;
    return cameraOf(this.#devices, { id: device.id, platform, deviceMode }).watch({
      show: picture => {
        if (!isConnected) appStore.set(devicePreviewAtom, { status: 'connected', device });
        isConnected = true;
        failures = 0;
        appStore.set(devicePreviewFrameAtom, picture);
      },
      miss: error => {
        if (!isConnected) return this.#fail(error, projectId, config, device);
        if (++failures < MAX_FAILURES) return;
        console.warn(`[DevicePreview] ${MAX_FAILURES} consecutive failures, stopping preview`);
        // An emulator that was started anew goes by another id.
        this.stop();
        void this.start(projectId, config);
      },
    });
  }

  #fail(
    error: unknown,
    projectId: string,
    config: MobileConfig,
    device?: DevicePreviewState['device'],
  ): void {
    const isKnown = appStore.get(devicePreviewAtom).status === 'error';
    if (!isKnown) console.warn('[DevicePreview] Failed to start:', error);
    this.stop();
    const text = hostFailureText(error);
    const trouble = text === ASLEEP ? text : phoneTroubleIn(text);
    appStore.set(devicePreviewAtom, { status: 'error', device, trouble });
    const generation = this.#generation;
    setTimeout(() => {
      if (generation === this.#generation) void this.#connect(projectId, config);
    }, RETRY_MS);
  }
}

function identityOf(projectId: string, config: MobileConfig): string {
  const { platform, deviceMode, deviceId, avdName, simulatorUdid, deviceUdid } = config;
  return JSON.stringify([projectId, platform, deviceMode, deviceId, avdName, simulatorUdid, deviceUdid]);
}

async function findDeviceId(devices: Devices, config: MobileConfig): Promise<string | null | undefined> {
  if (config.platform === 'ios')
    return config.deviceMode === 'device' ? config.deviceUdid : config.simulatorUdid;
  if (config.deviceId) return config.deviceId;
  return config.avdName ? devices.findRunningAvd(config.avdName) : null;
}

/** For the user's eyes. A device without a name is called by its id. */
async function findDeviceName(devices: Devices, config: MobileConfig, id: string): Promise<string> {
  try {
    if (config.platform !== 'ios') {
      if (config.avdName) return config.avdName.replaceAll('_', ' ');
      return (await devices.listDevices()).find(device => device.id === id)?.displayName ?? id;
    }
    if (config.deviceMode === 'device') {
      const device = (await devices.listRealIosDevices()).find(({ udid }) => udid === id);
      return device ? `${device.name} (iOS ${device.osVersion})` : id;
    }
    const simulator = (await devices.listSimulators()).find(({ udid }) => udid === id);
    return simulator ? `${simulator.name} (${simulator.state})` : id;
  } catch {
    return id;
  }
}
