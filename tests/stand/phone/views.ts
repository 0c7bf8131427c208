// Runs inside pages, so each function stands alone.
import type { Box, View } from './viewTree.ts';

/** Where a frame's own page begins, in the page that holds it. */
export function readContentBox(frame: Element): Box {
  // This rectangle includes border and padding, while the inner page begins inside both. With left
  // at 100, a border of 2 and a padding of 5, the content starts at 107.
  const { left, top } = frame.getBoundingClientRect();
  const { paddingLeft, paddingTop, paddingRight, paddingBottom } = getComputedStyle(frame);
  const x = left + frame.clientLeft;
  const y = top + frame.clientTop;
  return {
    left: x + Number.parseFloat(paddingLeft),
    top: y + Number.parseFloat(paddingTop),
    right: x + frame.clientWidth - Number.parseFloat(paddingRight),
    bottom: y + frame.clientHeight - Number.parseFloat(paddingBottom),
  };
}

/** The document's elements as Android tells them to its readers of the screen, as far as they lie within `visible`. */
export function readViews(visible: Box): View[] {
  const views: View[] = [];
  // A match drops the element with everything below it, since readElement returns before it
  // reaches the children.
  const SKIPPED = 'script, style, noscript, template, datalist, [aria-hidden="true"], [inert]';
  // The first match wins, so the order matters: checkboxes, radios, sliders and buttons must come
  // before the general `input`, or they would all be text fields.
  const TYPES: [string, string][] = [
    ['input[type="checkbox"]:not([role="switch"]), [role="checkbox"]', 'widget.CheckBox'],
    ['[role="switch"]', 'widget.Switch'],
    ['input[type="radio"], [role="radio"]', 'widget.RadioButton'],
    ['input[type="range"], [role="slider"]', 'widget.SeekBar'],
    [
      'button, summary, [role="button"], input:is([type="button"], [type="submit"], [type="reset"], [type="image"])',
      'widget.Button',
    ],
    ['select, [role="combobox"]:not(input)', 'widget.Spinner'],
    ['input, textarea, [role="textbox"]', 'widget.EditText'],
    ['img, svg, [role="img"]', 'widget.Image'],
    ['a[href], [role="link"], [role="tab"], [role="menuitem"], [role="option"]', 'view.View'],
  ];
  // What counts as a part of its own inside a control. A control that holds one of these is not
  // read as a whole, and its children get their own views.
  const WITH_PARTS = 'a, button, input, select, textarea, img, svg, iframe, [role], [tabindex]';

  const tidy = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
  // biome-ignore lint/performance/useDomNodeTextContent: a screen reader is not told what is hidden
  const shownIn = (element: HTMLElement) => element.innerText;
  const cut = (box: Box, clip: Box): Box => ({
    left: Math.max(box.left, clip.left),
    top: Math.max(box.top, clip.top),
    right: Math.min(box.right, clip.right),
    bottom: Math.min(box.bottom, clip.bottom),
  });
  // A box cut by a clip that it does not meet has a negative width or height, and fails here too.
  const isSeen = (box: Box) => box.right - box.left >= 1 && box.bottom - box.top >= 1;

  // For focus inside a shadow tree the document names only the host, so the loop goes down until
  // it reaches the element that really has it.
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;

  const labelOf = (element: HTMLElement): string => {
    // textContent also reads elements that are hidden, which may still serve as names. An id that
    // matches nothing adds an empty piece to the join.
    const named = (element.getAttribute('aria-labelledby') ?? '')
      .split(/\s+/)
      .map(id => id && document.getElementById(id)?.textContent);
    const labels = (element as HTMLInputElement).labels ?? [];
    // The first source that leaves any text after tidying wins, so a blank aria-label does not
    // hide a label or title further down.
    return (
      tidy(named.join(' ')) ||
      tidy(element.getAttribute('aria-label')) ||
      tidy([...labels].map(shownIn).join(' ')) ||
      tidy(element.getAttribute('alt')) ||
      tidy(element.querySelector(':scope > title')?.textContent) ||
      tidy(element.title)
    );
  };

  /** What a control says, and whether its parts are worth a line of their own. */
  const describe = (element: HTMLElement, type: string): Partial<View> & { whole: boolean } => {
    const label = labelOf(element);
    if (type === 'widget.EditText') {
      // The default applies only where there is no `value` at all, as in an editable div. An empty
      // input keeps its empty string.
      const { value = shownIn(element), type: kind } = element as HTMLInputElement;
      const text = kind === 'password' ? '•'.repeat(value.length) : value;
      return { text, hint: label || tidy(element.getAttribute('placeholder')), whole: true };
    }
    if (type === 'widget.Spinner' && element instanceof HTMLSelectElement) {
      const chosen = [...element.selectedOptions].map(option => option.label).join(', ');
      return { text: tidy(chosen), hint: label, whole: true };
    }
    if (type === 'widget.Image') return { label, whole: true };
    if (type === 'widget.SeekBar') return { text: (element as HTMLInputElement).value, label, whole: true };
    // The tick boxes and buttons made from inputs arrive here. A button's value is its caption,
    // but the value of a checkbox or radio is never displayed, so its label speaks for it.
    if (element instanceof HTMLInputElement) {
      return { text: ['checkbox', 'radio'].includes(element.type) ? label : element.value, whole: true };
    }
    // A link around plain words is one view with those words. A link around an image has no text
    // unless it is labelled, and the image is then read separately.
    const whole = !element.querySelector(WITH_PARTS);
    return { text: label || (whole ? tidy(shownIn(element)) : ''), whole };
  };

  const statesOf = (element: HTMLElement, type: string): string[] => {
    const { checked, disabled, type: kind } = element as HTMLInputElement;
    const says = (name: string) => element.getAttribute(name) === 'true';
    const checkable = /CheckBox|Switch|RadioButton/.test(type);
    const usable = !!type && type !== 'widget.Image';
    // The `:disabled` selector also catches a control in a disabled fieldset, whose own `disabled`
    // property stays false.
    const states: Record<string, boolean> = {
      checkable,
      checked: checkable && (checked || says('aria-checked')),
      clickable: usable,
      enabled: !disabled && !says('aria-disabled') && !element.matches(':disabled'),
      focusable: usable || element.tabIndex >= 0,
      focused: element === focused,
      password: kind === 'password',
      selected: says('aria-selected'),
    };
    return Object.keys(states).filter(state => states[state]);
  };

  const readChildren = (parent: Node, clip: Box): void => {
    // A slot shows the nodes assigned to it and falls back to its own children when there are
    // none. A host is read through its shadow tree, so its light children turn up only where a
    // slot takes them.
    const assigned = parent instanceof HTMLSlotElement ? parent.assignedNodes() : [];
    const inside = (parent instanceof Element && parent.shadowRoot) || parent;
    for (const child of assigned.length ? assigned : inside.childNodes) {
      if (child instanceof Element) readElement(child as HTMLElement, clip);
      else if (child instanceof Text) readText(child, clip);
    }
  };

  const readText = (node: Text, clip: Box): void => {
    const text = tidy(node.data);
    if (!text || (node.parentElement && getComputedStyle(node.parentElement).visibility !== 'visible'))
      return;
    // A text node has no box of its own, so a range around it is measured. Text that wraps gets
    // one box around all its lines.
    const range = document.createRange();
    range.selectNodeContents(node);
    const box = cut(range.getBoundingClientRect(), clip);
    if (isSeen(box)) views.push({ ...box, type: 'widget.TextView', text, states: ['enabled'] });
  };

  const readElement = (element: HTMLElement, clip: Box): void => {
    const style = getComputedStyle(element);
    if (style.display === 'none' || element.matches(SKIPPED)) return;
    const whole = element.getBoundingClientRect();
    // What is fixed to the window is not cut off by what it stands in.
    const box = cut(whole, style.position === 'fixed' ? visible : clip);
    // Only the outermost editable element becomes a text field; those nested in it do not start
    // another. Without any match the type stays empty, and the element is listed only if it has an
    // id.
    const [, type = ''] =
      TYPES.find(([selector]) => element.matches(selector)) ??
      (element.isContentEditable && !element.parentElement?.isContentEditable ? ['', 'widget.EditText'] : []);
    const said = type ? describe(element, type) : { whole: false };
    if (isSeen(box) && style.visibility === 'visible' && (type || element.id)) {
      const { whole: _, ...words } = said;
      views.push({
        text: '',
        ...words,
        ...box,
        type: type || 'view.View',
        id: element.id,
        states: statesOf(element, type),
      });
    }
    // The document in an iframe cannot be reached through its child nodes; readFrame evaluates
    // this function again inside that frame.
    if (said.whole || element.tagName === 'IFRAME') return;
    // Overflow set on the body or the root normally applies to the window, so their boxes must not
    // clip what lies in them. An element that is itself out of sight is still descended into,
    // because its children may stick out of it.
    const cuts =
      style.overflow !== 'visible' && element !== document.body && element !== document.documentElement;
    readChildren(element, cuts ? box : style.position === 'fixed' ? visible : clip);
  };

  // Nothing behind an open dialog can be reached.
  const dialogs = document.querySelectorAll<HTMLElement>('dialog:modal');
  // The last open modal in document order counts as the front one. It goes through readElement, so
  // the dialog itself is listed too if it has an id.
  const front = dialogs[dialogs.length - 1];
  if (front) readElement(front, visible);
  else if (document.body) readChildren(document.body, visible);
  return views;
}
