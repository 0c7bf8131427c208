/*
 * Applies patches to one small shared map and compares the whole result. Each row lists only the
 * parts it expects to differ; the rest must equal the fixture, so a patch to one list also has to
 * leave the others alone. The last test starts from no map at all.
 */
import type { AppMap, AppMapPatch, AppMapSurface } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { applyAppMapPatch } from './appMapPatch.ts';

const surface = (id: string, more: Partial<AppMapSurface> = {}): AppMapSurface => ({
  id,
  name: id,
  kind: 'page',
  auth_required: false,
  ...more,
});

/**
 * `refunded` starts as not reachable so that a row below can mention it again as reachable and
 * show that the known state wins.
 */
const map: AppMap = {
  surfaces: [surface('cart', { url: '/cart', entities: ['order'] })],
  entities: [{ id: 'order', name: 'Order', states: [{ name: 'refunded', reachable: false }] }],
  flows: [{ id: 'checkout', name: 'Checkout', surfaces: ['cart'] }],
};

test.each<[string, AppMapPatch, Partial<AppMap>]>([
  ['an empty patch changes nothing', {}, map],
  [
    'a page seen again keeps its entities when none are listed',
    { add_surfaces: [surface('cart', { name: 'Basket', entities: [] })] },
    { surfaces: [surface('cart', { name: 'Basket', url: '/cart', entities: ['order'] })] },
  ],
  [
    'an item removed and added at once has nothing of the old one',
    { remove: ['cart', 'checkout'], add_surfaces: [surface('cart')] },
    { surfaces: [surface('cart')], flows: [] },
  ],
  [
    'items without an id are left out',
    { add_flows: [{ name: 'Lost', surfaces: [] } as unknown as AppMap['flows'][number]] },
    { flows: map.flows },
  ],
  [
    'new states join known ones, also those of an entity that came with the same patch',
    {
      add_entities: [{ id: 'user', name: 'User', states: [] }],
      update_entity_states: [
        {
          entityId: 'order',
          states: [
            { name: 'refunded', reachable: true },
            { name: 'paid', reachable: true },
          ],
        },
        { entityId: 'user', states: [{ name: 'locked', reachable: true }] },
        { entityId: 'nobody', states: [{ name: 'lost', reachable: true }] },
      ],
    },
    {
      entities: [
        {
          id: 'order',
          name: 'Order',
          states: [
            { name: 'refunded', reachable: false },
            { name: 'paid', reachable: true },
          ],
        },
        { id: 'user', name: 'User', states: [{ name: 'locked', reachable: true }] },
      ],
    },
  ],
])('%s', (_name, patch, expected) => {
  // The rows share `map`, so a patch that changed it in place would also spoil the rows after it.
  const before = structuredClone(map);
  expect(applyAppMapPatch(map, patch)).toEqual({ ...map, ...expected });
  expect(map, 'the old map, which others may still read').toEqual(before);
});

// Nothing is stored under the id, so the surface is pushed as it came: `mergeSurface` does not
// run, and no empty `entities` list is added to it.
test('a project without a map gets one', () => {
  expect(applyAppMapPatch(null, { add_surfaces: [surface('cart')] })).toEqual({
    surfaces: [surface('cart')],
    entities: [],
    flows: [],
  });
});
