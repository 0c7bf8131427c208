import { Link, type LinkProps } from 'react-router';
import styles from './start.module.css';

/** Another way than the one that most people take. */
export const QuietLink = (props: LinkProps) => <Link {...props} className={styles.quietLink} />;
