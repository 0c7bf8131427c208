// How the lead agent adds to the project's map of the app under test.
import type { AppMapPatch } from '@zorvanta/shared-types';
import { z } from 'zod';

const surface = z.object({
  id: z.string(),
  name: z.string(),
  url: z.string().optional(),
  kind: z.enum(['page', 'modal', 'panel', 'tab', 'drawer']),
  auth_required: z.boolean(),
  parent: z.string().optional().describe('Id of the surface that contains it'),
  entities: z.array(z.string()).optional().describe('Entity ids'),
  interaction_model: z
    .enum(['form', 'conversation', 'canvas', 'media', 'gesture', 'real_time_feed'])
    .optional(),
});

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
  traits: z
    .array(
      z.enum([
        'deterministic',
        'non_deterministic',
        'time_dependent',
        'external_dependent',
        'visual_output',
        'accumulating',
        'monetary',
      ]),
    )
    .optional(),
});

const flow = z.object({
  id: z.string(),
  name: z.string(),
  surfaces: z.array(z.string()).describe('Surface ids'),
  entity: z.string().optional().describe('Entity id'),
  state_transition: z.object({ from: z.string(), to: z.string() }).optional(),
  prerequisites: z.array(z.string()).optional(),
  evaluation_type: z.enum(['functional', 'qualitative', 'visual', 'constraint_based']).optional(),
});

const serviceEndpoint = z.object({
  name: z.string().describe('Human-readable name, e.g. "Create refunded order"'),
  method: z.enum(['GET', 'POST', 'PUT', 'DELETE']),
  url: z.string().describe('Full URL of the endpoint'),
  body: z.record(z.string(), z.unknown()).optional().describe('Request body as JSON'),
  sets_state: z.string().describe('Which entity state the call sets up'),
  auth: z
    .string()
    .optional()
    .describe(
      'Name of a stored project credential, or the value of the Authorization header. A value is kept as a project credential and never shown again: the map holds its name only.',
    ),
});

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
    .describe('Endpoints that the user provided, for states that are hard to reach through the UI'),
  remove: z
    .array(z.string())
    .optional()
    .describe('Ids of surfaces, entities or flows that no longer exist (404, redesigned)'),
}) satisfies z.ZodType<AppMapPatch>;
