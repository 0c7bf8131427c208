// A screen's code is loaded with the first look at it. While many tests begin at once, that takes longer than they wait.
import type { RouteObject } from 'react-router';
import { AppRoutes } from './routes.tsx';

async function load({ lazy, children = [] }: RouteObject): Promise<void> {
  await Promise.all([typeof lazy === 'function' && lazy(), ...children.map(load)]);
}

await Promise.all(AppRoutes.map(load));

export { AppRoutes };
