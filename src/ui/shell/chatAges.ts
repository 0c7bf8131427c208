const DAY_MS = 24 * 60 * 60 * 1000;

const AGES = ['Today', 'Yesterday', 'Last 7 days', 'Older'] as const;
type Age = (typeof AGES)[number];

/** Groups chats by the day of their last change. Groups without a chat are left out, and the order within one stays. */
export function groupChatsByAge<Chat extends { updatedAt: number }>(
  sessions: readonly Chat[],
  now = new Date(),
): { label: Age; sessions: Chat[] }[] {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const ageOf = ({ updatedAt }: Chat): Age => {
    if (updatedAt >= midnight) return 'Today';
    if (updatedAt >= midnight - DAY_MS) return 'Yesterday';
    return updatedAt >= midnight - 7 * DAY_MS ? 'Last 7 days' : 'Older';
  };
  const groups = Map.groupBy(sessions, ageOf);
  return AGES.flatMap(label => {
    const grouped = groups.get(label);
    return grouped ? { label, sessions: grouped } : [];
  });
}
