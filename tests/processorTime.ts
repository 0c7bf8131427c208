/** What a computation costs this thread, in milliseconds: the time that passes also tells how busy the machine is. */
export function processorTime(compute: () => unknown): number {
  const start = process.threadCpuUsage();
  compute();
  const { user, system } = process.threadCpuUsage(start);
  return (user + system) / 1000;
}
