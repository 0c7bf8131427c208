// An app under test of a few pages, behind a browser that answers as the real one does.
import type { BrowserActionRequest, EnvState, IComputerUseService } from '../contracts/browserService.ts';
import { waitNotFoundError } from '../errors/waitToolCoaching.ts';
import { lineContainsTarget } from '../evidence/verificationEvidence.ts';

export interface FakePage {
  /** As the browser outlines it. Fields show what was typed into them. */
  outline: string;
  /** Where a click leads, by the control's name: to another page, or to whatever the function does. */
  clicks?: Record<string, string | (() => void)>;
}

export class FakeApp {
  pages: Record<string, FakePage>;
  path = '/';
  /** By the field's name. */
  readonly typed = new Map<string, string>();
  readonly requests: BrowserActionRequest[] = [];
  /** Passwords that the browser knows, by session. */
  readonly secrets = new Map<string, string[]>();
  canvasDominant = false;
  /** Whoever does not ask for the whole page only hears what is new on it, which is nothing. */
  tellsOnlyNews = false;
  #loads = 0;
  /** Its pages take clicks, but cannot be read for now. */
  unread: EnvState['unread'];
  /** The field that was written to last. */
  focused = '';
  takesFiles = true;
  /** Paths of uploaded files. */
  readonly files: string[] = [];

  constructor(pages: Record<string, FakePage>) {
    this.pages = pages;
  }

  get url(): string {
    return `https://shop.test${this.path}`;
  }

  get page(): FakePage {
    return this.pages[this.path] ?? { outline: '- heading "Page not found"' };
  }

  /** `moment` is told each wait for the browser. */
  browser(moment: (name: string) => Promise<void>): IComputerUseService {
    return {
      invoke: async request => {
        this.requests.push(request);
        await moment(request.action);
        const metadata = this.#act(request);
        const { unread } = this;
        if (unread) return { screenshot: '', url: this.url, unread, ...metadata };
        const { outline } = this.page;
        const isKnown = this.tellsOnlyNews && !request.args.fullSnapshot;
        const fields = [...this.typed].map(([name, value]) => `- textbox "${name}": ${value}`);
        return {
          // The whole picture is this text, so that judges can be told apart by what they see.
          screenshot: btoa(unescape(encodeURIComponent(outline))),
          url: this.url,
          ...(!isKnown && { aiSnapshot: [outline, ...fields].join('\n'), snapshotKind: 'full' }),
          canvasDominant: this.canvasDominant,
          documentId: `document ${this.#loads}`,
          ...(request.action === 'full_page_screenshot' && { captureMode: 'document_full' }),
          ...metadata,
        };
      },
      cleanupSession: async id => {
        // The next browser opens the shop anew, whatever becomes of this one.
        this.path = '/';
        this.typed.clear();
        await moment('cleanupSession');
        this.secrets.delete(id);
      },
      seedCredentials: async (id, credentials) => {
        await moment('seedCredentials');
        this.secrets.set(
          id,
          credentials.map(({ secret }) => secret),
        );
      },
      clearCredentials: async id => void this.secrets.delete(id),
    };
  }

  #act({ action, args }: BrowserActionRequest): Partial<EnvState> {
    const name = String(args.label ?? args.ref ?? '');
    if (action === 'navigate') return this.#open(String(args.url));
    if (action === 'click_at') return this.#click(name);
    if (action === 'run_js') return { changes: [this.#change()] };
    if (action === 'type_text_at') return this.#type(this.#nameOfRef(args.ref) ?? name, String(args.text));
    if (action === 'set_focused_input_value') return this.#type(this.focused, String(args.value));
    if (action === 'upload_file') return this.#upload(args.filePaths as string[]);
    if (action === 'wait_for_element') {
      const awaited = String(args.textContent);
      const isThere = lineContainsTarget(this.page.outline, awaited);
      return isThere
        ? {}
        : { metadata: { error: waitNotFoundError(awaited, Number(args.timeoutSeconds ?? 5)) } };
    }
    return {};
  }

  #nameOfRef(ref: unknown): string | undefined {
    const line = this.page.outline.split('\n').find(each => each.includes(`[ref=${ref}]`));
    return line && /"([^"]+)"/.exec(line)?.[1];
  }

  #type(field: string, text: string): Partial<EnvState> {
    this.focused = field;
    this.typed.set(field, text);
    const kind = /password/i.test(field) && { inputType: 'password' };
    return { metadata: { typedIntoField: field, valueAfter: text, ...kind } };
  }

  /** Like a page whose file input is behind a drop zone, once a click has shown it. */
  #upload(files: string[]): Partial<EnvState> {
    if (!this.takesFiles)
      return { metadata: { error: 'No file input found.', elementType: 'not-file-input' } };
    this.files.push(...files);
    return { metadata: { elementType: 'file', fileCount: files.length } };
  }

  #open(address: string): Partial<EnvState> {
    this.#loads += 1;
    this.path = new URL(address, this.url).pathname;
    this.typed.clear();
    return { metadata: { pageSettled: true }, changes: [this.#change()] };
  }

  #click(name: string): Partial<EnvState> {
    if (!this.page.outline.includes(`"${name}"`)) throw new Error(`No element named "${name}" on the page`);
    const effect = this.page.clicks?.[name];
    if (typeof effect === 'string') this.#open(effect);
    else effect?.();
    const control = { tag: 'button', role: 'button', text: name };
    return {
      changes: effect ? [this.#change()] : [],
      metadata: {
        clickedElement: control,
        clickTarget: { ...control, accessibleName: name, disabled: false },
        effectObserved: Boolean(effect),
      },
    };
  }

  #change() {
    return { what: 'text', role: 'heading', name: this.page.outline.split('\n', 1)[0]! } as const;
  }
}

/** A shop with one lamp, whose cart adds up. */
export const LAMP_SHOP: Record<string, FakePage> = {
  '/': {
    outline: '- heading "Shop"\n- link "Brass lamp"\n- link "Cart"',
    clicks: { 'Brass lamp': '/lamp', Cart: '/cart' },
  },
  '/lamp': {
    outline: '- heading "Brass lamp"\n- paragraph: "€435.00"\n- button "Add to cart"',
    clicks: { 'Add to cart': '/cart' },
  },
  '/cart': { outline: '- heading "Cart"\n- listitem: "Brass lamp"\n- paragraph: "Total €435.00"' },
};
