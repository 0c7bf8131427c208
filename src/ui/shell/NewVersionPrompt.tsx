/*
 * Offers a reload once the watch reports a new build. Accepting does not reload at once: the
 * reload is handed to the question hook as a callback. "Later" hides the card but leaves the watch
 * running, so another report shows it again.
 */
import { CloudDownload } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useQuestionBeforeEnd } from '../parts/account/useQuestionBeforeEnd.tsx';
import { loadWholeBuild, watchForNewBuild } from './newBuild.ts';
import { PromptCard } from './PromptCard.tsx';

/** For a page that a web service serves: it may stay open for weeks. */
export function NewVersionPrompt() {
  const [isOffered, setOffered] = useState(false);
  useEffect(() => {
    void loadWholeBuild();
    // What the watch returns is the effect's cleanup.
    return watchForNewBuild(() => setOffered(true));
  }, []);
  const { question, ask } = useQuestionBeforeEnd();
  if (!isOffered) return null;
  return (
    <>
      <PromptCard
        icon={CloudDownload}
        title="New version available"
        accept="Reload"
        onAccept={() => ask('Reload', () => location.reload())}
        onLater={() => setOffered(false)}
      />
      {question}
    </>
  );
}
