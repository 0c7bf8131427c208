/*
 * Switches between the two tabs of a session and closes the active one, turning a refusal into an
 * error message for the agent.
 */
import { waitUntilFilled } from '../navigation/filling.ts';
import type { ActionHandlers } from './action.ts';

export const tabActions: ActionHandlers<'switch_tab' | 'close_tab'> = {
  async switch_tab({ session, args: { tab } }) {
    if (tab !== 'tab1' && tab !== 'tab2')
      return { metadata: { error: `There is no tab "${tab}". The tabs are "tab1" and "tab2".` } };
    // Watching starts before the switch, while session.page is read after it, so the wait concerns
    // the page that is then current.
    const signs = session.activity.watchInput();
    if (await session.tabs.switchTo(tab)) {
      await waitUntilFilled(session.page, signs);
      return {};
    }
    return { metadata: { error: 'There is no tab2: no page has opened one, or it has closed.' } };
  },

  async close_tab({ session }) {
    if (await session.tabs.closeActive()) return {};
    return { metadata: { error: 'Cannot close tab 1.' } };
  },
};
