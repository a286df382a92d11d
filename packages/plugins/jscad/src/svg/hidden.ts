import { attributeOf } from './attributes.ts';

const tag = /<(\/?)([\w:.-]+)((?:"[^"]*"|'[^']*'|[^"'<>])*?)(\/?)>/g;

/**
 * Puts what is hidden, such as a layer in Inkscape, among the definitions. The library's reader draws it otherwise, and clones
 * may still show it. It doesn't know definitions within others.
 */
export function withoutHidden(svg: string): string {
  let aside: { readonly name: string; readonly isHidden: boolean; depth: number } | undefined;
  return svg.replace(tag, (written: string, closing, name: string, attributes: string, end) => {
    if (aside) {
      if (name === aside.name && !end) aside.depth += closing ? -1 : 1;
      const { isHidden, depth } = aside;
      if (depth > 0) return isHidden && name === 'defs' ? '' : written;
      aside = undefined;
      return isHidden ? `${written}</defs>` : written;
    }
    const isHidden = name !== 'defs' && name !== 'svg' && displayOf(attributes) === 'none';
    if (closing || !(isHidden || name === 'defs')) return written;
    if (!end) aside = { name, isHidden, depth: 1 };
    return isHidden ? `<defs>${written}${end && '</defs>'}` : written;
  });
}

function displayOf(attributes: string): string | undefined {
  const style = attributeOf(attributes, 'style') ?? '';
  return /(?:^|;)\s*display\s*:\s*([a-z-]+)/.exec(style)?.[1] ?? attributeOf(attributes, 'display');
}
