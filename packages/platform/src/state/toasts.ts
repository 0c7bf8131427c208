import { timedId } from '@zorvanta/shared-types';
import { atom, type createStore } from 'jotai';

export type ToastKind = 'info' | 'success' | 'error';

export interface Toast {
  id: string;
  message: string;
  kind: ToastKind;
  /** Zero or less keeps the toast until it is dismissed. */
  durationMs: number;
}

/** The visible toasts, oldest first. */
export const toastsAtom = atom<Toast[]>([]);

/** A toast whose id is already on the screen is not shown a second time. Gives the id. */
export function showToast(
  store: ReturnType<typeof createStore>,
  message: string,
  { id = timedId('toast', 6), kind = 'info', durationMs = 8000 }: Partial<Omit<Toast, 'message'>> = {},
): string {
  store.set(toastsAtom, toasts =>
    toasts.some(toast => toast.id === id) ? toasts : [...toasts, { id, message, kind, durationMs }],
  );
  return id;
}

export const dismissToastAction = atom(null, (_get, set, id: string) => {
  set(toastsAtom, toasts => toasts.filter(toast => toast.id !== id));
});
