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
    ask: (name, act) => (appStore.get(areAgentsAtWorkAtom) ? setDeed({ name, act }) : act()),
    question: deed && (
      <Question
        title={`${deed.name}?`}
        text="An agent is still working. It would be stopped, and its work could not go on."
        accept={deed.name}
        isDangerous
        onAnswer={accepted => {
          setDeed(undefined);
          if (accepted) deed.act();
        }}
      />
    ),
  };
}
