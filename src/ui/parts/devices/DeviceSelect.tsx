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

/** Devices come and go, so the host lists them anew whenever the user asks. */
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

  const scan = async () => {
    setScanning(true);
    const found = await list().catch(error => {
      console.warn(`[devices] Failed to list "${label}":`, error);
      return [];
    });
    setDevices(found);
    setScanning(false);
  };
  const scanFirst = useEffectEvent(scan);
  useEffect(() => void scanFirst(), []);

  return (
    <Field label={label}>
      {({ id }) => (
        <div className={styles.line}>
          {devices.length > 0 ? (
            <Select
              id={id}
              className={styles.wide}
              options={devices.map(optionOf)}
              value={value}
              placeholder={placeholder}
              onChange={chosen => onChange(devices.find(device => optionOf(device).value === chosen)!)}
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
