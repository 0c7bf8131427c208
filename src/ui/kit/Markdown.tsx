import { CheckSquare, Square } from 'lucide-react';
import { createContext, memo, type ReactNode, useContext } from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { classNames } from './classNames.ts';
import styles from './Markdown.module.css';
import { nestsTooDeep } from './markdownLimits.ts';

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
  if (nestsTooDeep(text)) return <div className={classNames(styles.plain, className)}>{text}</div>;
  return (
    <OpenLink value={onOpenLink}>
      <div className={classNames(styles.markdown, className)}>
        <ReactMarkdown remarkPlugins={PLUGINS} components={COMPONENTS}>
          {text}
        </ReactMarkdown>
      </div>
    </OpenLink>
  );
});

interface Heading {
  type: string;
  depth: number;
}

/** Agents begin with any level of heading, and screen readers take a skipped one for a missing part. */
function beginWithFirstHeadingLevel() {
  return ({ children }: { children: (Heading | { type: string })[] }) => {
    const headings = children.filter((node): node is Heading => node.type === 'heading');
    const skipped = Math.min(...headings.map(({ depth }) => depth)) - 1;
    for (const heading of headings) heading.depth -= skipped;
  };
}

const PLUGINS = [remarkGfm, beginWithFirstHeadingLevel];

const COMPONENTS: Components = {
  a: ({ href, children }) => <ExternalLink url={href}>{children}</ExternalLink>,
  img: ({ alt }) => alt,
  // The page and its sections have the first two levels.
  h1: ({ children }) => <h3>{children}</h3>,
  h2: ({ children }) => <h4>{children}</h4>,
  h3: ({ children }) => <h5>{children}</h5>,
  h4: ({ children }) => <h6>{children}</h6>,
  h5: ({ children }) => <h6>{children}</h6>,
  table: ({ children }) => (
    <div className={styles.tableBox}>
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
