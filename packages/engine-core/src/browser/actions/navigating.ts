/*
 * Answers requests to open an address or to step through the history, with metadata that tells the
 * outcome. An address is read against the one of the current page, and a page to open it in is
 * asked for only once nothing has refused it.
 */
import { readAddress } from '../navigation/address.ts';
import { refuseToOpen } from '../navigation/beyondApp.ts';
import { acceptNamedHost } from '../navigation/boundary.ts';
import { goThroughHistory } from '../navigation/history.ts';
import { openPage } from '../navigation/openPage.ts';
import { refuseOutsideScope } from '../navigation/scope.ts';
import type { ActionHandlers } from './action.ts';

export const navigatingActions: ActionHandlers<'navigate' | 'go_back' | 'go_forward'> = {
  async navigate({ session, args }) {
    const { url, refusal } = readAddress(args.url, session.page.url());
    if (refusal !== undefined) return { metadata: { error: refusal } };
    // The scope answers first, and refuseToOpen is not even called for an address that the scope
    // has refused.
    const outsideScope = refuseOutsideScope(session, url, 'typed') ?? (await refuseToOpen(session, url));
    if (outsideScope) return { metadata: outsideScope };
    acceptNamedHost(session, url);
    return { metadata: await openPage(session, await session.tabs.pageForNavigation(url), url) };
  },
  go_back: async ({ session }) => ({ metadata: await goThroughHistory(session, 'back') }),
  go_forward: async ({ session }) => ({ metadata: await goThroughHistory(session, 'forward') }),
};
