import { CheckSquare, Square } from 'lucide-react';
import { createContext, memo, type ReactNode, useContext } from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock } from './CodeBlock.tsx';
import { classNames } from './classNames.ts';
import styles from './Markdown.module.css';
import { isTooHeavy } from './markdownLimits.ts';

export interface MarkdownProps {
  text: string;
  /** Opens a web address outside the window. Without it links are plain text. */
  onOpenLink?: (url: string) => void;
  className?: string;
}

const OpenLink = createContext<((url: string) => void) | undefined>(undefined);

/**
 * What an agent writes is shaped by the pages it tests, so it counts as hostile: no HTML, no images (fetching one can
 * carry data away), and links that only the caller can open.
 */
export const Markdown = memo(function Markdown({ text, onOpenLink, className }: MarkdownProps) {
  if (isTooHeavy(text)) {
    return (
      <div dir="auto" className={classNames(styles.plain, className)}>
        {text}
      </div>
    );
  }
  return (
    <OpenLink value={onOpenLink}>
      <div className={classNames(styles.markdown, className)}>
        <ReactMarkdown
          remarkPlugins={REMARK_PLUGINS}
          rehypePlugins={REHYPE_PLUGINS}
          remarkRehypeOptions={{ footnoteLabelTagName: 'h3' }}
          components={COMPONENTS}
        >
          {text}
        </ReactMarkdown>
      </div>
    </OpenLink>
  );
});

interface Node {
  type: string;
  depth?: number;
  value?: string;
  properties?: Record<string, unknown>;
  children?: Node[];
}

/** The page and its sections have the first two levels. */
const FIRST_HEADING = 3;

/** Agents begin with any level of heading, and screen readers take a skipped one for a missing part. */
function beginWithFirstHeadingLevel() {
  return ({ children = [] }: Node) => {
    const headings = children.filter(({ type }) => type === 'heading');
    const raise = FIRST_HEADING - Math.min(...headings.map(({ depth = 1 }) => depth));
    for (const heading of headings) heading.depth = Math.min((heading.depth ?? 1) + raise, 6);
  };
}

/** Agents write in the language of their user, and quote pages in any other. */
function readInOwnDirection() {
  return ({ children = [] }: Node) => {
    for (const { properties } of children) if (properties) properties.dir = 'auto';
  };
}

const REMARK_PLUGINS = [remarkGfm, beginWithFirstHeadingLevel];
const REHYPE_PLUGINS = [readInOwnDirection];

const textIn = ({ value = '', children = [] }: Node): string => value + children.map(textIn).join('');

const COMPONENTS: Components = {
  a: ({ href, children }) => <ExternalLink url={href}>{children}</ExternalLink>,
  img: ({ alt }) => alt,
  pre: ({ node, children }) => <CodeBlock code={node ? textIn(node as Node) : ''}>{children}</CodeBlock>,
  table: ({ children, dir }) => (
    <div dir={dir} className={styles.tableBox}>
      <table>{children}</table>
    </div>
  ),
  input: ({ checked }) => {
    const Box = checked ? CheckSquare : Square;
    return <Box size={14} className={styles.task} role="img" aria-label={checked ? 'Done' : 'Open'} />;
  },
};

function ExternalLink({ url = '', children }: { url?: string; children: ReactNode }) {
  const openLink = useContext(OpenLink);
  if (!openLink || !/^https?:\/\//i.test(url)) return children;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a real link's address opens by middle click or drag, unasked.
    <span
      role="link"
      tabIndex={0}
      title={url}
      className={styles.link}
      onClick={() => openLink(url)}
      onKeyDown={event => {
        if (event.key === 'Enter') openLink(url);
      }}
    >
      {children}
    </span>
  );
}
