/*
 * Offers two ways to sign in: the login page, or a token pasted by hand. The panel follows the
 * shared auth state and draws nothing unless there is a service and a sign-in is known to be
 * missing. The token form takes the place of the buttons until it is cancelled, or until a
 * successful sign-in changes that state and the whole panel goes.
 */
import { appStore, getDesktopApi, hostFailureText, type SignInService, showToast } from '@zorvanta/platform';
import { type FormEvent, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Field, Input } from '../../kit/Input.tsx';
import { loginPageOf } from './loginPage.ts';
import styles from './SignInPanel.module.css';
import { useAuth } from './useAuth.ts';

/** The ways to sign in. Nothing where that is not needed or not possible. */
export function SignInPanel() {
  const { signInService, isAuthDisabled, isLoading, isAuthenticated, webApiUrl = '' } = useAuth();
  const [hasToken, setHasToken] = useState(false);
  // While the state is still loading, the buttons would flash up for somebody who is already
  // signed in.
  if (!signInService || isAuthDisabled || isLoading || isAuthenticated) return null;
  if (hasToken) return <TokenForm service={signInService} onClose={() => setHasToken(false)} />;

  const signIn = () => {
    // In a browser this tab itself leaves for the login page, which leads back by its return
    // address. On the desktop the service opens the page, and as the user stays here, a failure
    // has to be told.
    if (!getDesktopApi()) return location.assign(loginPageOf(webApiUrl));
    signInService.openSignIn().catch(error => {
      showToast(appStore, `The sign-in page could not be opened: ${hostFailureText(error)}`, {
        kind: 'error',
      });
    });
  };
  return (
    <div className={styles.buttons}>
      <Button variant="primary" onClick={signIn}>
        Log in
      </Button>
      <button type="button" className={styles.withToken} onClick={() => setHasToken(true)}>
        Log in with token
      </button>
    </div>
  );
}

const INVALID = 'Invalid token. Please check and try again.';

function TokenForm({ service, onClose }: { service: SignInService; onClose: () => void }) {
  const [typed, setTyped] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');

  // Takes one token, or two joined by ":::". Only the first ":::" divides them: "a:::b:::c" gives
  // "a" and "b:::c", while "a" alone gives an empty refresh token.
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const text = typed.trim();
    // A second submit during the first would hand the same token over twice.
    if (!text || isBusy) return;
    setFailure('');
    setBusy(true);
    // The second one is only needed to stay signed in.
    const [accessToken = '', ...rest] = text.split(':::');
    try {
      const isSignedIn = await service.handleAuthCallback({ accessToken, refreshToken: rest.join(':::') });
      // Being signed in, the user sees nothing of this panel any more.
      if (!isSignedIn) setFailure(INVALID);
    } catch (error) {
      // A refused token comes back as false, and a call that broke down ends here. Both show under
      // the field, and the typed text stays for another try.
      setFailure(hostFailureText(error));
    }
    // Reached after success, refusal and exception alike, because the catch lets nothing through.
    // Otherwise the form would stay locked after a failure.
    setBusy(false);
  };
  return (
    <form className={styles.form} onSubmit={submit}>
      <Field label="Authentication token" error={failure}>
        {field => (
          <Input
            {...field}
            autoFocus
            type="password"
            autoComplete="off"
            placeholder="Paste your token here"
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
        )}
      </Field>
      <div className={styles.buttons}>
        <Button type="submit" variant="primary" loading={isBusy} disabled={!typed.trim()}>
          {isBusy ? 'Logging in...' : 'Submit'}
        </Button>
        <Button disabled={isBusy} onClick={onClose}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
