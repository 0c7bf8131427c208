import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { NativeList } from '../../inPage/clicking/aim.ts';
import { watchForEffect } from '../activity/settle.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { PageAim } from '../targets/aimAt.ts';

/**
 * The browser opens such a list outside the page, where no agent sees it. So it only gets the focus, and the answer
 * tells what is in it. A click on one of its options chooses that option.
 */
export async function operateList(
  session: BrowserSession,
  { frame }: PageAim,
  { value, options, option }: NativeList,
): Promise<EnvStateMetadata> {
  const list = { elementType: 'select', valueBefore: value, availableOptions: options };
  await askPage(frame, 'focusAimedList');
  if (option === undefined) return list;
  const watch = await watchForEffect(session);
  const { refused, expected } = await askPage(frame, 'setFocusedField', option);
  if (refused) return { ...list, error: refused };
  await watch.settle({ expectsEffect: false });
  return { ...list, valueAfter: expected };
}
