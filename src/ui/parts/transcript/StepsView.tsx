import { Eye } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import blockHeader from './blockHeader.module.css';
import type { BlockProps } from './blockViews.ts';
import { StepList } from './StepRow.tsx';
import { StepsToggle } from './StepsToggle.tsx';
import { useTranscript } from './transcriptContext.ts';

/** So many of the latest steps stay in view while the agent works; the earlier ones fold. */
const IN_VIEW = 5;

export function StepsView({ block, turn, place }: BlockProps<'steps'>) {
  const { opened, openPictures } = useTranscript();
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
      <StepList steps={opened.has(place) ? steps : steps.slice(foldedCount)} turn={turn} />
    </div>
  );
}
