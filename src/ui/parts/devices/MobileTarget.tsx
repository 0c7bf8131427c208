/*
 * Edits the device and app settings of a mobile project as a form. The form keeps no copy of the
 * config: each field sends a partial change through onChange and shows what comes back in config,
 * so the caller has to merge the changes. The platform decides which device modes are offered, and
 * the mode decides which device list and which further fields appear. An app identifier can be
 * typed, read from an APK or detected on the device, and each way also reports it through
 * onAppFound.
 */
import { getDesktopApi, hostFailureText } from '@zorvanta/platform';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { IosSimulator } from '@zorvanta/shared/records';
import { chooseReinstall, isReinstalled, type MobileConfig } from '@zorvanta/shared-types';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Field, Input } from '../../kit/Input.tsx';
import { Select } from '../../kit/Select.tsx';
import { Checkbox } from '../../kit/Toggles.tsx';
import { DeviceSelect } from './DeviceSelect.tsx';
import styles from './devices.module.css';
import { detectForegroundApp } from './foregroundApp.ts';
import { IosDevicePicker } from './IosDevicePicker.tsx';

export interface MobileTargetProps {
  config: MobileConfig;
  onChange: (change: Partial<MobileConfig>) => void;
  /** A project stays with the platform that it was created for. */
  isPlatformFixed?: boolean;
  /** An identifier that was typed, or that a device or a file has told. */
  onAppFound?: (identifier: string) => void;
}

/** The device on which an app is tested, and the app. Nothing where the host reaches no devices. */
export function MobileTarget(props: MobileTargetProps) {
  const device = getDesktopApi()?.device;
  return device && <Target {...props} device={device} />;
}

/**
 * The literal types let a chosen platform serve as a key of DEVICE_MODES.
 */
const PLATFORMS = [
  { value: 'android', label: 'Android' },
  { value: 'ios', label: 'iOS' },
] as const;

/**
 * Order matters: the first mode of a platform is the one set when the user switches to it.
 * Choosing iOS gives 'simulator', choosing Android gives 'avd'.
 */
const DEVICE_MODES = {
  android: [
    { value: 'avd', label: 'Emulator (AVD)' },
    { value: 'connected', label: 'Connected Device' },
  ],
  ios: [
    { value: 'simulator', label: 'Simulator' },
    { value: 'device', label: 'Device' },
  ],
} as const;

/**
 * The parts of the form get the device API as a required prop, since MobileTarget renders them
 * only where there is one.
 */
interface TargetProps extends MobileTargetProps {
  device: DesktopAPI['device'];
}

function Target(props: TargetProps) {
  const { config, onChange, isPlatformFixed, device } = props;
  // A config without a platform counts as Android, in line with the fallback for the list of modes
  // below.
  const isIos = config.platform === 'ios';
  // A new platform is sent together with a mode, because no mode of one platform exists on the
  // other. The key on DeviceChoice matters because two modes can render the same component with
  // different data: AVDs are plain strings, connected devices are objects, and the optionOf of one
  // cannot read the other.
  return (
    <div className={styles.fields}>
      <Field label="Platform">
        {({ id }) => (
          <Select
            id={id}
            options={PLATFORMS}
            value={config.platform}
            disabled={isPlatformFixed}
            onChange={platform => onChange({ platform, deviceMode: DEVICE_MODES[platform][0].value })}
          />
        )}
      </Field>
      <Field label="Device mode">
        {({ id }) => (
          <Select
            id={id}
            options={DEVICE_MODES[config.platform ?? 'android']}
            value={config.deviceMode}
            onChange={deviceMode => onChange({ deviceMode })}
          />
        )}
      </Field>
      {/* Another kind of device is another list. */}
      <DeviceChoice key={config.deviceMode} {...props} />
      {!isIos && <ApkField {...props} />}
      {config.deviceMode === 'simulator' && (
        <FileField
          label="App path (.app bundle, optional)"
          hint="Path to the .app bundle to install before testing."
          placeholder="/path/to/MyApp.app"
          value={config.appPath}
          onChange={appPath => onChange({ appPath })}
          pick={device.pickApp}
        />
      )}
      <AppIdentifier {...props} />
      {config.deviceMode !== 'device' && (
        <Checkbox
          label="Reinstall app before each test run, which deletes all that it has stored"
          checked={isReinstalled(config)}
          onChange={isChosen => onChange(chooseReinstall(config, isChosen))}
        />
      )}
    </div>
  );
}

function DeviceChoice({ config, onChange, device }: TargetProps) {
  // A config without a mode falls through to the AVD list, which agrees with the 'avd' fallback in
  // AppIdentifier.
  switch (config.deviceMode) {
    case 'connected':
      return (
        <DeviceSelect
          label="Connected device"
          placeholder="Select a device..."
          emptyMessage="No connected devices found. Connect a device via USB with USB debugging enabled, then click Refresh."
          list={device.listDevices}
          optionOf={({ id, displayName, status }) => {
            // An empty array stands for nothing to say, and flat removes it. A usable phone with
            // id "R5" and name "Pixel" reads "Pixel (R5)". An unauthorized one whose name is also
            // "R5" reads "R5 (allow debugging on its screen)".
            const details = [displayName === id ? [] : id, WAITING[status] ?? []].flat();
            return { value: id, label: displayName + (details.length > 0 ? ` (${details.join(', ')})` : '') };
          }}
          value={config.deviceId}
          onChange={({ id }) => onChange({ deviceId: id })}
        />
      );
    case 'simulator':
      return (
        <DeviceSelect
          label="Simulator"
          placeholder="Select a simulator..."
          emptyMessage="No simulators found. Install Xcode and create a simulator."
          list={async () => {
            // Booted simulators come first: the plus turns true into 1 and false into 0, so a
            // booted b against a stopped a gives 1 and moves ahead. The sort is stable, so the
            // order within each group stays.
            const all = (await device.listSimulators()).toSorted((a, b) => +isBooted(b) - +isBooted(a));
            // With a stored name, the id is tried first and then the name. Without one, the first
            // booted simulator is taken, so a new project gets a choice without a click.
            const { simulatorUdid, simulatorName } = config;
            // Another machine, or a new Xcode, knows the same simulator by another id.
            const wanted = simulatorName
              ? (all.find(({ udid }) => udid === simulatorUdid) ??
                all.find(({ name }) => name === simulatorName))
              : all.find(isBooted);
            // DeviceSelect repeats this listing every few seconds, so a change is sent only when
            // the id differs. Otherwise each look would send the same one again.
            if (wanted && wanted.udid !== simulatorUdid) onChange(simulatorOf(wanted));
            return all;
          }}
          optionOf={simulator => ({
            value: simulator.udid,
            label: `${simulator.name} (${simulator.runtime})${isBooted(simulator) ? ' - Booted' : ''}`,
          })}
          value={config.simulatorUdid}
          onChange={simulator => onChange(simulatorOf(simulator))}
        />
      );
    case 'device':
      return (
        <IosDevicePicker
          device={device}
          value={config.deviceUdid}
          onChange={deviceUdid => onChange({ deviceUdid })}
        />
      );
    default:
      return (
        <DeviceSelect
          label="Android Virtual Device"
          placeholder="Select an AVD..."
          emptyMessage="Android emulator not found. Switch to Connected Device mode."
          list={device.listAvds}
          optionOf={name => ({ value: name, label: name.replaceAll('_', ' ') })}
          value={config.avdName}
          onChange={avdName => onChange({ avdName })}
        />
      );
  }
}

/** By the status of a phone that cannot be used yet. */
const WAITING: Record<string, string> = {
  unauthorized: 'allow debugging on its screen',
  offline: 'unlock it or plug it in again',
  'no permissions': 'this computer may not use it',
};

const isBooted = ({ state }: IosSimulator) => state === 'Booted';
/**
 * Id and name are stored together, because the name is what finds the simulator again under
 * another id.
 */
const simulatorOf = ({ udid, name }: IosSimulator) => ({ simulatorUdid: udid, simulatorName: name });

function ApkField({ config, onChange, onAppFound, device }: TargetProps) {
  const [failure, setFailure] = useState<string>();
  // Runs when the path field loses focus or a file has been picked. The file is validated before
  // its package name is read, so an unsuitable file shows its own reason. A blank path ends at
  // once, and an APK that yields no name leaves the identifier as it was.
  const readIdentifier = async (path = '') => {
    if (!path.trim()) return;
    try {
      await device.validateApkPath(path.trim());
      const appIdentifier = await device.getApkPackageName(path.trim());
      if (!appIdentifier) return;
      onChange({ appIdentifier });
      onAppFound?.(appIdentifier);
    } catch (error) {
      setFailure(hostFailureText(error));
    }
  };
  return (
    <FileField
      label="APK path (optional)"
      hint="Path to the APK file to install before testing."
      placeholder="/path/to/app.apk"
      error={failure}
      value={config.apkPath}
      onChange={apkPath => {
        // The message was about the earlier path, so it goes at the first edit.
        setFailure(undefined);
        onChange({ apkPath });
      }}
      onChosen={readIdentifier}
      pick={device.pickApk}
    />
  );
}

interface FileFieldProps {
  label: string;
  hint: string;
  placeholder: string;
  error?: string;
  value: string | undefined;
  onChange: (path: string) => void;
  /** The user has done with typing, or has picked a file. */
  onChosen?: (path: string | undefined) => void;
  /** Null when the user cancels. */
  pick: () => Promise<string | null>;
}

/**
 * What remains in field, namely label, hint and error, goes on to Field.
 */
function FileField({ value, onChange, onChosen, pick, placeholder, ...field }: FileFieldProps) {
  const browse = async () => {
    const path = await pick();
    if (!path) return;
    onChange(path);
    // The path is handed over directly, since value in this closure is still the one from before
    // the pick.
    onChosen?.(path);
  };
  return (
    <Field {...field}>
      {bound => (
        <div className={styles.line}>
          <Input
            {...bound}
            spellCheck={false}
            placeholder={placeholder}
            value={value ?? ''}
            onChange={({ target }) => onChange(target.value)}
            onBlur={() => onChosen?.(value)}
          />
          <Button onClick={browse}>Browse</Button>
        </div>
      )}
    </Field>
  );
}

function AppIdentifier({ config, onChange, onAppFound, device }: TargetProps) {
  const [failure, setFailure] = useState<string>();
  const [isDetecting, setDetecting] = useState(false);
  const { platform, deviceMode, avdName, deviceId, simulatorUdid, deviceUdid } = config;
  // Keyed by device mode, so a lookup gives the id of the device in use. For 'connected' without a
  // deviceId it is undefined, and the detect button stays away, even if an AVD was chosen earlier.
  const chosen = { avd: avdName, connected: deviceId, simulator: simulatorUdid, device: deviceUdid };
  const [what, example] =
    platform === 'ios'
      ? ['Bundle identifier', 'com.example.MyApp']
      : ['Android package name', 'com.example.myapp'];

  const detect = async () => {
    setDetecting(true);
    setFailure(undefined);
    try {
      // This either gives a non-empty identifier or throws a reason for the user, so the result
      // needs no check of its own.
      const appIdentifier = await detectForegroundApp(device, config);
      onChange({ appIdentifier });
      onAppFound?.(appIdentifier);
    } catch (error) {
      setFailure(hostFailureText(error));
    }
    // Reached after a failure too, because the catch above does not throw again.
    setDetecting(false);
  };
  // Typing updates the config at each keystroke, with outer spaces removed, but onAppFound waits
  // for the field to lose focus, so it does not hear of half-typed identifiers.
  return (
    <Field label="App identifier" hint={`${what} (e.g. ${example}).`} error={failure}>
      {bound => (
        <div className={styles.line}>
          <Input
            {...bound}
            spellCheck={false}
            placeholder={example}
            value={config.appIdentifier ?? ''}
            onChange={({ target }) => onChange({ appIdentifier: target.value.trim() })}
            onBlur={({ target }) => target.value.trim() && onAppFound?.(target.value.trim())}
          />
          {chosen[deviceMode ?? 'avd'] && (
            <Button loading={isDetecting} onClick={detect}>
              {isDetecting ? 'Detecting...' : 'Detect opened app'}
            </Button>
          )}
        </div>
      )}
    </Field>
  );
}
