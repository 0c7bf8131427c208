/*
 * Turns an activity entry into a sentence, finds the plan it can link to, and words its age.
 */
import type { ActivityEntry } from '@zorvanta/platform';
import { DATE } from '../../kit/times.ts';
import { formatRelativeTime } from '../../parts/run/runTimes.ts';

/** With the name of what was done it to, and without. */
const PHRASES: Record<string, [named: string, unnamed: string] | undefined> = {
  plan_created: ['created test plan', 'created a test plan'],
  plan_edited: ['edited test plan', 'edited a test plan'],
  plan_deleted: ['deleted test plan', 'deleted a test plan'],
  run_started: ['started a run of', 'started a run'],
};

export function describeActivity({ actor, action, entityName, summary }: ActivityEntry): string {
  // Uses `||` rather than `??`, so that a name or email of nothing but spaces is passed over too.
  const who = actor.isViewer ? 'You' : actor.name?.trim() || actor.email?.trim() || 'A teammate';
  if (action === 'share_toggled') {
    const deed = summary?.orgShared
      ? 'shared this project with the organization'
      : 'stopped sharing this project';
    return `${who} ${deed}`;
  }
  const phrases = PHRASES[action];
  // An action without phrases still gets a sentence, if a general one.
  if (!phrases) return `${who} updated this project`;
  const name = entityName?.trim();
  return name ? `${who} ${phrases[0]} ${name}` : `${who} ${phrases[1]}`;
}

/** The plan that an entry is about, unless it is gone. */
export function planOfActivity(entry: ActivityEntry): string | undefined {
  // Has to come first, because the entry of a deleted plan can still carry its id.
  if (entry.action === 'plan_deleted') return undefined;
  return entry.entityType === 'test_plan' ? entry.entityId : entry.summary?.testPlanId;
}

const DAY_MS = 24 * 60 * 60_000;

export function formatTimeAgo(time: number, now = Date.now()): string {
  const days = Math.floor((now - time) / DAY_MS);
  if (days < 7) return formatRelativeTime(time, now);
  const weeks = Math.floor(days / 7);
  if (weeks < 5) return `${weeks}w ago`;
  // At least 35 days have passed here, so this never gives 0. From 360 days on it reaches 12, and
  // the date is shown instead.
  const months = Math.floor(days / 30);
  return months < 12 ? `${months}mo ago` : DATE.format(time);
}
