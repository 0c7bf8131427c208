// `npm run stand`: a scripted model, a shop with known defects and a phone that shows it, so that the product can be
// tried without a key.
import { demoScenario, STAND_KEY, startScriptedModel } from '../tests/stand/model/index.ts';
import { SHOP_APP, startStandPhone } from '../tests/stand/phone/index.ts';
import { startSite } from '../tests/stand/site/index.ts';

// The same addresses every time, so that what was entered in the application stays right.
// The application's own self-test looks for the shop at port 3001.
const model = await onPort(3002, port => startScriptedModel({ scenario: demoScenario, port }));
const site = await onPort(3001, port => startSite({ port }));
const phone = await startStandPhone({ shopUrl: site.url, public: true });

console.log(`
The shop under test   ${site.url}
Its defects           ${site.url}/defects
The model finds this  ${site.url}/defects/lamp/b
Everything else       ${site.url}/stand

To let the application use the scripted model, enter in its settings:
  OpenAI key          ${STAND_KEY}
  OpenAI base URL     ${model.baseURLs.openai}

To test the shop on a phone, make a project with the target type "Mobile":
  Device              Connected Device, ${phone.serial} (it needs adb: \`adb devices\` lists it)
  App                 ${SHOP_APP}, or an edition of it: /defects/lamp/b is com.stand.lamp.b

Ctrl+C ends all of them, the phone included.`);

async function onPort<T>(port: number, start: (port: number) => Promise<T>): Promise<T> {
  try {
    return await start(port);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    console.log(`Port ${port} is taken; using another.`);
    return start(0);
  }
}
