/*
 * Checks the finished system prompt against what it relies on: the tools that the coordinator
 * offers, and the stored records of a project. Both tests build the whole prompt through the
 * coordinator fixture, so new wording in one section can make them fail.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { COORDINATOR_TOOL_SET } from '../../../tools/coordinatorToolDefs.ts';
import { newCoordinator } from '../../coordinator.fixture.ts';
import { buildSystemPrompt } from './systemPrompt.ts';

/** The names of all members that a schema has, at any depth. */
function membersOf(schema: unknown): string[] {
  // Strings, numbers and null end the descent. Arrays go on, since `Object.values` lists their
  // items too.
  if (typeof schema !== 'object' || schema === null) return [];
  const { properties = {} } = schema as { properties?: object };
  return [...Object.keys(properties), ...Object.values(schema).flatMap(membersOf)];
}

test.each([
  { platform: 'web', parallelChildren: true, autoApprove: true },
  { platform: 'mobile', mobileConfig: { platform: 'ios' } },
] as const)('every tool and field that the prompt names is there: $platform', async config => {
  const { runtime, session } = newCoordinator({ config });
  const prompt = await buildSystemPrompt(runtime, session);
  const fields = Object.values(COORDINATOR_TOOL_SET).flatMap(({ inputSchema }) =>
    membersOf(z.toJSONSchema(inputSchema, { io: 'input' })),
  );
  // Of what an Explorer brings back.
  const known = new Set([...Object.keys(COORDINATOR_TOOL_SET), ...fields, 'discoveredAreas']);
  // Whatever stands in backquotes counts as the name of a tool or field, so quoting anything else
  // that way in the prompt fails the test.
  const named = [...prompt.matchAll(/`([^`]+)`/g)].map(([, name]) => name!);
  // If the pattern found nothing, the next check would pass on an empty list.
  expect(named.length).toBeGreaterThan(10);
  expect(named.filter(name => !known.has(name))).toEqual([]);
});

test('what earlier work has left, without keys and without what single tests saw', async () => {
  const { runtime, store, session } = newCoordinator({
    // One list fails on purpose: the prompt must still be built from the others.
    atMoment: name => {
      if (name === 'memory.list') throw new Error('The disk is full');
    },
  });
  store.credentials.set('Admin', { secret: 'hunter22', login: 'admin@shop.test' });
  store.credentials.set('Refund key', { secret: 'Bearer 123456' });
  const endpoint = {
    name: 'Refund',
    method: 'POST',
    url: 'https://api.test/',
    sets_state: 'refunded',
  } as const;
  store.appMap = {
    surfaces: [{ id: 's', name: 'Cart', kind: 'page', auth_required: false, description: 'Totals' }],
    entities: [
      { id: 'o', name: 'Order', states: [], service_endpoints: [{ ...endpoint, auth: 'Refund key' }] },
    ],
    flows: [],
  };
  const prompt = await buildSystemPrompt(runtime, session);
  expect(prompt).toContain('- Admin — sign in as "admin@shop.test"');
  expect(prompt).toContain('"sets_state":"refunded"');
  // The password, the name of the key that the endpoint uses and the description of the surface
  // must all stay out.
  expect(prompt).not.toMatch(/hunter22|Refund key|Totals/);
});
