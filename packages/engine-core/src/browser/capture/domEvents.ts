import type { DocumentNews, Glance } from '../../inPage/captureTools.ts';
import { formatTransientDomAnnotation } from '../../trace/transientAnnotations.ts';

export interface DomEvents extends Pick<DocumentNews, 'messages' | 'steps'>, Pick<Glance, 'scrolled'> {
  /** When the events before these were taken, in milliseconds since 1970. */
  since: number;
}

const LEAST_SCROLLING_PX = 10;
const MOST_MESSAGES = 10;
/** Such a message has come before the last picture and not since. */
export const SEEN_BEFORE = 'appeared in previous screenshot';
const MOST_STEPS = 5;

/** What the model could not see because it happened between two pictures, or nothing. */
export function formatDomEvents({ messages, steps, scrolled, since }: DomEvents): string | undefined {
  const lines = messages
    .toSorted((a, b) => a.from - b.from)
    .slice(-MOST_MESSAGES)
    .map(({ text, role, from, to, wasPictured }) => {
      const appeared = `T+${(Math.max(from - since, 0) / 1000).toFixed(1)}s`;
      // A picture that was taken again has never reached the agent.
      const history =
        wasPictured && from < since
          ? `${SEEN_BEFORE}, now gone`
          : `appeared ${appeared}, lasted ${Math.round(to - from)}ms`;
      return formatTransientDomAnnotation(text, `(role=${role}, ${history})`);
    });
  const { x, y } = scrolled;
  if (Math.max(Math.abs(x), Math.abs(y)) > LEAST_SCROLLING_PX) lines.push(`scrolled by ${x}px, ${y}px`);
  for (const { isHash, to } of steps.toSorted((a, b) => a.at - b.at).slice(-MOST_STEPS))
    lines.push(isHash ? `hash changed to ${to}` : `navigated to ${to}`);
  return lines.length > 0 ? ['[Between screenshots]', ...lines].join('\n') : undefined;
}
