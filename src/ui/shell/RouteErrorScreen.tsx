/*
 * Reports the error that a route has thrown and shows a screen from which the user can reload. The
 * error comes from the router, is turned into one message and goes both to the crash report and to
 * the log. The reload button passes through the question hook, whose question is drawn beside the
 * screen.
 */
import { logOf, postAppCrash } from '@zorvanta/platform';
import { CircleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { isRouteErrorResponse, useRouteError } from 'react-router';
import { Button } from '../kit/Button.tsx';
import { Logo } from '../kit/Logo.tsx';
import { useQuestionBeforeEnd } from '../parts/account/useQuestionBeforeEnd.tsx';
import { ClosingWindow } from './ClosingWindow.tsx';
import styles from './RouteErrorScreen.module.css';

/** Takes the place of the whole window when a page fails while it is shown. */
export function RouteErrorScreen() {
  const error = useRouteError();
  // Bound to the error, so that drawing the screen again, as when the question opens, does not
  // report the same crash twice.
  useEffect(() => {
    const stack = error instanceof Error ? error.stack : undefined;
    const message = routeErrorMessage(error);
    postAppCrash(message, stack, { source: 'route_error_boundary' });
    logOf('route_error_boundary', 'renderer')('error', message, { stack });
  }, [error]);
  // Agents work on behind a page that has failed.
  const { question, ask } = useQuestionBeforeEnd();
  return (
    <>
      <ErrorScreen onReload={() => ask('Reload App', () => location.reload())} />
      {question}
      <ClosingWindow />
    </>
  );
}

/**
 * Anything can be thrown, so each kind has its own words. A response with status 404 and no status
 * text gives "Error 404"; an object of an unknown kind gives the fixed sentence.
 */
function routeErrorMessage(error: unknown): string {
  if (isRouteErrorResponse(error)) return error.statusText || `Error ${error.status}`;
  if (error instanceof Error) return error.message;
  return typeof error === 'string' ? error : 'An unexpected error occurred';
}

function ErrorScreen({ onReload }: { onReload: () => void }) {
  return (
    <main className={styles.screen}>
      <Logo />
      <span className={styles.sign}>
        <CircleAlert size={28} />
      </span>
      <h1 className={styles.heading}>Something went wrong</h1>
      <p className={styles.words}>
        The application encountered an unexpected error.
        <br />
        Please reload to continue.
      </p>
      <Button variant="primary" onClick={onReload}>
        Reload App
      </Button>
    </main>
  );
}
