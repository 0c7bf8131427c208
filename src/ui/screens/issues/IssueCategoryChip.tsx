import { Server } from 'lucide-react';
import styles from './issues.module.css';
import { asWords } from './issueWords.ts';

/** What kind of fault it is. One of the surroundings is no fault of the app under test, and is not to be overlooked. */
export function IssueCategoryChip({ category }: { category: string }) {
  if (category !== 'environment') return asWords(category);
  return (
    <span className={styles.environment} title="Environment / infrastructure issue">
      <Server size={12} />
      {asWords(category)}
    </span>
  );
}
