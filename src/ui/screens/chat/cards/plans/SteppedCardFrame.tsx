/*
 * Puts its children into an InfoCard and, when count is above 1, adds the position to the label
 * and prev and next buttons to the header. It keeps no index of its own: a click hands the wanted
 * index to onIndexChange, and the label moves on once the caller passes a new currentIndex.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../../../kit/Button.tsx';
import { InfoCard } from '../../../../parts/transcript/InfoCard.tsx';

export interface SteppedCardFrameProps {
  icon: LucideIcon;
  label: string;
  count: number;
  /** Counted from 0. */
  currentIndex: number;
  onIndexChange: (index: number) => void;
  navDisabled?: boolean;
  children: ReactNode;
}

/** Shows one of several things at a time. */
export function SteppedCardFrame(props: SteppedCardFrameProps) {
  const { icon, label, count, currentIndex, onIndexChange, navDisabled = false, children } = props;
  // With count 3 and currentIndex 0 the label ends in "1/3", prev would ask for -1 and is
  // disabled, and next asks for 1.
  const step = (name: string, index: number) => (
    <Button
      size="sm"
      variant="ghost"
      disabled={navDisabled || index < 0 || index >= count}
      onClick={() => onIndexChange(index)}
    >
      {name}
    </Button>
  );
  return (
    <InfoCard
      icon={icon}
      label={count > 1 ? `${label}, ${currentIndex + 1}/${count}` : label}
      headerRight={
        count > 1 && (
          <>
            {step('prev', currentIndex - 1)}
            {step('next', currentIndex + 1)}
          </>
        )
      }
    >
      {children}
    </InfoCard>
  );
}
