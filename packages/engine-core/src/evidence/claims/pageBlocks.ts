// The parts that people see on a page: lists and tables with what stands in them, messages, the way around the app.
import type { OutlineNode } from '../../reading/outline.ts';

export interface Block {
  /** Positions in the outline; the end is outside. */
  start: number;
  end: number;
  /** How people would call it: by its name, or by the heading above. */
  name: string;
  /** With what it is: "list Taxes". */
  title: string;
  isList: boolean;
  isItem: boolean;
  isMessage: boolean;
  isNavigation: boolean;
  /** Only its looks make it a list. */
  isDrawn?: true;
}

/** What people use. Their names are on the page whatever it shows. */
export const CONTROL_ROLES: ReadonlySet<string> = new Set(
  'button link tab menuitem switch checkbox radio option textbox searchbox combobox'.split(' '),
);
/** What people type into. */
export const FIELD_ROLES: ReadonlySet<string> = new Set(['textbox', 'searchbox', 'spinbutton']);
const LIST_ROLES: ReadonlySet<string> = new Set(
  'list table grid treegrid tree listbox feed log group region tabpanel'.split(' '),
);
const ITEM_ROLES: ReadonlySet<string> = new Set('row listitem treeitem article gridcell option'.split(' '));
const MESSAGE_ROLES: ReadonlySet<string> = new Set('alert status tooltip transient'.split(' '));
const NAVIGATION_ROLES: ReadonlySet<string> = new Set(
  'navigation banner contentinfo complementary menubar toolbar search'.split(' '),
);

const remembered = new WeakMap<readonly OutlineNode[], Block[]>();

/** From the outermost to the innermost. */
export function blocksOf(page: readonly OutlineNode[]): Block[] {
  const known = remembered.get(page);
  if (known) return known;
  const blocks = [...namedBlocks(page), ...likeSiblings(page)];
  remembered.set(page, blocks);
  return blocks;
}

export const isIn = ({ start, end }: Pick<Block, 'start' | 'end'>, index: number): boolean =>
  index >= start && index < end;

export const isInMessage = (page: readonly OutlineNode[], index: number): boolean =>
  blocksOf(page).some(block => block.isMessage && isIn(block, index));

/** " in the list Taxes", for those who are told where something stands. */
export function placeInWords(page: readonly OutlineNode[], index: number): string {
  const around = blocksOf(page).findLast(block => isIn(block, index) && !block.isItem);
  return around?.title ? ` in the ${around.title}` : '';
}

/** A heading is about what stands beside it, and no longer about what comes after its section. */
function headingsOf(page: readonly OutlineNode[]): string[] {
  let heading: Pick<OutlineNode, 'text' | 'depth'> | undefined;
  return page.map(node => {
    if (node.role === 'heading') heading = node;
    else if (heading && node.depth < heading.depth) heading = undefined;
    return heading?.text ?? '';
  });
}

function namedBlocks(page: readonly OutlineNode[]): Block[] {
  const headings = headingsOf(page);
  return page.flatMap(({ role, name }, start) => {
    const kinds = {
      isList: LIST_ROLES.has(role),
      isItem: ITEM_ROLES.has(role),
      isMessage: MESSAGE_ROLES.has(role),
      isNavigation: NAVIGATION_ROLES.has(role),
    };
    if (!Object.values(kinds).includes(true)) return [];
    return [{ start, end: endOf(page, start), ...called(role, name || headings[start]!), ...kinds }];
  });
}

function endOf(page: readonly OutlineNode[], start: number): number {
  let end = start + 1;
  while (end < page.length && page[end]!.depth > page[start]!.depth) end += 1;
  return end;
}

/** Many pages draw their lists with plain boxes: several with the same make-up, one after the other. */
function likeSiblings(page: readonly OutlineNode[]): Block[] {
  const blocks: Block[] = [];
  const headings = headingsOf(page);
  for (let start = 0; start < page.length; start += 1) {
    const { role, depth } = page[start]!;
    if (role !== 'generic' && role !== 'paragraph') continue;
    let end = endOf(page, start);
    let count = 1;
    while (end < page.length && page[end]!.depth === depth && page[end]!.role === role) {
      end = endOf(page, end);
      count += 1;
    }
    if (count < 2) continue;
    blocks.push({
      start,
      end,
      ...called('list', headings[start]!),
      isList: true,
      isItem: false,
      isMessage: false,
      isNavigation: false,
      isDrawn: true,
    });
  }
  return blocks;
}

const called = (role: string, name: string): Pick<Block, 'name' | 'title'> => ({
  name,
  title: [role, name].filter(Boolean).join(' '),
});
