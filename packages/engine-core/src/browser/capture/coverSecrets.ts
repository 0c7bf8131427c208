// Pictures go to the model, into the chat and into reports, so they show no stored secret that an outline would not show.
import type { Frame } from 'playwright-core';
import type { Place } from '../../inPage/capture/coveredTexts.ts';
import { describeBox, standInsIn, withoutStored } from '../guards/typedSecrets.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { Glances } from './glances.ts';
import type { OutlineNode } from './outline.ts';

/** No text has this letter, not even for an icon. */
const MARK = '\uFDD0';
const HIDDEN = new RegExp(`${MARK}+`, 'g');
const mark = (_name: string, hidden: string): string => MARK.repeat(hidden.length);

/**
 * Lays boxes over the stored secrets in the page, which stay until its text changes. Tells whether a picture taken before
 * shows other ones.
 */
export async function coverSecrets(
  session: BrowserSession,
  outline: readonly OutlineNode[],
  { byFrame, coversTexts }: Pick<Glances, 'byFrame' | 'coversTexts'>,
): Promise<boolean> {
  const { config, guards, host } = session;
  const stored = await host.storedSecrets(config);
  const hide = (text: string, describe?: typeof mark): string =>
    guards.secrets.hideIn(withoutStored(text, stored, config, describe), config, describe);
  if (!coversTexts) {
    if (stored.length + guards.secrets.all.length === 0) return false;
    const whole = JSON.stringify(outline);
    if (hide(whole, mark) === whole) return false;
  }

  const told = new Set<string>();
  const placesIn = (text: string): Place[] => {
    const places = [...hide(text, mark).matchAll(HIDDEN)];
    // By itself, a mere word is no secret, and would be told.
    if (places.length > 0) for (const standIn of standInsIn(hide(text))) told.add(standIn);
    return places.map(({ index, 0: { length } }) => [index, index + length]);
  };
  const cover = async (frame: Frame): Promise<boolean> => {
    const { text, fields } = await askPage(frame, 'shownTexts');
    const inFields = fields.flatMap((value, index) => (placesIn(value).length > 0 ? index : []));
    return askPage(frame, 'coverTexts', placesIn(text), inFields);
  };
  const answers = await Promise.all([...byFrame.keys()].map(frame => cover(frame).catch(() => false)));
  for (const standIn of told) session.note(describeBox(standIn));
  return answers.includes(true);
}
