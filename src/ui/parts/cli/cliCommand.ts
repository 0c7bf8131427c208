import { getWebClient } from '@zorvanta/platform';
import { COMMAND_LINE_TOOL } from '@zorvanta/shared/settings';

/** Whether there is a tool for it, and a web service that gives out keys. */
export const canRunFromCli = (): boolean =>
  COMMAND_LINE_TOOL.packageName !== '' && getWebClient() !== undefined;

export interface CliRun {
  key: string;
  /** One plan; the labels say nothing then. */
  planId?: string;
  labelIds?: readonly string[];
  isParallel?: boolean;
  /** Run on the engine that the tool itself is set up for. */
  isLocal?: boolean;
}

/** Ids of a shared project come from others, and the command is pasted into a terminal. */
const OWN_FORM = /^[A-Za-z0-9_-]+$/;

/** Null when one of the ids could say something else to a terminal. Without it, other plans would run. */
export function buildCliRunCommand(
  { key, planId, labelIds = [], isParallel = false, isLocal = false }: CliRun,
  { packageName, version, engineUrl, webApiUrl } = COMMAND_LINE_TOOL,
): string | null {
  const selection = planId ? [planId] : labelIds;
  if (![key, ...selection].every(id => OWN_FORM.test(id))) return null;
  return [
    webApiUrl && `ZORVANTA_API_URL=${webApiUrl}`,
    `ZORVANTA_SERVICE_KEY=${key}`,
    `npx -y ${packageName}@${version} run`,
    !isLocal && engineUrl && `--engine ${engineUrl}`,
    selection.length > 0 && `${planId ? '--plan-id' : '--label-ids'} ${selection.join(',')}`,
    isParallel && '--mode parallel',
  ]
    .filter(Boolean)
    .join(' ');
}

/** For the screen, which others may see as well. */
export function maskServiceKey(command: string): string {
  return command.replace(/(ZORVANTA_SERVICE_KEY=)\S+/, `$1${'•'.repeat(10)}`);
}
