export const SURFACE_KINDS = ['page', 'modal', 'panel', 'tab', 'drawer'] as const;
export const INTERACTION_MODELS = [
  'form',
  'conversation',
  'canvas',
  'media',
  'gesture',
  'real_time_feed',
] as const;

/** A page or a part of one. */
export interface AppMapSurface {
  id: string;
  name: string;
  url?: string;
  kind: (typeof SURFACE_KINDS)[number];
  auth_required: boolean;
  /** Id of the surface that contains it. */
  parent?: string;
  /** Entity ids; a surface that came without any may lack the list. */
  entities?: string[];
  interaction_model?: (typeof INTERACTION_MODELS)[number];
  description?: string;
  business_purpose?: string;
  /** Session that first brought the item into the map. */
  lastSeenInSession?: string;
}

export interface AppMapEntityState {
  name: string;
  reachable: boolean;
  setup_hint?: string;
}

export const ENDPOINT_METHODS = ['GET', 'POST', 'PUT', 'DELETE'] as const;

/** A call that puts an entity into a state which is hard to reach through the app itself. */
export interface ServiceEndpoint {
  name: string;
  method: (typeof ENDPOINT_METHODS)[number];
  url: string;
  body?: Record<string, unknown>;
  /** Name of the entity state it sets up. */
  sets_state: string;
  /** Value of the Authorization header: a secret, kept out of logs and of everything a model sees. */
  auth?: string;
}

export const ENTITY_TRAITS = [
  'deterministic',
  'non_deterministic',
  'time_dependent',
  'external_dependent',
  'visual_output',
  'accumulating',
  'monetary',
] as const;

/** A thing the app deals with, such as an order. */
export interface AppMapEntity {
  id: string;
  name: string;
  states: AppMapEntityState[];
  key_attributes?: string[];
  traits?: (typeof ENTITY_TRAITS)[number][];
  service_endpoints?: ServiceEndpoint[];
  lastSeenInSession?: string;
}

export const FLOW_EVALUATIONS = ['functional', 'qualitative', 'visual', 'constraint_based'] as const;

/** A task that leads over several surfaces. */
export interface AppMapFlow {
  id: string;
  name: string;
  /** Surface ids. */
  surfaces: string[];
  /** Entity id. */
  entity?: string;
  state_transition?: { from: string; to: string };
  prerequisites?: string[];
  evaluation_type?: (typeof FLOW_EVALUATIONS)[number];
  lastSeenInSession?: string;
}

/** What is known of the app under test, one map for each project. */
export interface AppMap {
  surfaces: AppMapSurface[];
  entities: AppMapEntity[];
  flows: AppMapFlow[];
}

/** A change of the map. Removals come first; the three kinds share one space of ids. */
export interface AppMapPatch {
  add_surfaces?: AppMapSurface[];
  add_entities?: AppMapEntity[];
  add_flows?: AppMapFlow[];
  update_entity_states?: { entityId: string; states: AppMapEntityState[] }[];
  set_service_endpoints?: { entityId: string; endpoints: ServiceEndpoint[] }[];
  remove?: string[];
}
