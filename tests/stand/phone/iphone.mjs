// Plays an iPhone as its port is passed on to this machine: `node iphone.mjs <port> <its id> <picture> <diary> <app>`. The
// last three are files; the last one names the app that is open.
import { appendFileSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';

const [port, udid, picture, diary, app] = process.argv.slice(2);
const rect = { x: 0, y: 0, width: 100, height: 40 };
const values = {
  '/status': { ready: true },
  '/session': { sessionId: '1' },
  '/session/1/wda/screen': { screenSize: { width: 390, height: 844 }, scale: 3 },
  '/screenshot': readFileSync(picture, 'base64'),
  '/source?format=json': {
    type: 'Application',
    children: [
      ...[{ type: 'Button', label: 'Pay', name: null, value: null, isVisible: '1', isEnabled: '0', rect }],
      ...[
        { type: 'TextView', label: 'Note', name: 'note', value: 'Hi', isVisible: '1', isEnabled: '1', rect },
      ],
      ...[{ type: 'StaticText', label: 'Further down', isVisible: '0', isEnabled: '1', rect }],
      {
        type: 'ScrollView',
        children: [
          {
            type: 'Other',
            label: 'Lamp €435.00',
            children: [{ type: 'Other', label: 'Lamp €435.00', isVisible: '1', rect }],
          },
          { type: 'Other', label: 'Vertical scroll bar, 1 page', isVisible: '1', rect },
        ],
      },
    ],
  },
  get '/wda/activeAppInfo'() {
    return { bundleId: readFileSync(app, 'utf8') };
  },
};

createServer(async (request, response) => {
  let body = '';
  for await (const part of request) body += part;
  const { x, y } = /"x":(?<x>\d+),"y":(?<y>\d+)/.exec(body)?.groups ?? {};
  if (x) appendFileSync(diary, `${udid} is tapped at ${x},${y}\n`);
  response.end(JSON.stringify({ value: values[request.url] ?? null }));
}).listen(Number(port));
