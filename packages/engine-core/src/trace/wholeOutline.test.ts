/*
 * Drives an agent through four clicks against a browser service that records which kind of outline
 * each click asks for. The service answers with a short whole outline first and with very long
 * ones afterwards. The recorded requests must go whole, changes, whole, changes.
 */
import { expect, test } from 'vitest';
import type { BrowserActionRequest, EnvState } from '../contracts/browserService.ts';
import { callTool, newSmallAgent, say } from '../runtime/runtime.fixture.ts';

test('an agent that knows no whole page any more is shown one, once for each answer', async () => {
  const asked: unknown[] = [];
  const { agent, session, script } = newSmallAgent({
    deps: {
      computerUseService: {
        async invoke({ args }: BrowserActionRequest): Promise<EnvState> {
          // Noted before the outline is made, so `asked.length` is 1 during the first request: its
          // whole outline repeats 10 characters, and later ones 50,000.
          asked.push(args.fullSnapshot === true ? 'whole' : 'changes');
          const isWhole = args.fullSnapshot === true;
          // The application loads after its first outline was taken, and says it all in one change.
          const aiSnapshot = `- text: ${'x'.repeat(isWhole && asked.length === 1 ? 10 : 50_000)}`;
          const snapshotKind = isWhole ? 'full' : 'incremental';
          return { screenshot: 'UE5H', url: 'https://app.test/', aiSnapshot, snapshotKind };
        },
        async cleanupSession() {},
      },
    },
  });
  const click = (ref: string) => callTool('click_at', { ref });
  // The first answer clicks e1 and e2 together, the next two answers click once each, so `asked`
  // lists e1 to e4 in order.
  script([...click('e1'), ...click('e2')], click('e3'), click('e4'), say('Done'));
  await agent.sendMessage(session, 'Try the app');
  expect(asked).toEqual(['whole', 'changes', 'whole', 'changes']);
});
