/** What the product is and how it is used, for questions about it. Keep it true: users are told nothing else. */
export const PRODUCT_INFO = `Zorvanta is a desktop application in which AI agents test web and phone apps before a release.

What to write in the chat:
- "Test the cart", "Does the login reject a wrong password?": one agent tries just that, in a real Chromium browser or on the phone.
- "Test the app": an agent looks around, then the riskiest areas are tested.
- "Re-test this on a phone's width", "Go deeper into the checkout": goes on from earlier results.
- "Run my saved plans": repeats saved tests, with a verdict for every step.
A message can name another address and have files attached. A question gets its answer while agents go on. Any other message, and the Stop button, ends the work under way.

What comes back: a card with a verdict (ship or not), each issue with steps and screenshots, and what was not tested. Issues can be confirmed, dismissed and tested again. A tested area can be saved as a test plan; the sidebar lists all plans, and each can be run from its own page, too.

Phones: choose "Mobile" as the target type under "Advanced config" when you create a project, then the device and the app. An Android phone or emulator needs Android's platform tools (adb) on this machine, an iPhone or its simulator a Mac with Xcode. The chat shows it live, unless it is a real iPhone.

Test accounts: type them into the chat or add them in the project's settings. They stay on this machine.

Limits: no desktop apps, no real payments, no reading of mail, no solving of CAPTCHAs, no load tests, no runs on a schedule.

Setup: the agents need a key for a language model from Google, Anthropic or OpenAI, or for a server that speaks OpenAI's chat completions; it is entered in the settings. Everything is kept on this machine; the model's provider sees what agents see. The application starts with "npm start" in its folder and needs Node.js 18 or later.`;
