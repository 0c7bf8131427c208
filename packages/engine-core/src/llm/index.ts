// For the host, which calls the models and runs no agents: loading those would hold up the first call.
export { describeWait, explainModelFailure } from '../errors/llmErrorText.ts';
export { isAway, mayPass, waitAskedFor } from '../errors/providerLimits.ts';
export { asideWithin, timeForAside } from './asides.ts';
export { generate } from './modelClient.ts';
export { createModel } from './modelFactory.ts';
