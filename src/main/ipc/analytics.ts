/*
 * Answers two analytics channels: a fetch goes to the bridge together with the auth store, and a
 * tracked event is emitted again under another channel name.
 */
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { AuthStore } from '../authStore.ts';
import { fetchAnalytics } from '../services/analyticsBridge.ts';
import type { Emit } from './register.ts';

export function createAnalyticsHandlers(auth: AuthStore, emit: Emit): MemberHandlers<'analytics'> {
  return {
    'analytics:fetch': request => fetchAnalytics(request, auth),
    'desktop:track-event': productEvent => emit('desktop:analytics-forward', productEvent),
  };
}
