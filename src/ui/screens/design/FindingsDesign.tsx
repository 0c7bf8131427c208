/*
 * Shows the findings card inside a real chat transcript. The chosen verdict becomes the data of a
 * single invented message, the transcript hands that message to the card of the host, and the card
 * reads the findings back out of it. Its buttons do nothing.
 */
import { IDLE } from '@zorvanta/platform';
import { useMemo, useState } from 'react';
import { useSearchParams } from 'react-router';
import { ChatTranscript } from '../../parts/transcript/ChatTranscript.tsx';
import type { CardProps } from '../../parts/transcript/transcriptContext.ts';
import { findingsOf } from '../chat/cards/findings/cardData.ts';
import { FindingsReport } from '../chat/cards/findings/FindingsReport.tsx';
import { DesignPage } from './DesignPage.tsx';
import { findingsSample, VERDICTS } from './findingsSample.ts';
import { SAMPLE_PROJECT } from './sampleRuns.ts';

export function FindingsDesign() {
  const [verdict, setVerdict] = useState<(typeof VERDICTS)[number]['value']>('ship_with_known_risks');
  // Memoized, so the transcript gets the same list until another verdict is chosen.
  const messages = useMemo(
    () => [
      {
        ...{ id: verdict, sessionId: SAMPLE_PROJECT, role: 'model' as const, timestamp: 0 },
        ...{
          text: '',
          actionName: 'present_checkpoint',
          actionArgs: { type: 'findings', data: findingsSample(verdict) },
        },
      },
    ],
    [verdict],
  );
  // The key mounts a new transcript for each verdict, so nothing opened or decided in one card is
  // carried into the next.
  return (
    <DesignPage
      caption="Findings sandbox — design the checkpoint card & its button tooltips"
      options={VERDICTS}
      value={verdict}
      onChange={setVerdict}
    >
      <ChatTranscript
        key={verdict}
        messages={messages}
        activity={IDLE}
        host={HOST}
        screenshots={{}}
        onScreenshotsNeeded={nothing}
      />
    </DesignPage>
  );
}

const nothing = async () => {};

/**
 * With "?deletedSavedPlan=1" in the address, the plan at place 0 counts as gone; without it no
 * place has a plan.
 */
function SampleCard({ message }: CardProps) {
  const [search] = useSearchParams();
  const isDeleted = search.get('deletedSavedPlan') === '1';
  return (
    <FindingsReport
      data={findingsOf(message)}
      place={message.id}
      projectId={SAMPLE_PROJECT}
      isLatest
      stateOf={() => undefined}
      onDecide={nothing}
      onCopied={nothing}
      onRetest={nothing}
      planOf={place => (isDeleted && place === 0 ? 'gone' : undefined)}
      onSavePlan={nothing}
      onOpenPlan={nothing}
    />
  );
}

const HOST = { Card: SampleCard };
