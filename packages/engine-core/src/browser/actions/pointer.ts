import { notBuilt } from '@zorvanta/shared-types';
import { watchForEffect } from '../activity/settle.ts';
import { resolveTarget } from '../targets/resolveTarget.ts';
import type { ActionHandlers } from './action.ts';

export const pointerActions: ActionHandlers<'click_at' | 'double_click_at' | 'right_click_at' | 'hover_at'> =
  {
    async click_at(call) {
      const target = await resolveTarget(call, 'click');
      if (target.unresolved) return { metadata: target.unresolved };
      const watch = await watchForEffect(call.session);
      if (target.element) await target.element.click({ noWaitAfter: true });
      else await call.session.page.mouse.click(target.point.x, target.point.y);
      const effect = await watch.settle({ expectsEffect: true });
      return { metadata: { effectObserved: effect.observed } };
    },
    double_click_at: async () => notBuilt('double_click_at'),
    right_click_at: async () => notBuilt('right_click_at'),
    hover_at: async () => notBuilt('hover_at'),
  };
