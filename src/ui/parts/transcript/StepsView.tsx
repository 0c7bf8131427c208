import { Eye } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import blockHeader from './blockHeader.module.css';
import { StepList } from './StepRow.tsx';
import { StepsToggle } from './StepsToggle.tsx';
import { type BlockProps, useTranscript } from './transcriptContext.ts';

/** So many of the latest steps stay in view while the agent works; the earlier ones fold. */
const IN_VIEW = 5;

export function StepsView({ block, turn, place, isLastTurn }: BlockProps<'steps'>) {
  const { opened, openPictures, isBusy, host } = useTranscript();
  const { steps, isFolded } = block;
  const foldedCount = isFolded ? steps.length : Math.max(0, steps.length - IN_VIEW);
  const folded = steps.slice(0, foldedCount);
  return (
    <div>
      {foldedCount > 0 && (
        <div className={blockHeader.header}>
          <StepsToggle steps={folded} place={place} which={isFolded ? '' : 'earlier '} />
          {isFolded && (
            <Button size="sm" variant="ghost" icon={<Eye size={14} />} onClick={() => openPictures(turn)}>
              Images
            </Button>
          )}
        </div>
      )}
      <StepList
        steps={opened.has(place) ? steps : steps.slice(foldedCount)}
        turn={turn}
        isLive={isBusy && isLastTurn && !isFolded && !host.isWatchedElsewhere}
      />
    </div>
  );
}
