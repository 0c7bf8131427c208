import type { RenderResponseContent } from '../../parts/transcript/transcriptContext.ts';
import { isChildMilestone } from '../../parts/transcript/turnModel.ts';

const NOTHING = { element: null, layout: 'standalone' } as const;

/** Most messages are the agent's text; a child agent's milestones already show in that child's own block. */
export const renderResponseContent: RenderResponseContent = message =>
  isChildMilestone(message) ? NOTHING : null;
