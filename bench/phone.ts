// What we add to a call of the bare device server, and how a phone copes with those who watch it.
import { setTimeout as pause } from 'node:timers/promises';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { cameraOf } from '../packages/platform/src/media/phoneCamera.ts';
import { createPhones, type Phones } from '../src/main/phones/phones.ts';
import { SERVER_SCRIPT, ServerProcess } from '../src/main/phones/serverProcess.ts';
import { type StandPhone, startStandPhone } from '../tests/stand/phone/index.ts';
import { median, type Report } from './figure.ts';

const CALLS = 60;
const WATCHERS = 3;
const WATCHED_MS = 5000;

export async function measure(report: Report): Promise<void> {
  const phone = await startStandPhone();
  // Before createPhones and before the bare server starts, so that both ways to the phone begin
  // with the same environment.
  Object.assign(process.env, phone.environment);
  const phones = createPhones({
    getProjectCredentialSecret: async () => '',
    listProjectSecrets: async () => [],
  });
  await measureCalls(phone, phones, report);
  await measurePictures(phone, phones, report);
  await phones.end();
  await phone.end();
}

/** The two take turns, so that whatever else the machine does strikes both. */
async function measureCalls(phone: StandPhone, phones: Phones, report: Report): Promise<void> {
  // The screen's own time would hide the difference.
  const still = phone.disturb(/input tap/, { answer: { text: '' } });
  const bare = new Client({ name: 'bench', version: '1' });
  await bare.connect(new ServerProcess(SERVER_SCRIPT));
  // The session s1 is tied to the phone before the first call through it; the bare way names the
  // phone in its arguments instead.
  phones.agents.setDevice('s1', phone.serial, undefined, 'android');
  const name = 'mobile_click_on_screen_at_coordinates';
  const point = { x: 100, y: 100 };
  const ways = {
    bare: () => bare.callTool({ name, arguments: { device: phone.serial, ...point } }),
    ours: () => phones.agents.callTool('s1', name, point),
  };
  const times = { bare: [] as number[], ours: [] as number[] };
  // The first calls find the phone and do not count.
  for (let call = -2; call < CALLS; call++) {
    for (const way of ['bare', 'ours'] as const) {
      const start = performance.now();
      // Awaited one by one, so the two ways never compete for the phone.
      await ways[way]();
      // With call running from -2 to 59, two rounds are dropped and 60 times remain for each way.
      if (call >= 0) times[way].push(performance.now() - start);
    }
  }
  await bare.close();
  still();
  const [value, against] = [median(times.ours), median(times.bare)];
  // The goal allows 5 ms on top of the bare call. With medians of 20 ms bare and 23 ms ours, the
  // goal is 25 and the ratio 1.15.
  report({ name: 'a tap', value, unit: 'ms', goal: against + 5, against, ratio: value / against });
}

async function measurePictures(phone: StandPhone, phones: Phones, report: Report): Promise<void> {
  // The phone's screen starts with the first look.
  await phone.page();
  const times: number[] = [];
  let underWay = 0;
  let most = 0;
  // Stands between the cameras and the real phone to time each picture and to count how many are
  // being taken at the same moment.
  const device = {
    async takeScreenshot(id: string) {
      // Counted before the first await, so a second request that arrives while this one is waiting
      // is seen as overlapping.
      most = Math.max(most, ++underWay);
      const start = performance.now();
      const base64 = await phones.devices.takeScreenshot(id);
      times.push(performance.now() - start);
      underWay--;
      return { base64, mimeType: 'image/png' };
    },
  };
  const watcher = { show() {}, miss: (error: unknown) => console.error(error) };
  // Each watcher asks cameraOf anew, but with the same device object and the same phone, as
  // separate viewers of one phone would.
  const watching = Array.from({ length: WATCHERS }, () =>
    cameraOf(device, { id: phone.serial, platform: 'android' }).watch(watcher),
  );
  await pause(WATCHED_MS);
  for (const stop of watching) stop();
  while (underWay) await pause(10);
  report({ name: 'a live picture', value: median(times), unit: 'ms' });
  // A value of 1 means that the watchers never had two pictures taken at once; 3 would mean that
  // each of them had its own under way.
  report({ name: 'live pictures under way at once', value: most, unit: 'pictures', goal: 1 });
}
