import { findPlanChat } from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useEffect, useMemo, useState } from 'react';

/** The plan with the chat that is on this machine. A teammate who runs it links it to one that is only on theirs. */
export function useOwnChat(plan: TestPlanRecord | undefined): TestPlanRecord | undefined {
  const [found, setFound] = useState<{ planId: string; linked?: string; own?: string }>();
  const { id, chatSessionId: linked } = plan ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: nothing else of the plan leads to another chat.
  useEffect(() => {
    if (!plan) return;
    let isWanted = true;
    findPlanChat(plan)
      .then(session => isWanted && setFound({ planId: plan.id, linked, own: session?.id }))
      .catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [id, linked]);
  const own = found?.planId === id && found?.linked === linked ? found?.own : undefined;
  return useMemo(
    () => (plan && own && own !== linked ? { ...plan, chatSessionId: own } : plan),
    [plan, own, linked],
  );
}
