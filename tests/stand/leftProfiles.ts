// The browsers of the tests end with the processes that run the tests, and leave their profiles behind.
import { removeDeadProfiles } from '../../src/main/driverLeftovers.ts';

export const setup = () => removeDeadProfiles();
export const teardown = () => removeDeadProfiles();
