// Plays an iPhone as its port is passed on to this machine: `node iphone.mjs <port> <its id> <picture> <diary>`.
import { appendFileSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';

const [port, udid, picture, diary] = process.argv.slice(2);
const values = {
  '/status': { ready: true },
  '/session': { sessionId: '1' },
  '/session/1/wda/screen': { screenSize: { width: 390, height: 844 }, scale: 3 },
  '/screenshot': readFileSync(picture, 'base64'),
};

createServer(async (request, response) => {
  let body = '';
  for await (const part of request) body += part;
  const { x, y } = /"x":(?<x>\d+),"y":(?<y>\d+)/.exec(body)?.groups ?? {};
  if (x) appendFileSync(diary, `${udid} is tapped at ${x},${y}\n`);
  response.end(JSON.stringify({ value: values[request.url] ?? null }));
}).listen(Number(port));
