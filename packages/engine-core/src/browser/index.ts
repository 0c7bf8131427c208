// The agents' browser by itself: a host that loads only this does without the model library.

export { ACCOUNT_WORDS } from '../accounts/accountWords.ts';
export { isLogin } from '../accounts/projectCredentials.ts';
export type { StoredSecret } from '../accounts/typedAccounts.ts';
export { readElements } from '../actions/mobileElements.ts';
export { areaOf, isWithin, sizeOf } from '../actions/phoneThings.ts';
export type * from '../contracts/browserService.ts';
export type { DiagnosticSink } from '../contracts/sink.ts';
export { loginBehind } from '../scope/ownLogins.ts';
export { isNamedAddress } from '../scope/userPlaces.ts';
export { mapTexts, withoutSecret } from '../sinks/hiding.ts';
export type { ActionCall, ActionOutcome } from './actions/action.ts';
export * from './basePlaywrightService.ts';
export { READABLE_SECRET } from './capture/maskPasswords.ts';
export { asksForSecret } from './fields/secretPlaces.ts';
export { typeCredential } from './fields/typeCredential.ts';
export { TypedSecrets, withoutStored } from './guards/typedSecrets.ts';
export { type ExtensionBrowser, startExtensionBrowser } from './sessions/extensionBrowser.ts';
export type { SessionOfContext } from './sessions/heldSession.ts';
export type { UploadedFiles } from './sessions/session.ts';
