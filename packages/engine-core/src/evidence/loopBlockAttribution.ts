import type { ClickTarget } from '../contracts/browserService.ts';
import type { ClickRecord } from '../contracts/loop.ts';

export const INTERACTIVE_TAGS: readonly string[] = [
  'button',
  'a',
  'input',
  'select',
  'textarea',
  'option',
  'summary',
];
export const INTERACTIVE_ROLES: readonly string[] = [
  'button',
  'link',
  'menuitem',
  'menuitemcheckbox',
  'menuitemradio',
  'checkbox',
  'radio',
  'switch',
  'tab',
  'combobox',
  'option',
  'textbox',
  'searchbox',
  'slider',
  'spinbutton',
];

/** Whether the element is one that people expect to react to a click, whatever its page attached to it. */
export function isInteractiveClickTarget(
  target: Partial<Pick<ClickTarget, 'tag' | 'role'>> | null | undefined,
): boolean {
  return (
    INTERACTIVE_TAGS.includes((target?.tag ?? '').toLowerCase()) ||
    INTERACTIVE_ROLES.includes((target?.role ?? '').toLowerCase())
  );
}

// ---- Why an agent clicked in circles ----

export type LoopBlockAttribution =
  | { attribution: 'indeterminate'; target?: undefined }
  | {
      attribution:
        | 'app-defect'
        | 'custom-control-unresponsive'
        /** A link to the page that is already open. */
        | 'agent-side-noop-anchor'
        | 'non-interactive-target';
      target: ClickTarget;
    };

/** Tells whether the app is to blame for clicks that led nowhere, or the agent that chose their target. */
export function classifyLoopBlockTarget(clicks: readonly ClickRecord[], window = 12): LoopBlockAttribution {
  const recent = clicks.slice(-window);
  const groups = Map.groupBy(recent, ({ clickTarget }) => targetSignature(clickTarget));
  // The sort is stable, so of equally large groups the first clicked one comes first.
  const [repeated = []] = [...groups.values()].toSorted((one, other) => other.length - one.length);
  const [first] = repeated;
  if (!first || repeated.length < 2 || repeated.length < recent.length / 2) {
    return { attribution: 'indeterminate' };
  }
  return { attribution: attributionOf(first), target: first.clickTarget };
}

function attributionOf({ clickTarget: target, url }: ClickRecord) {
  if (target.disabled) return 'non-interactive-target';
  const reached = (target.retargeted && target.retargetedTo) || target;
  if (isInteractiveClickTarget(reached)) {
    const isLink = reached.tag?.toLowerCase() === 'a' || reached.role?.toLowerCase() === 'link';
    return isLink && anchorResolvesToCurrentUrl(target, url) ? 'agent-side-noop-anchor' : 'app-defect';
  }
  return hasClickHandler(target) ? 'custom-control-unresponsive' : 'non-interactive-target';
}

function hasClickHandler({ affordance }: ClickTarget): boolean {
  return Boolean(affordance?.inlineHandler || affordance?.frameworkHandler || affordance?.directListener);
}

/** Equal for clicks on the same control. */
export function targetSignature({ tag, role, accessibleName, text }: Partial<ClickTarget>): string {
  return [tag, role, accessibleName, text].map(part => (part ?? '').trim().toLowerCase()).join('|');
}

/** Whether the link leads no further than to a place on the page that is open. */
export function anchorResolvesToCurrentUrl(
  { href }: Pick<ClickTarget, 'href'>,
  url: string | undefined,
): boolean {
  if (!url || !href) return false;
  if (href === '#') return true;
  const [linked, current] = [splitAtFragment(href), splitAtFragment(url)];
  if (linked.path !== current.path) return false;
  // "#/orders" is a page of its own in an app that routes by fragments.
  return linked.fragment === current.fragment || !linked.fragment.startsWith('/');
}

function splitAtFragment(address: string): { path: string; fragment: string } {
  const [path = '', ...rest] = address.split('#');
  return { path: path.replace(/(?<!\/)\/+$/, ''), fragment: rest.join('#') };
}

// ---- Controls in words, for people who read an issue ----

/** Such as `div (role=button) "Save"`. */
export function describeClickTarget(target: Partial<ClickTarget>): string {
  const { tag, role, accessibleName, text } = target;
  const label = (accessibleName || text || '').trim().replace(/\s+/g, ' ').slice(0, 60);
  return [tag?.toLowerCase() || 'element', role && `(role=${role.toLowerCase()})`, label && `"${label}"`]
    .filter(Boolean)
    .join(' ');
}

/** Signs that the page means the element to be clicked; empty when there are none. */
export function describeClickHandlerEvidence({ affordance }: Partial<ClickTarget>): string {
  const signs = [
    affordance?.inlineHandler && 'an inline onclick handler',
    affordance?.frameworkHandler === 'react' && 'a React onClick handler',
    affordance?.frameworkHandler === 'vue' && 'a Vue click handler',
    affordance?.directListener && 'a direct click event listener',
  ].filter(sign => typeof sign === 'string');
  const last = signs.pop() ?? '';
  return signs.length > 0 ? `${signs.join(', ')} and ${last}` : last;
}
