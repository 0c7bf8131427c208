// What the feature flags say at the moment.
import { FLAG_REGISTRY, type FlagName, type SessionConfig } from '@zorvanta/shared-types';
import { readEnv } from './env.ts';

// Nothing is cached: a variable changed while the program runs counts from the next read on.

/** Whether either spelling of the flag's variable holds exactly this value. */
export function envSetTo(name: FlagName, value: '0' | '1'): boolean {
  return readEnv(`ZORVANTA_${name}`) === value || readEnv(`ZORVANTA_EXPERIMENT_${name}`) === value;
}

/** Flags that an application wants on for its users, whatever the catalogue says. */
const switchedOn = new Set<FlagName>();

/** A variable that says otherwise still wins. */
export const switchOnByDefault = (name: FlagName): unknown => switchedOn.add(name);

export function defaultStateOf(name: FlagName): 'on' | 'off' | undefined {
  return switchedOn.has(name) ? 'on' : FLAG_REGISTRY[name]?.defaultState;
}

/** Whether a flag that "1" enables is on. Between two contradicting spellings "1" wins. */
export function killSwitchEnabled(name: FlagName): boolean {
  if (envSetTo(name, '1')) return true;
  if (envSetTo(name, '0')) return false;
  return defaultStateOf(name) === 'on';
}

/** Whether a flag that "0" disables is switched off. Between two contradicting spellings "0" wins. */
export function killSwitchDisabled(name: FlagName): boolean {
  if (envSetTo(name, '0')) return true;
  if (envSetTo(name, '1')) return false;
  return defaultStateOf(name) === 'off';
}

/** Whether the flag was switched off by hand, whatever its default. */
export const killSwitchForcedOff = (name: FlagName): boolean => envSetTo(name, '0');

/** Takes the whole name of the variable. */
export const isExperimentEnabled = (variable: string): boolean => readEnv(variable) === '1';

type ConfiguredSession = { config?: Partial<SessionConfig> };

export const RESULT_FIRST_DISCOVERY_ENV = 'ZORVANTA_EXPERIMENT_RESULT_FIRST_DISCOVERY';
export const SCOPE_PROVENANCE_ENV = 'ZORVANTA_EXPERIMENT_SCOPE_PROVENANCE';
export const MEMORY_WRITEBACK_ENV = 'ZORVANTA_EXPERIMENT_MEMORY_WRITEBACK';

export const resultFirstDiscoveryEnabled = (session?: ConfiguredSession): boolean =>
  session?.config?.resultFirstDiscovery !== false && readEnv(RESULT_FIRST_DISCOVERY_ENV) !== '0';
export const scopeProvenanceEnabled = (): boolean => readEnv(SCOPE_PROVENANCE_ENV) !== '0';
export const memoryWritebackEnabled = (session?: ConfiguredSession): boolean =>
  session?.config?.memoryWriteback === true || readEnv(MEMORY_WRITEBACK_ENV) === '1';
export const steeringVetoEnabled = (): boolean => readEnv('ZORVANTA_STEERING_VETO') !== '0';

const enabled = (name: FlagName) => (): boolean => killSwitchEnabled(name);
const notDisabled = (name: FlagName) => (): boolean => !killSwitchDisabled(name);

export const valueGroundingEnforced = enabled('VALUE_GROUNDING_ENFORCE');
export const resumeInputAskUserEnabled = enabled('RESUME_INPUT_ASK_USER');
export const reobserveWithholdEnabled = enabled('VERIFY_REOBSERVE_WITHHOLD');
export const groundedStateVerifierEnabled = enabled('GROUNDED_STATE_VERIFIER');
export const groundedStateExtractEnabled = enabled('GROUNDED_STATE_EXTRACT');
export const groundedStateDifferentialEnabled = enabled('GROUNDED_STATE_DIFFERENTIAL');
export const groundedStateInconclusiveEnabled = enabled('GROUNDED_STATE_INCONCLUSIVE');
export const groundedStateFineTuneMetricEnabled = enabled('GROUNDED_STATE_FINETUNE_METRIC');
export const groundedStateNlTriggerEnabled = enabled('GROUNDED_STATE_NL_TRIGGER');
export const groundedStateFactKindAuthoredEnabled = enabled('GROUNDED_STATE_FACTKIND_AUTHORED');
export const groundedStateUnifiedEnabled = enabled('GROUNDED_STATE_UNIFIED');
export const perActionBilledStepsEnabled = enabled('PER_ACTION_BILLED_STEPS');
export const stepMarkerFoldFlagSet = enabled('STEP_MARKER_FOLD');
export const predicateBasisVerifyEnabled = enabled('PREDICATE_BASIS_VERIFY');
export const runCompletenessAllStatusesEnabled = enabled('RUN_COMPLETENESS_ALL_STATUSES');
export const zeroGradeVerifyBounceEnabled = enabled('ZERO_GRADE_VERIFY_BOUNCE');

export const loopVisionEscalationChatEnabled = notDisabled('LOOP_VISION_ESCALATION_CHAT');
export const verifyGatedDoneEnabled = notDisabled('VERIFY_GATED_DONE');
export const canvasStrategyEnabled = notDisabled('CANVAS_STRATEGY');
export const sameGoalAbortEnabled = notDisabled('SAME_GOAL_ABORT');
export const loopVisionEscalationEnabled = notDisabled('LOOP_VISION_ESCALATION');
export const loopVisionDifferentialEnabled = notDisabled('LOOP_VISION_DIFFERENTIAL');
export const canvasPixelProgressEnabled = notDisabled('CANVAS_PIXEL_PROGRESS');
export const runProgressBackstopEnabled = notDisabled('RUN_PROGRESS_BACKSTOP');
export const clickAtInteractiveDescendEnabled = notDisabled('CLICK_AT_INTERACTIVE_DESCEND');
export const labelClickTwinCollapseEnabled = notDisabled('LABEL_CLICK_TWIN_COLLAPSE');
export const loopBlockAttributionEnabled = notDisabled('LOOP_BLOCK_ATTRIBUTION');
export const clickAffordanceCaptureEnabled = notDisabled('CLICK_AFFORDANCE_CAPTURE');
export const revisionCriteriaCarryOverEnabled = notDisabled('REVISION_CRITERIA_CARRYOVER');
export const credentialGuardEnabled = notDisabled('CREDENTIAL_GUARD');
export const verbatimInputPinEnabled = notDisabled('VERBATIM_INPUT_PIN');
export const verifyOracleFidelityEnabled = notDisabled('VERIFY_ORACLE_FIDELITY');
export const typeNewlineSafeEnabled = notDisabled('TYPE_NEWLINE_SAFE');
export const canvasTypeGroundingEnabled = notDisabled('CANVAS_TYPE_GROUNDING');

/** Without billing by action, a step marker sent together with an action would go uncounted. */
export const stepMarkerFoldEnabled = (): boolean => stepMarkerFoldFlagSet() && perActionBilledStepsEnabled();

/** Fixed when the program loads, because tool definitions are built once. */
export const VERBATIM_INPUT_SOURCE_ENABLED = !killSwitchDisabled('VERBATIM_INPUT_PIN');

/** `shadow` looks for the effect of a click and logs it; only `enforce` tells the model. */
export function clickEffectMode(): 'off' | 'shadow' | 'enforce' {
  if (killSwitchForcedOff('CLICK_EFFECT_SIGNAL')) return 'off';
  return killSwitchEnabled('CLICK_EFFECT_SIGNAL') ? 'enforce' : 'shadow';
}
