import { appStore, hostFailureText, showToast } from '@zorvanta/platform';

/** For what has no form in which it could answer. Tells whether it went well. */
export async function showOutcome(
  work: () => Promise<unknown>,
  done: string,
  failed: string,
): Promise<boolean> {
  try {
    await work();
  } catch (error) {
    showToast(appStore, `${failed}: ${hostFailureText(error)}`, { kind: 'error' });
    return false;
  }
  showToast(appStore, done, { kind: 'success', durationMs: 2800 });
  return true;
}
