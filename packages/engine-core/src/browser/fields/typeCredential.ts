import type { ElementHandle } from 'playwright-core';
import { isLogin } from '../../accounts/projectCredentials.ts';
import type { ActionCall, ActionOutcome } from '../actions/action.ts';
import { hearLastAnswer } from '../guards/watchForBlocks.ts';
import { untilAborted, withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { resolveTarget } from '../targets/resolveTarget.ts';
import { describeWrite } from './describeWrite.ts';
import { focusTarget } from './focusTarget.ts';
import { refuseAfterScript } from './scriptedPages.ts';
import { isOwnFrame, keepSecretsInside, refuseSecret } from './secretPlaces.ts';
import { writeField } from './writeField.ts';

/** Types a stored secret where the call says, else into the page's only password field. */
export async function typeCredential(
  call: ActionCall<'type_project_credential_at'>,
  secret: string,
): Promise<ActionOutcome> {
  const { session, args } = call;
  const target = hasTarget(args) ? await resolveTarget(call, 'typing') : await onlyPasswordField(session);
  if (target.unresolved) return { metadata: target.unresolved };
  const { field, refused } = await focusTarget(session, target);
  if (refused) return { metadata: { error: refused } };
  if (!field) return { metadata: { error: 'No field got the focus, so the credential was not typed.' } };
  const name = String(args.credentialName);
  // The search for the app's sign-in may take a minute.
  const misplaced = await untilAborted(session.signal, refuseSecret(session, field, { name, secret }));
  if (misplaced) return { metadata: { error: misplaced } };
  if (!isLogin(session.config, secret)) {
    const scripted = await refuseAfterScript(field.frame.page());
    if (scripted) return { metadata: { error: scripted } };
    await keepSecretsInside(session, field.frame);
    const sentAs = await askPage(field.frame, 'keepSecret', secret);
    session.guards.secrets.add(name, secret, { name: field.name, sentAs });
  }
  await hearLastAnswer(session);
  session.guards.signIn.credentialTyped(name, secret);
  const written = await writeField(session, field, {
    text: secret,
    clear: args.clearBeforeTyping !== false,
    pressEnter: args.pressEnter === true,
    isSecret: true,
  });
  // Also a part of it stays secret, whatever kind of field it stands in.
  const after = written.after && { ...written.after, secret: true };
  return { metadata: describeWrite(session, field, { ...written, after }) };
}

const hasTarget = ({ label, ref, x, y }: ActionCall<'type_project_credential_at'>['args']): boolean =>
  [label, ref].some(name => typeof name === 'string' && name.trim() !== '') ||
  (Number.isFinite(x) && Number.isFinite(y));

async function onlyPasswordField(session: BrowserSession) {
  const visibleIn = session.page.frames().map(async frame => {
    const fields = frame.locator('input[type=password]').filter({ visible: true }).elementHandles();
    // A frame that is gone or does not answer has no field that anyone could see.
    const elements = await withLimit('password fields', 2000, fields).catch((): ElementHandle[] => []);
    const isOwn = elements.length > 0 && (await isOwnFrame(session, frame).catch(() => false));
    return elements.map(element => ({ element, isOwn }));
  });
  const all = (await Promise.all(visibleIn)).flat();
  const own = all.filter(({ isOwn }) => isOwn);
  // The app may sign in by a frame, if it asks for no password itself.
  const [{ element } = {}, another] = own.length > 0 ? own : all;
  if (element && !another) return { element };
  const error =
    'No single password field is visible. Pass the ref of the password input or a normalized point.';
  return { unresolved: { error } };
}
