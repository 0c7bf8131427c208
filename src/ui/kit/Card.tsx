import { Link, type LinkProps } from 'react-router';
import styles from './Card.module.css';
import { classNames } from './classNames.ts';

/** The class of whatever is a card and can be clicked; it brightens under the pointer. */
export const CARD_SURFACE = styles.surface;

/** A link inside the application, drawn as a card. */
export function CardLink({ className, ...others }: LinkProps) {
  return <Link {...others} className={classNames(CARD_SURFACE, styles.link, className)} />;
}
