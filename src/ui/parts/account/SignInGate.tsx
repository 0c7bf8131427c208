/*
 * Fills the place of a project's page while the gate holds it back: a waiting text during the
 * check, then a way to sign in. On the desktop that is the start page. In a browser the tab goes
 * to the web service's login page, unless it was sent there within the last minute; then the
 * sign-in panel is offered here.
 */
import { getDesktopApi } from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import { Navigate } from 'react-router';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';
import type { AuthGateState } from './authGate.ts';
import { loginPageOf, mayRedirectToLogin } from './loginPage.ts';
import { SignInPanel } from './SignInPanel.tsx';
import { useAuth } from './useAuth.ts';

interface SignInGateProps {
  state: Exclude<AuthGateState, 'allow'>;
}

/** Stands in the place of a project's page until somebody is signed in. */
export function ProjectSignInGate({ state }: SignInGateProps) {
  if (state === 'checking') return <EmptyState title="Checking authentication…" />;
  // The start page asks for the sign-in.
  return getDesktopApi() ? <Navigate to={FIXED_ROUTES.HOME} replace /> : <WebLogin />;
}

function WebLogin() {
  const { webApiUrl = '' } = useAuth();
  // Begins as true, so that the panel does not flash up before the effect has decided.
  const [isLeaving, setLeaving] = useState(true);
  useEffect(() => {
    // Asking also notes the time, so ask just when a yes is followed by leaving. The replacement
    // keeps this page out of the history, where "Back" would run into the redirect again.
    if (mayRedirectToLogin()) location.replace(loginPageOf(webApiUrl));
    else setLeaving(false);
  }, [webApiUrl]);
  if (isLeaving) return <EmptyState title="Redirecting to login…" />;
  return (
    <EmptyState title="Log in to view this project" action={<SignInPanel />}>
      This page requires a Zorvanta account.
    </EmptyState>
  );
}
