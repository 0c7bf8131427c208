// How the lead agent adds to the project's map of the app under test.
import {
  type AppMapPatch,
  ENDPOINT_METHODS,
  ENTITY_TRAITS,
  FLOW_EVALUATIONS,
  INTERACTION_MODELS,
  SURFACE_KINDS,
} from '@zorvanta/shared-types';
import { z } from 'zod';

/**
 * `parent` and `entities` are plain ids, and nothing here looks them up: a surface whose parent is
 * "shop" parses whether or not the map knows "shop". That check belongs to whoever applies the
 * patch.
 */
const surface = z.object({
  id: z.string(),
  name: z.string(),
  url: z.string().optional(),
  kind: z.enum(SURFACE_KINDS),
  auth_required: z.boolean(),
  parent: z.string().optional().describe('Id of the surface that contains it'),
  entities: z.array(z.string()).optional().describe('Entity ids'),
  interaction_model: z.enum(INTERACTION_MODELS).optional(),
});

/**
 * Used both for a new entity and for `update_entity_states`, so a state has one shape whichever
 * way it enters the map.
 */
const entityState = z.object({
  name: z.string(),
  reachable: z.boolean(),
  setup_hint: z.string().optional(),
});

const entity = z.object({
  id: z.string(),
  name: z.string(),
  states: z.array(entityState),
  key_attributes: z.array(z.string()).optional(),
  traits: z.array(z.enum(ENTITY_TRAITS)).optional(),
});

/**
 * A transition needs both ends once it is given. `from` and `to` are free strings that are not
 * compared with the states of the entity.
 */
const flow = z.object({
  id: z.string(),
  name: z.string(),
  surfaces: z.array(z.string()).describe('Surface ids'),
  entity: z.string().optional().describe('Entity id'),
  state_transition: z.object({ from: z.string(), to: z.string() }).optional(),
  prerequisites: z.array(z.string()).optional(),
  evaluation_type: z.enum(FLOW_EVALUATIONS).optional(),
});

/**
 * The endpoint does not say which entity it serves; that id stands beside the list in
 * `set_service_endpoints`. `body` has to be an object with string keys, so a bare string or a list
 * is refused.
 */
const serviceEndpoint = z.object({
  name: z.string().describe('Such as "Create refunded order"'),
  method: z.enum(ENDPOINT_METHODS),
  url: z.string().describe('Complete'),
  body: z.record(z.string(), z.unknown()).optional(),
  sets_state: z.string().describe('Name of the state that the call brings about'),
  auth: z
    .string()
    .optional()
    .describe(
      'The value of the Authorization header, or the name of a stored credential that holds it. A known endpoint keeps its own without it.',
    ),
});

/**
 * Each part is optional, so an empty object is a valid patch. `satisfies` makes the compiler
 * compare the parsed result with `AppMapPatch` and yet keeps the precise type of the schema: a
 * field whose type no longer fits fails to compile here, before any patch is applied.
 */
export const update_app_map_schema = z.object({
  add_surfaces: z.array(surface).optional(),
  add_entities: z.array(entity).optional(),
  add_flows: z.array(flow).optional(),
  update_entity_states: z
    .array(z.object({ entityId: z.string(), states: z.array(entityState) }))
    .optional()
    .describe('New states for existing entities'),
  set_service_endpoints: z
    .array(z.object({ entityId: z.string(), endpoints: z.array(serviceEndpoint) }))
    .optional()
    .describe(
      'Addresses that the user gave to bring an entity into a state. The list takes the place of the old one.',
    ),
  remove: z.array(z.string()).optional().describe('Ids of what the app no longer has'),
}) satisfies z.ZodType<AppMapPatch>;
