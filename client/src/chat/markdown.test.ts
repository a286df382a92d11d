/*
 * Compares what drawMarkdown returns with a short notation, without a page: tags with their link
 * target, and each string between “ and ”. The quotes show where one string ends and the next
 * begins, and that a tag in the text has stayed text. Other properties, such as classes, titles
 * and handlers, are left out of the notation.
 */
import { expect, test } from 'vitest';
import { drawMarkdown } from './markdown.tsx';

/** The elements as they would stand in the page. */
function elementsOf(text: string, onLink = (_target: string) => undefined): string {
  // An element without children has undefined there, which becomes null below and so writes
  // nothing.
  const write = (node: any): string => {
    if (Array.isArray(node)) return node.map(write).join('');
    if (node === null || typeof node !== 'object') return node === null ? '' : `“${node}”`;
    const { children, href } = node.props;
    const place = href === undefined ? '' : ` ${href}`;
    return `<${node.type}${place}>${write(children ?? null)}</${node.type}>`;
  };
  return write(drawMarkdown({ text, onLink }));
}

test.each([
  ['**a** `<b>`', '<p><strong>“a”</strong>“ ”<code>“<b>”</code></p>'],
  ['x &lt; 3 &amp; &#8211; &constructor;', '<p>“x < 3 & – &constructor;”</p>'],
  ['- one\n- [x] two', '<ul><li>“one”</li><li>“☑ ”“two”</li></ul>'],
  ['```ts\nconst a = 1', '<pre><code>“const a = 1”</code></pre>'],
])('draws %j', (text, elements) => {
  expect(elementsOf(text)).toBe(elements);
});

test.each([
  ['<img src=x onerror=alert(1)>', '<p>“<img src=x onerror=alert(1)>”</p>'],
  ['<script>alert(1)</script>', '<p>“<script>alert(1)</script>”</p>'],
  ['[a](javascript:alert(1))', '<p><a #>“a”</a></p>'],
  ['![a](https://example.com/a.png)', '<p><a https://example.com/a.png>“a”</a></p>'],
  ['[a](data:text/html,x)', '<p><a #>“a”</a></p>'],
])('does no harm with %j', (text, elements) => {
  expect(elementsOf(text)).toBe(elements);
});

// Each text is short for what it asks: the cells take some 54,000 characters for 9000 columns and
// 9000 rows. One unbroken string in the result shows that nothing was drawn from tokens.
test.each([
  ['levels', '> '.repeat(3000) + 'a'],
  ['levels that go on', '- '.repeat(4000) + 'a' + '\nb'.repeat(4000)],
  ['beginnings without an end', '*_a'.repeat(30_000)],
  ['cells', '|a'.repeat(9000) + '|\n' + '|-'.repeat(9000) + '|\n' + '|\n'.repeat(9000)],
  ['characters', '**a** '.repeat(100_000)],
])('shows a text as it is written where it has too many %s', (_what, text) => {
  expect(elementsOf(text)).toBe(`<p>“${text}”</p>`);
});
