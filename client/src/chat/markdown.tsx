import type { Token, Tokens } from 'marked';
import { isValidElement, type ComponentChildren } from 'preact';
import { useMemo } from 'preact/hooks';
import { readMarkdown } from './read-markdown.ts';

export interface MarkdownProps {
  readonly text: string;
  /** The target is an address of the web, or whatever else somebody wrote, as the path of a file. */
  readonly onLink: (target: string) => void;
}

/** Draws a text anew only when it has changed. */
export function Markdown({ text, onLink }: MarkdownProps) {
  const drawn = useMemo(() => drawMarkdown({ text, onLink }), [text, onLink]);
  return <div class="markdown">{drawn}</div>;
}

/**
 * An agent may repeat what it read anywhere. So its text becomes elements one by one and never HTML: tags in it are
 * shown as they are written, and pictures aren't fetched. So is a whole text that would take too long.
 */
export function drawMarkdown({ text, onLink }: MarkdownProps): ComponentChildren {
  const tokens = readMarkdown(text);
  return tokens ? drawAll(tokens, onLink) : <p class="written">{text}</p>;
}

/** The text without its signs, for those who hear it. */
export function plainTextOf(text: string): string {
  return textIn(drawMarkdown({ text, onLink: () => undefined })).trim();
}

const blocks: ReadonlySet<unknown> = new Set([
  'p',
  'li',
  'pre',
  'td',
  'th',
  'h3',
  'h4',
  'h5',
  'h6',
]);

function textIn(node: ComponentChildren): string {
  if (Array.isArray(node)) return node.map(textIn).join('');
  if (!isValidElement(node)) return String(node ?? '');
  const text = textIn((node.props as { readonly children?: ComponentChildren }).children);
  return blocks.has(node.type) ? `${text}\n` : text;
}

type Draw = (token: any, onLink: MarkdownProps['onLink']) => ComponentChildren;

const inside: Draw = ({ tokens = [] }: { readonly tokens?: Token[] }, onLink) =>
  drawAll(tokens, onLink);

const drawings: Readonly<Record<string, Draw>> = {
  space: () => null,
  def: () => null,
  br: () => <br />,
  hr: () => <hr />,
  html: ({ raw, block }: Tokens.HTML) => (block ? <p>{raw}</p> : raw),
  paragraph: (token, onLink) => <p>{inside(token, onLink)}</p>,
  blockquote: (token, onLink) => <blockquote>{inside(token, onLink)}</blockquote>,
  strong: (token, onLink) => <strong>{inside(token, onLink)}</strong>,
  em: (token, onLink) => <em>{inside(token, onLink)}</em>,
  del: (token, onLink) => <del>{inside(token, onLink)}</del>,
  codespan: ({ text }: Tokens.Codespan) => <code>{text}</code>,
  code: ({ text }: Tokens.Code) => (
    <pre tabIndex={0}>
      <code>{text}</code>
    </pre>
  ),
  heading: (token: Tokens.Heading, onLink) => {
    const Level = `h${Math.min(token.depth + 2, 6)}` as 'h3'; // below those of the page
    return <Level>{inside(token, onLink)}</Level>;
  },
  list: ({ ordered, start, items }: Tokens.List, onLink) => {
    const drawn = items.map((item, index) => <li key={index}>{inside(item, onLink)}</li>);
    return ordered ? <ol start={Number(start) || 1}>{drawn}</ol> : <ul>{drawn}</ul>;
  },
  checkbox: ({ checked }: Tokens.Checkbox) => (checked ? '☑ ' : '☐ '),
  table: ({ header, rows }: Tokens.Table, onLink) => {
    const cells = (row: readonly Tokens.TableCell[], Cell: 'th' | 'td') =>
      row.map((cell, index) => (
        <Cell key={index} style={{ textAlign: cell.align ?? undefined }}>
          {inside(cell, onLink)}
        </Cell>
      ));
    return (
      <div class="table">
        <table>
          <thead>
            <tr>{cells(header, 'th')}</tr>
          </thead>
          <tbody>
            {rows.map((row, index) => (
              <tr key={index}>{cells(row, 'td')}</tr>
            ))}
          </tbody>
        </table>
      </div>
    );
  },
  link,
  image: link,
};

function link(token: Tokens.Link | Tokens.Image, onLink: MarkdownProps['onLink']) {
  const { href } = token;
  return (
    <a
      href={isWebAddress(href) ? href : '#'}
      title={href}
      onClick={(event) => {
        event.preventDefault();
        onLink(href);
      }}
    >
      {token.tokens?.length ? inside(token, onLink) : href}
    </a>
  );
}

function drawAll(tokens: readonly Token[], onLink: MarkdownProps['onLink']): ComponentChildren[] {
  return tokens.map((token) => {
    const draw = Object.hasOwn(drawings, token.type) ? drawings[token.type] : undefined;
    if (draw) return draw(token, onLink);
    if ('tokens' in token && token.tokens) return drawAll(token.tokens, onLink);
    return 'text' in token ? withCharacters(token.text) : token.raw;
  });
}

export function isWebAddress(target: string): boolean {
  return /^https?:\/\//i.test(target);
}

const named: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  nbsp: ' ',
};

/** Markdown may write characters by their names or numbers, as HTML does. */
function withCharacters(text: string): string {
  return text.replace(
    /&(?:(amp|lt|gt|quot|nbsp)|#(\d{1,6})|#x([\da-f]{1,5}));/gi,
    (raw, name, decimal, hex) => {
      if (name) return named[name.toLowerCase()]!;
      const point = hex ? parseInt(hex, 16) : Number(decimal);
      return point > 0 && point <= 0x10ffff ? String.fromCodePoint(point) : raw;
    },
  );
}
