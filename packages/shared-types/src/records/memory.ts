/** The name of each, in the order in which they are listed. */
export const MEMORY_CATEGORIES = {
  navigation: 'Navigation',
  interaction: 'Interaction',
  data: 'Data',
  auth: 'Auth',
  general: 'General',
} as const;
export type MemoryCategory = keyof typeof MEMORY_CATEGORIES;

/** One fact that a project's agents remember. */
export interface ProjectMemoryItem {
  id: string;
  projectId: string;
  text: string;
  source: 'user' | 'agent' | 'system';
  /** Absent counts as `general`. */
  category?: MemoryCategory;
  createdAt: number;
  updatedAt: number;
}

/** A fact about the app that an agent met while it worked; it corrects how later agents are started. */
export interface RevealedFact {
  /** For example `block`, `capability_required` or `wrong_start_state`. */
  kind: string;
  /** Only what the program itself observed is relied on; a model's claim is advice. */
  provenance: 'runtime_observed' | 'child_claimed';
  confidence: string;
  /** Name of the detector. */
  source?: string;
  /** A sentence for people. */
  message?: string;
  data?: Record<string, unknown>;
}
