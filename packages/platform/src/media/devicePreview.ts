// A live picture of a project's phone, emulator or simulator while no agent shows its own.
import type { MobileScreenshot } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { MobileConfig } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { appStore } from '../state/appStore.ts';

export interface DevicePreviewState {
  status: 'disconnected' | 'connecting' | 'connected' | 'error';
  /** Stays after an error, so that the user can be told which device it was. */
  device?: { id: string; name: string; platform: MobileConfig['platform'] };
}

export const devicePreviewAtom = atom<DevicePreviewState>({ status: 'disconnected' });
/** The newest picture. Apart from the rest, because it changes several times a second. */
export const devicePreviewFrameAtom = atom<MobileScreenshot | null>(null);

type Devices = Pick<
  DesktopAPI['device'],
  'takeScreenshot' | 'findRunningAvd' | 'listDevices' | 'listSimulators' | 'listRealIosDevices'
>;

const POLL_INTERVAL_MS = 300;
const MAX_FAILURES = 5;

/** Shows one device at a time; whatever was asked for last counts. */
export class DevicePreview {
  readonly #devices: Devices;
  /** Changes with every start and stop, so that answers that come late are known as such. */
  #generation = 0;
  /** The configuration that is shown, and how to take its pictures. */
  #shown?: { identity: string; take: () => Promise<MobileScreenshot> };
  #timer?: ReturnType<typeof setInterval>;

  constructor(devices: Devices) {
    this.#devices = devices;
  }

  async start(projectId: string, config: MobileConfig): Promise<void> {
    const identity = identityOf(projectId, config);
    if (this.#shown?.identity === identity) return this.#poll(this.#shown.take);
    this.stop();
    const generation = this.#generation;
    const isCurrent = () => generation === this.#generation;
    appStore.set(devicePreviewAtom, { status: 'connecting' });
    try {
      const id = await findDeviceId(this.#devices, config);
      if (!isCurrent()) return;
      if (!id) return appStore.set(devicePreviewAtom, { status: 'error' });
      const take = () => this.#devices.takeScreenshot(id, config.platform ?? 'android', config.deviceMode);
      await take();
      if (!isCurrent()) return;
      const name = await findDeviceName(this.#devices, config, id);
      if (!isCurrent()) return;
      appStore.set(devicePreviewAtom, {
        status: 'connected',
        device: { id, name, platform: config.platform },
      });
      this.#shown = { identity, take };
      this.#poll(take);
    } catch (error) {
      if (!isCurrent()) return;
      console.warn('[DevicePreview] Failed to start:', error);
      appStore.set(devicePreviewAtom, { status: 'error' });
    }
  }

  /** An agent shows the device itself. The last picture stays, and `start` goes on with the next. */
  pause(): void {
    if (this.#shown) this.#stopPolling();
    else this.stop();
  }

  stop(): void {
    this.#generation++;
    this.#stopPolling();
    this.#shown = undefined;
    appStore.set(devicePreviewFrameAtom, null);
    appStore.set(devicePreviewAtom, { status: 'disconnected' });
  }

  #poll(take: () => Promise<MobileScreenshot>): void {
    if (this.#timer) return;
    let failures = 0;
    let isWaiting = false;
    const timer = setInterval(async () => {
      // A slow device shows fewer pictures; requests never pile up.
      if (isWaiting) return;
      isWaiting = true;
      const frame = await take().catch(() => undefined);
      isWaiting = false;
      if (timer !== this.#timer) return;
      if (frame) {
        failures = 0;
        appStore.set(devicePreviewFrameAtom, frame);
      } else if (++failures === MAX_FAILURES) {
        console.warn(`[DevicePreview] ${MAX_FAILURES} consecutive failures, stopping preview`);
        this.#stopPolling();
        appStore.set(devicePreviewAtom, state => ({ ...state, status: 'error' }));
      }
    }, POLL_INTERVAL_MS);
    this.#timer = timer;
    appStore.set(devicePreviewAtom, state => ({ ...state, status: 'connected' }));
  }

  #stopPolling(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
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
      if (config.avdName) return config.avdName;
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
