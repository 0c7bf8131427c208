import { FoldVertical } from 'lucide-react';
import styles from './SummarizedNotice.module.css';

/** From here on the agent remembers what was before in a few words. */
export const SummarizedNotice = () => (
  <p className={styles.notice}>
    <FoldVertical size={14} />
    Chat context summarized
  </p>
);
