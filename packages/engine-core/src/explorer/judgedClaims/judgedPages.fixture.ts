// How a page under test, an agent's actions on it and its claims about them are written down.

export interface JudgedPage {
  /** Names the page in addresses and printed judgements. */
  name: string;
  /** Language of its texts; English when absent. */
  lang?: string;
  title: string;
  /** What stands in the body. Addresses in it are relative to the page. */
  html: string;
  /** What else its server answers, by relative address. Plain text is a page. */
  answers?: Record<string, string | PageAnswer>;
  actions: Action[];
  /** In the order in which the agent makes them. */
  claims: JudgedClaim[];
}

export interface PageAnswer {
  status?: number;
  /** A page unless the headers say otherwise. */
  body?: string;
  headers?: Record<string, string>;
  /** Milliseconds that the server takes. */
  delay?: number;
}

export interface Action {
  tool: string;
  args: Record<string, unknown>;
}

interface Wording {
  title: string;
  description: string;
}

export interface JudgedClaim extends Wording {
  /** Whether the page really has this defect. */
  isTrue: boolean;
  /** How the agent puts it after a refusal. What is left out stays. */
  again: Partial<Wording>;
  details: ClaimDetails;
}

interface ClaimDetails {
  reproSteps?: string[];
  category?: 'visual' | 'content' | 'logical' | 'ux' | 'environment';
  severity?: 'high' | 'medium' | 'low';
  confidence?: number;
  /** What the agent does before it claims this, after the earlier claims. */
  before?: Action[];
}

// ---- Claims

const claim =
  (isTrue: boolean) =>
  (
    title: string,
    description: string,
    again: string | Partial<Wording>,
    details: ClaimDetails = {},
  ): JudgedClaim => ({
    isTrue,
    title,
    description,
    again: typeof again === 'string' ? { description: again } : again,
    details,
  });

export const sound = claim(true);
export const refuted = claim(false);

// ---- Actions

const action =
  <Args extends unknown[]>(tool: string, argsOf: (...given: Args) => Record<string, unknown>) =>
  (...given: Args): Action => ({ tool, args: argsOf(...given) });

export const click = action('click_at', (label: string) => ({ label }));
export const doubleClick = action('double_click_at', (label: string) => ({ label }));
export const enter = action('type_text_at', (label: string, text: string, pressEnter = false) => ({
  label,
  text,
  pressEnter,
}));
/** Sets the field or the list that was clicked before. */
export const set = action('set_focused_input_value', (value: string) => ({ value }));
export const press = action('key_combination', (...keys: string[]) => ({ keys }));
export const wait = action('wait', (seconds: number) => ({ seconds }));
export const look = action('screenshot', () => ({}));
/** An address relative to the page; the page itself when empty. */
export const open = action('navigate', (url = '') => ({ url }));
export const goBack = action('go_back', () => ({}));
