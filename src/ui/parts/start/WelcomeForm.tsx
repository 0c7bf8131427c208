import { getDesktopApi } from '@zorvanta/platform';
import { type FormEvent, lazy, type ReactNode, Suspense, useState } from 'react';
import { useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { routePaths } from '../../routePaths.ts';
import { useFormDraft } from '../page/useFormDraft.ts';
import { createStartProject, type StartMode } from './createStartProject.ts';
import { StartIntentStep } from './StartIntentStep.tsx';
import styles from './start.module.css';
import { START_PAGE_TEXTS } from './startPageTexts.ts';
import { parseTargetUrl, type Target } from './targetUrl.ts';

const LocalUrlDialog = lazy(() =>
  import('./LocalUrlDialog.tsx').then(module => ({ default: module.LocalUrlDialog })),
);

interface WelcomeFormProps {
  /** Typed elsewhere already. */
  address?: string;
  /** Named elsewhere already, so that only the way to start is to be chosen. It may come late. */
  proposed?: Target;
  onCreatingChange?: (isCreating: boolean) => void;
  /** Stands below the address, and gets what has been typed of it. */
  children?: (typed: string) => ReactNode;
}

/** Asks for an address and for the way to start, and makes a project of them. */
export function WelcomeForm({ address = '', proposed, onCreatingChange, children }: WelcomeFormProps) {
  const navigate = useNavigate();
  const [typed, setTyped] = useState(address);
  const [target, setTarget] = useState<Target>();
  // Kept here, so that who goes back to correct the address need not write it again.
  const [{ task }, setDraft, empty] = useFormDraft<{ task: string }>('task', kept => ({ task: '', ...kept }));
  const [isCreating, setCreating] = useState(false);
  const [failure, setFailure] = useState<string>();

  const [taken, setTaken] = useState<Target>();
  if (proposed !== taken) {
    setTaken(proposed);
    // What the user types here goes before it.
    if (proposed && !typed && !target) {
      setTyped(proposed.url);
      setTarget(proposed);
    }
  }

  const changeCreating = (next: boolean) => {
    setCreating(next);
    onCreatingChange?.(next);
  };

  const start = async (mode: StartMode, initialMessage?: string) => {
    if (!target || isCreating) return;
    setFailure(undefined);
    changeCreating(true);
    try {
      const project = await createStartProject(target, mode, initialMessage);
      if (initialMessage) empty();
      await navigate(routePaths.projectAssistant(project.id));
    } catch (error) {
      console.error('[StartPage] Failed to create the project:', error);
      setFailure(error instanceof Error ? error.message : String(error));
      changeCreating(false);
    }
  };

  return (
    <div className={styles.centre}>
      {target ? (
        <StartIntentStep
          target={target}
          task={task}
          onTaskChange={task => setDraft({ task })}
          isCreating={isCreating}
          failure={failure}
          onStart={start}
          onBack={() => {
            setTarget(undefined);
            setFailure(undefined);
          }}
        />
      ) : (
        <>
          <UrlStep typed={typed} onType={setTyped} onAccept={setTarget} />
          {children?.(typed)}
        </>
      )}
    </div>
  );
}

interface UrlStepProps {
  typed: string;
  onType: (text: string) => void;
  onAccept: (target: Target) => void;
}

function UrlStep({ typed, onType, onAccept }: UrlStepProps) {
  const [refusal, setRefusal] = useState<string>();
  const [isOutOfReach, setOutOfReach] = useState(false);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    const result = parseTargetUrl(typed);
    if ('refusal' in result) setRefusal(result.refusal);
    else if (result.kind === 'localOrPrivate' && !getDesktopApi()) setOutOfReach(true);
    else if (result.signIn && !getDesktopApi()) setRefusal(START_PAGE_TEXTS.noPlaceForPasswords);
    else onAccept(result);
  };

  return (
    <form onSubmit={submit} noValidate className={styles.step}>
      <h1 id="url-prompt" className={styles.heading}>
        {START_PAGE_TEXTS.urlPrompt}
      </h1>
      <div className={styles.urlRow}>
        <Input
          autoFocus
          aria-labelledby="url-prompt"
          aria-describedby={refusal && 'url-refusal'}
          inputMode="url"
          autoComplete="url"
          autoCapitalize="none"
          spellCheck={false}
          placeholder="https://example.com"
          className={styles.url}
          value={typed}
          error={refusal !== undefined}
          onChange={event => {
            onType(event.target.value);
            setRefusal(undefined);
          }}
        />
        <Button type="submit" variant="primary" size="lg" data-testid="start-testing-btn">
          Continue
        </Button>
        <p id="url-refusal" role="alert" className={styles.refusal}>
          {refusal}
        </p>
      </div>
      {isOutOfReach && (
        <Suspense>
          <LocalUrlDialog address={typed.trim()} onClose={() => setOutOfReach(false)} />
        </Suspense>
      )}
    </form>
  );
}
