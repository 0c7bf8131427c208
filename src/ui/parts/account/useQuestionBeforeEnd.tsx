/*
 * Puts a question before an act that would stop working agents. With no agent at work, the act
 * runs at once. Otherwise it is kept in state, and the caller has to draw the returned question
 * for the user to see it; the answer clears the state and, if it is yes, runs the act.
 */
import { appStore, areAgentsAtWorkAtom } from '@zorvanta/platform';
import { type ReactNode, useState } from 'react';
import { Question } from '../../kit/Question.tsx';

interface Deed {
  name: string;
  act: () => void;
}

/** For what ends all agents: asks first while one works. */
export function useQuestionBeforeEnd(): {
  question: ReactNode;
  ask: (name: string, act: () => void) => void;
} {
  const [deed, setDeed] = useState<Deed>();
  return {
    // Read at the moment of asking rather than subscribed to, so the caller is not drawn again
    // whenever agents start or stop.
    ask: (name, act) => (appStore.get(areAgentsAtWorkAtom) ? setDeed({ name, act }) : act()),
    question: deed && (
      <QuestionBeforeEnd
        deed={deed.name}
        onAnswer={accepted => {
          // Closes the question first. The act can still run, since this callback holds the deed
          // it was drawn with.
          setDeed(undefined);
          if (accepted) deed.act();
        }}
      />
    ),
  };
}

interface QuestionBeforeEndProps {
  /** What the user is about to do. */
  deed: string;
  onAnswer: (accepted: boolean) => void;
}

export const QuestionBeforeEnd = ({ deed, onAnswer }: QuestionBeforeEndProps) => (
  <Question
    title={`${deed}?`}
    text="An agent is still working. It would be stopped, and its work could not go on."
    accept={deed}
    isDangerous
    onAnswer={onAnswer}
  />
);
