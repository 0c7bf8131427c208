/**
 * Loaded into another process with `node --import`, sends its calls to the model services to the scripted
 * model that `STAND_MODEL_URL` names.
 */
import { fetchThroughStand } from './serviceAddresses.ts';

const standURL = process.env.STAND_MODEL_URL;
if (standURL) globalThis.fetch = fetchThroughStand(standURL);
