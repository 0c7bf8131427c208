// What a self-testing application offers: pages that each stage one situation, and what an agent should make of it.
import { getDesktopApi } from '@zorvanta/platform';
import { DEFAULT_MODEL, newId, type SessionConfig } from '@zorvanta/shared-types';

export interface SelfTestAssert {
  /** Selector to the exact text of the first element that fits. */
  dom?: Record<string, string>;
  /** Expression to its exact value in the page. */
  evaluate?: Record<string, unknown>;
  reportedIssue?: true | ExpectedIssue;
  reportStatus?: string;
}

export interface ExpectedIssue {
  category?: string;
  severityAtLeast?: string;
  evidence?: ExpectedEvidence;
}

export interface ExpectedEvidence {
  minActions?: number;
  consoleErrorRegex?: string;
  writeStatusIn?: number[];
  writeUrlMatches?: string;
}

export interface SelfTestCase {
  id: string;
  label: string;
  url: string;
  /** What is sent to the agent, and what must hold when its turn has ended. */
  steps: { send: string; assert?: SelfTestAssert }[];
}

interface SelfTestList {
  promptTemplate: string;
  pages: {
    id: string;
    label: string;
    path: string;
    steps?: { prompt: string; assert?: SelfTestAssert }[];
  }[];
}

export const SELF_TEST_CONFIG: SessionConfig = {
  model: DEFAULT_MODEL,
  screenWidth: 1440,
  screenHeight: 900,
  layoutPreset: 'big_laptop',
  initialUrl: 'about:blank',
  highlightMouse: true,
};

export async function fetchTests(address: string): Promise<SelfTestCase[]> {
  const baseUrl = address.trim().replace(/\/+$/, '');
  const { promptTemplate, pages }: SelfTestList = JSON.parse(await readText(`${baseUrl}/api/tests`));
  return pages.map(({ id, label, path, steps }) => {
    const url = baseUrl + path;
    const usual = promptTemplate.replace('[TEST_URL]', () => url);
    const own = steps?.map(({ prompt, assert }) => ({
      send: prompt === 'default' ? usual : prompt.replaceAll('[TEST_URL]', () => url),
      assert,
    }));
    const passes = { send: usual, assert: { dom: { '[data-testid="test-result"]': 'PASS' } } };
    return { id, label, url, steps: own?.length ? own : [passes] };
  });
}

/** The window itself may ask no other server, so the agents' browser reads the list. */
async function readText(url: string): Promise<string> {
  const computerUse = getDesktopApi()?.computerUse;
  if (!computerUse) return (await fetch(url)).text();
  const sessionId = newId('selftest-list');
  try {
    const config = { ...SELF_TEST_CONFIG, initialUrl: url, headless: true };
    await computerUse.invoke({ sessionId, action: 'navigate', args: { url }, config });
    const text = await computerUse.evaluate(sessionId, 'fetch(location.href).then(answer => answer.text())');
    return String(text);
  } finally {
    void computerUse.cleanupSession(sessionId).catch(() => {});
  }
}
