/*
 * Draws the areas in their given order and finds the plan of each by name, ignoring case; the
 * first match wins, and an area without a name gets none. Which areas are open is kept by the
 * transcript, while the ticks belong to the caller.
 */
import type { PlanItem, ScopeArea } from '@zorvanta/engine-core';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import { ScopeAreaCard } from './ScopeAreaCard.tsx';
import styles from './ScopeAreaList.module.css';

interface ScopeAreaListProps {
  messageId: string;
  areas: readonly ScopeArea[];
  plans?: readonly PlanItem[];
  /** Places of the ticked areas. Without it none can be ticked. */
  ticked?: readonly number[];
  onTick?: (place: number) => void;
}

export function ScopeAreaList({ messageId, areas, plans = [], ticked, onTick }: ScopeAreaListProps) {
  const { opened, toggle } = useTranscript();
  return (
    <ol className={styles.areas}>
      {areas.map((area, index) => {
        // Built from the place, as names may be missing or repeated. The first area of "m1" is
        // "m1/areas/0".
        const place = `${messageId}/areas/${index}`;
        return (
          <ScopeAreaCard
            key={place}
            index={index}
            area={area}
            plan={plans.find(plan => area.name && plan.area.toLowerCase() === area.name.toLowerCase())}
            expanded={opened.has(place)}
            onToggle={() => toggle(place)}
            editMode={ticked !== undefined}
            checked={ticked?.includes(index) ?? false}
            onToggleChecked={() => onTick?.(index)}
          />
        );
      })}
    </ol>
  );
}
