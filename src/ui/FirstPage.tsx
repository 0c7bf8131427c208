/*
 * Draws the first page and, through `Host`, a line on the state of the desktop application. `Host`
 * asks for the version after the first render, and the answer or the failure lands in state and
 * draws the line again.
 */
import { getDesktopApi } from '@zorvanta/platform';
import { useEffect, useState } from 'react';
import './FirstPage.css';

/** What a new user sees first: what this is, what it is for, and which version runs. */
export function FirstPage() {
  return (
    <main className="first-page">
      <img className="first-page-mark" src="./icon.svg" alt="" />
      <h1>Zorvanta</h1>
      <p className="first-page-purpose">
        AI agents that use your web and mobile apps the way people do, and give a verdict for every step.
      </p>
      <Host />
    </main>
  );
}

function Host() {
  const host = getDesktopApi();
  const [version, setVersion] = useState<string>();
  const [failure, setFailure] = useState<string>();

  // Without a host nothing is asked. A rejected promise ends in `failure`, so it does not go
  // unhandled.
  useEffect(() => {
    host?.app.getVersion().then(setVersion, error => setFailure(error.message));
  }, [host]);

  if (!host) {
    return (
      <p className="first-page-note">
        This page runs in an ordinary browser. Tests need the desktop application, which opens a window of its
        own.
      </p>
    );
  }
  if (failure) return <p className="first-page-note">The application does not answer: {failure}</p>;
  // Until the answer comes, `version` is undefined and the paragraph stays empty.
  return <p className="first-page-version">{version && `Version ${version}`}</p>;
}
