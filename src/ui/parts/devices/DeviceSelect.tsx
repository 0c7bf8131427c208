/*
 * Asks a caller's list function for devices again and again, and shows them as a dropdown, or a
 * status text while there are none. The first look runs on mount, later ones by timer or by the
 * Refresh button, and each replaces the same device state. The chosen value belongs to the caller,
 * who hears of a choice through onChange.
 */
import { RefreshCw } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { Field } from '../../kit/Input.tsx';
import { Select, type SelectOption } from '../../kit/Select.tsx';
import styles from './devices.module.css';

interface DeviceSelectProps<Device> {
  label: string;
  placeholder: string;
  /** Stands in the place of an empty list. */
  emptyMessage: string;
  list: () => Promise<Device[]>;
  optionOf: (device: Device) => SelectOption;
  value: string | undefined;
  onChange: (device: Device) => void;
}

const LOOK_EVERY_MS = 5000;

/** Devices come and go: whoever plugs one in, or unlocks it, finds it here a moment later. */
export function DeviceSelect<Device>({
  label,
  placeholder,
  emptyMessage,
  list,
  optionOf,
  value,
  onChange,
}: DeviceSelectProps<Device>) {
  const [devices, setDevices] = useState<readonly Device[]>([]);
  const [isScanning, setScanning] = useState(true);

  const look = async () => {
    // A failed listing counts as an empty one, so the next look can recover from it.
    const found = await list().catch(error => {
      console.warn(`[devices] Failed to list "${label}":`, error);
      return [];
    });
    setDevices(found);
    setScanning(false);
  };
  // The effect event sees the props of the latest render, so the timer is set up once and still
  // calls the current list function.
  const lookAgain = useEffectEvent(look);
  useEffect(() => {
    void lookAgain();
    const timer = setInterval(() => !document.hidden && void lookAgain(), LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
  const scan = () => {
    // Timed looks do not turn this on, so the button does not flicker every five seconds.
    setScanning(true);
    return look();
  };

  const options = devices.map(optionOf);
  // Otherwise it would look as if none had been chosen.
  if (value && !options.some(option => option.value === value)) {
    options.push({ value, label: `${value} (not there now)` });
  }
  const choose = (chosen: string) => {
    // The entry added for an absent device has no match here, so choosing it changes nothing.
    const device = devices.find(each => optionOf(each).value === chosen);
    if (device) onChange(device);
  };
  return (
    <Field label={label}>
      {({ id }) => (
        <div className={styles.line}>
          {devices.length > 0 ? (
            <Select
              id={id}
              className={styles.wide}
              options={options}
              value={value}
              placeholder={placeholder}
              onChange={choose}
            />
          ) : (
            <p id={id} role="status" className={styles.wide}>
              {isScanning ? 'Scanning...' : emptyMessage}
            </p>
          )}
          <IconButton label="Refresh" disabled={isScanning} onClick={scan}>
            <RefreshCw size={16} />
          </IconButton>
        </div>
      )}
    </Field>
  );
}
