/*
 * Leads the user from missing tools to a chosen iPhone. A failed go-ios check replaces everything
 * with install instructions, while a passed one shows the device list. A chosen device adds the
 * state of its WebDriverAgent and a way to the setup guide. The tunnel check runs beside these and
 * only adds a notice. The checks run on mount and when the user asks again, not on a timer.
 */
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { WdaStatus } from '@zorvanta/shared/records';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { DeviceSelect } from './DeviceSelect.tsx';
import styles from './devices.module.css';
import { WdaSetupGuideModal } from './WdaSetupGuideModal.tsx';

interface IosDevicePickerProps {
  device: DesktopAPI['device'];
  value: string | undefined;
  onChange: (deviceUdid: string) => void;
}

/** Real iOS devices are reached by tools that the user installs, so each of them tells how. */
export function IosDevicePicker({ device, value, onChange }: IosDevicePickerProps) {
  const [isInstalled, checkGoIos] = useCheck(device.checkGoIosInstalled);
  const [isTunnelRunning, checkTunnel] = useCheck(device.checkTunnelRunning);
  // Compared with false, because undefined means that the answer is still awaited and must not
  // bring up the notice.
  if (isInstalled === false) {
    return (
      <Missing title="go-ios required" command="npm install -g go-ios" onRecheck={checkGoIos}>
        Physical iOS device support requires go-ios. Install it with:
      </Missing>
    );
  }
  return (
    <>
      {isInstalled && (
        <DeviceSelect
          label="iOS Device"
          placeholder="Select a device..."
          emptyMessage={'No devices found. Connect an iPhone via USB and tap "Trust" on the device.'}
          list={async () => {
            const all = await device.listRealIosDevices();
            // With nothing chosen yet, the first device found is taken. DeviceSelect repeats this
            // call, so a phone that is plugged in later is chosen at the next look.
            if (!value && all[0]) onChange(all[0].udid);
            return all;
          }}
          optionOf={({ udid, name, osVersion }) => ({
            value: udid,
            label: `${name} (iOS ${osVersion}) — ${udid.slice(0, 8)}...`,
          })}
          value={value}
          onChange={({ udid }) => onChange(udid)}
        />
      )}
      {value && <WebDriverAgent key={value} device={device} deviceUdid={value} />}
      {isTunnelRunning === false && (
        <Missing title="iOS tunnel not running" command="sudo ios tunnel start" onRecheck={checkTunnel}>
          Required for iOS 17+. Start it in a separate terminal:
        </Missing>
      )}
    </>
  );
}

/** The answer, nothing while it is awaited, and a way to ask again. A failure is a no. */
function useCheck(ask: () => Promise<boolean>) {
  const [answer, setAnswer] = useState<boolean>();
  const check = useCallback(() => {
    setAnswer(undefined);
    ask().then(setAnswer, () => setAnswer(false));
  }, [ask]);
  // The function passed as ask must keep its identity between renders. A new one each time would
  // make a new check, and every answer would set off the next question.
  useEffect(check, [check]);
  return [answer, check] as const;
}

interface MissingProps {
  title: string;
  command: string;
  onRecheck: () => void;
  children: ReactNode;
}

const Missing = ({ title, command, onRecheck, children }: MissingProps) => (
  <Notice
    tone="warning"
    title={title}
    actions={
      <Button size="sm" onClick={onRecheck}>
        Recheck
      </Button>
    }
  >
    {children}
    <code className={styles.command}>{command}</code>
  </Notice>
);

const AGENT_STATES = {
  unknown: 'Checking WDA...',
  running: 'WDA Running',
  installed: 'WDA Not Running',
  missing: 'WDA Not Installed',
};

/** What drives the device. */
function WebDriverAgent({ device, deviceUdid }: { device: DesktopAPI['device']; deviceUdid: string }) {
  // IosDevicePicker keys this component by device, so another phone starts with fresh state and
  // not with the status of the last one.
  const [status, setStatus] = useState<WdaStatus>();
  const [isChecking, setChecking] = useState(true);
  const [isGuideOpen, setGuideOpen] = useState(false);
  const check = useCallback(async () => {
    // The earlier status is kept during a recheck, so the line does not go blank meanwhile.
    setChecking(true);
    // A failure leaves no status. Once isChecking is false as well, the text says that the state
    // could not be read.
    setStatus(await device.checkWdaStatus(deviceUdid).catch(() => undefined));
    setChecking(false);
  }, [device, deviceUdid]);
  useEffect(() => void check(), [check]);

  // Running is tested before installed: installed without running gives 'installed', which is
  // shown as "WDA Not Running".
  const state = !status ? 'unknown' : status.running ? 'running' : status.installed ? 'installed' : 'missing';
  return (
    <div className={styles.state} role="status">
      <span className={styles.dot} data-state={state} />
      {!status && !isChecking ? 'The state of WDA could not be read.' : AGENT_STATES[state]}
      {status && !status.running && (
        <Button size="sm" variant="ghost" onClick={() => setGuideOpen(true)}>
          Setup Guide
        </Button>
      )}
      <Button size="sm" variant="ghost" disabled={isChecking} onClick={check}>
        {isChecking ? 'Checking...' : 'Recheck'}
      </Button>
      {isGuideOpen && (
        <WdaSetupGuideModal
          isChecking={isChecking}
          onCheckStatus={check}
          onClose={() => setGuideOpen(false)}
        />
      )}
    </div>
  );
}
