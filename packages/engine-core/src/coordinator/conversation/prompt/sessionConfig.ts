/*
 * Writes the part of the lead agent's prompt that belongs to one chat: the date, the platform or
 * viewport, and the app under test. The address goes in under a fixed label on a line of its own,
 * and `addressIn` finds it again in a finished prompt by that label, so the two must change
 * together. The autopilot text is fixed, and the system prompt adds it last, only when approval is
 * automatic.
 */
import type { SessionConfig } from '@zorvanta/shared-types';
import { section } from '../../../prompts/section.ts';
import { currentDate } from '../../../reading/currentDate.ts';
import type { LeadSession } from './leadSession.ts';

export function buildSessionConfig(
  { platform }: Pick<LeadSession, 'platform'>,
  { initialUrl, mobileConfig, layoutPreset, screenWidth, screenHeight }: SessionConfig,
): string {
  const size = `${screenWidth}×${screenHeight}`;
  // On the web, a blank page counts as no app at all: the address line and both sentences about
  // the app are then left out.
  const address = initialUrl === 'about:blank' ? undefined : initialUrl;
  const { appIdentifier, deviceId } = mobileConfig ?? {};
  const isWeb = platform === 'web';
  // With a preset "Laptop" at 1280×720 the viewport reads "Laptop (1280×720)", without one just
  // "1280×720".
  const target = isWeb
    ? [
        `Current viewport: ${layoutPreset ? `${layoutPreset} (${size})` : size}`,
        address ? `Application URL: ${address}` : '',
      ]
    : [
        `Platform: ${platform === 'ios' ? 'iOS' : 'Android'}`,
        appIdentifier ? `App: ${appIdentifier}` : '',
        deviceId ? `Device: ${deviceId}` : '',
      ];
  return section(
    'SESSION CONFIG',
    `Date: ${currentDate()}`,
    ...target.filter(Boolean),
    (!isWeb || address !== undefined) &&
      'The app to test is set: ask for its address or name only where a note calls it unclear.',
    isWeb && address !== undefined && unlessElsewhere(address),
  );
}

/** The small model that reads each message first may have missed that. Whoever works on it then is the better reader. */
export const unlessElsewhere = (address: string): string =>
  `If the user wants it tested in another place, such as staging, that ${address} cannot be, and nothing tells you where that is: test nothing, and ask for its address with \`ask_user\`.`;

/** Of the app that a finished prompt tells of. */
export const addressIn = (prompt: string): string | undefined => /^Application URL: (.*)$/m.exec(prompt)?.[1];

export const AUTOPILOT = section(
  'AUTOPILOT MODE — ACTIVE',
  'Nobody answers while you work: decide by yourself what you would ask, and offer no options. When a scope comes back as "auto_approved", send out its Explorers yourself. The user reads your findings later.',
);
