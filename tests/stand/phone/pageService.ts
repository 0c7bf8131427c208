import type { Channel } from './adbTransport.ts';
import type { Screen } from './screen.ts';

/** What the web views of an app tell whoever debugs it, by way of adb: "localabstract:webview_devtools_remote_2001". */
export async function servePages(service: string, channel: Channel, screen: Screen): Promise<void> {
  const [, process] = /^localabstract:webview_devtools_remote_(\d+)$/.exec(service) ?? [];
  const pages = await screen.pagesOf(Number(process));
  let request = '';
  while (pages && !request.includes('\r\n\r\n')) {
    const part = await channel.read();
    if (!part) return;
    request += part;
  }
  // Where nobody listens, adb hangs up.
  if (!pages) return;
  const body = JSON.stringify(pages);
  const head = ['HTTP/1.1 200 OK', 'Content-Type: application/json', `Content-Length: ${body.length}`];
  await channel.write(Buffer.from(`${head.join('\r\n')}\r\nConnection: close\r\n\r\n${body}`));
}
