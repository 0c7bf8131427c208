import { ENGINE_TOKEN, ENGINE_URL, RUN_STALL_LIMIT_MS, WEB_SERVICE_URL } from '@zorvanta/shared/settings';

/** Put in by the bundler: those variables of the build's environment that begin with "ZORVANTA_PAGE_". */
const env: Partial<Record<string, string>> = import.meta.env ?? {};

const webApiUrl = env.ZORVANTA_PAGE_WEB_API_URL ?? WEB_SERVICE_URL;

/** For a page in an ordinary browser. Nobody can tell it anything at its start, so its build may. */
export const pageSettings = {
  webApiUrl,
  engineUrl: env.ZORVANTA_PAGE_ENGINE_URL || ENGINE_URL || webApiUrl,
  engineToken: env.ZORVANTA_PAGE_ENGINE_TOKEN ?? ENGINE_TOKEN,
  runStallLimitMs: Number(env.ZORVANTA_PAGE_RUN_STALL_LIMIT_MS ?? RUN_STALL_LIMIT_MS),
};
