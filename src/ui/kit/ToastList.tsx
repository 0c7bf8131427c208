import { X } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { createPortal } from 'react-dom';
import styles from './ToastList.module.css';

export interface ToastView {
  id: string;
  message: string;
  kind: 'info' | 'success' | 'error';
  /** 0 or less keeps the toast until it is dismissed. */
  durationMs: number;
}

export interface ToastListProps {
  toasts: readonly ToastView[];
  /** A toast was dismissed, or its time is over. */
  onRemove: (id: string) => void;
}

/** The toasts at the top right of the window. */
export function ToastList({ toasts, onRemove }: ToastListProps) {
  useExpiry(toasts, onRemove);
  if (toasts.length === 0) return null;

  // In `body` and live, because an open dialog hides everything else from screen readers.
  return createPortal(
    <section aria-label="Notifications" aria-live="polite" className={styles.region}>
      {toasts.map(toast => (
        <ToastItem key={toast.id} toast={toast} onDismiss={() => onRemove(toast.id)} />
      ))}
    </section>,
    document.body,
  );
}

/** Every change of the list starts all times anew, so that nobody has to read two toasts in the time of one. */
function useExpiry(toasts: readonly ToastView[], onRemove: (id: string) => void) {
  const expire = useEffectEvent(onRemove);
  const startTimers = useEffectEvent(() =>
    toasts
      .filter(toast => toast.durationMs > 0)
      .map(toast => setTimeout(() => expire(toast.id), toast.durationMs)),
  );
  const ids = JSON.stringify(toasts.map(toast => toast.id));

  // biome-ignore lint/correctness/useExhaustiveDependencies: a toast that comes or goes restarts the timers.
  useEffect(() => {
    const timers = startTimers();
    return () => timers.forEach(clearTimeout);
  }, [ids]);
}

export function ToastItem({ toast, onDismiss }: { toast: ToastView; onDismiss: () => void }) {
  return (
    <div role={toast.kind === 'error' ? 'alert' : 'status'} className={styles.toast} data-kind={toast.kind}>
      <span className={styles.message}>{toast.message}</span>
      <button type="button" aria-label="Dismiss" className={styles.dismiss} onClick={onDismiss}>
        <X size={16} />
      </button>
    </div>
  );
}
