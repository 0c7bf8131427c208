import type { RenderResponseContent } from '../../parts/transcript/transcriptContext.ts';

const NOTHING = { element: null, layout: 'standalone' } as const;

/** Most messages are the agent's text. The start and the end of a child agent show in that child's own block. */
export const renderResponseContent: RenderResponseContent = ({ actionName }) =>
  actionName === 'spawn_agent' || actionName === 'child_completed' ? NOTHING : null;
