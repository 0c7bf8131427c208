/** A page or a part of one. */
export interface AppMapSurface {
  id: string;
  name: string;
  url?: string;
  kind: 'page' | 'modal' | 'panel' | 'tab' | 'drawer';
  auth_required: boolean;
  /** Id of the surface that contains it. */
  parent?: string;
  /** Entity ids; a surface that came without any may lack the list. */
  entities?: string[];
  interaction_model?: 'form' | 'conversation' | 'canvas' | 'media' | 'gesture' | 'real_time_feed';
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

/** A call that puts an entity into a state which is hard to reach through the app itself. */
export interface ServiceEndpoint {
  name: string;
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  url: string;
  body?: Record<string, unknown>;
  /** Name of the entity state it sets up. */
  sets_state: string;
  /** Value of the Authorization header: a secret, kept out of logs and of everything a model sees. */
  auth?: string;
}

export type EntityTrait =
  | 'deterministic'
  | 'non_deterministic'
  | 'time_dependent'
  | 'external_dependent'
  | 'visual_output'
  | 'accumulating'
  | 'monetary';

/** A thing the app deals with, such as an order. */
export interface AppMapEntity {
  id: string;
  name: string;
  states: AppMapEntityState[];
  key_attributes?: string[];
  traits?: EntityTrait[];
  service_endpoints?: ServiceEndpoint[];
  lastSeenInSession?: string;
}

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
  evaluation_type?: 'functional' | 'qualitative' | 'visual' | 'constraint_based';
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
