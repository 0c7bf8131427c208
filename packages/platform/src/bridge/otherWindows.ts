/** Hears what other windows of this application tell by that name, and gives the way to tell them. */
export function joinOtherWindows<Message>(
  name: string,
  hear: (message: Message) => void,
): BroadcastChannel | undefined {
  // Without a window there are no others, and an open channel would keep a process of Node alive.
  if (!globalThis.window) return undefined;
  const channel = new BroadcastChannel(name);
  channel.onmessage = ({ data }: MessageEvent<Message>) => hear(data);
  return channel;
}
