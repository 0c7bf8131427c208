import { dismissToastAction, toastsAtom } from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { ToastList } from '../kit/ToastList.tsx';

/** The only view of the toasts; `showToast` adds them. */
export function ToastRegion() {
  return <ToastList toasts={useAtomValue(toastsAtom)} onRemove={useSetAtom(dismissToastAction)} />;
}
