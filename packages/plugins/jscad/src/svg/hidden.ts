import { attributeOf } from './attributes.ts';

const tag = /<(\/?)([\w:.-]+)((?:"[^"]*"|'[^']*'|[^"'<>])*?)(\/?)>/g;

/**
 * Puts what is hidden, such as a layer in Inkscape, among the definitions. The library's reader draws it otherwise, and clones
 * may still show it. It doesn't know definitions within others.
 */
export function withoutHidden(svg: string): string {
  const hiddenClasses = findHiddenClasses(svg);
  let aside: { readonly name: string; readonly isHidden: boolean; depth: number } | undefined;
  return svg.replace(tag, (written: string, closing, name: string, attributes: string, end) => {
    if (aside) {
      if (name === aside.name && !end) aside.depth += closing ? -1 : 1;
      const { isHidden, depth } = aside;
      if (depth > 0) return isHidden && name === 'defs' ? '' : written;
      aside = undefined;
      return isHidden ? `${written}</defs>` : written;
    }
    const isHidden =
      name !== 'defs' && name !== 'svg' && displayOf(attributes, hiddenClasses) === 'none';
    if (closing || !(isHidden || name === 'defs')) return written;
    if (!end) aside = { name, isHidden, depth: 1 };
    return isHidden ? `<defs>${written}${end && '</defs>'}` : written;
  });
}

/** Illustrator hides layers by a class of their own: `.st0{display:none;}`. */
function findHiddenClasses(svg: string): ReadonlySet<string> {
  const styles = svg.match(/<style\b[^]*?<\/style/g) ?? [];
  const rules = styles.flatMap((style) => [...style.matchAll(/([^{}<>[\]]*)\{([^{}]*)\}/g)]);
  const selectors = rules
    .filter(([, , declarations]) => /(?:^|;)\s*display\s*:\s*none/.test(declarations!))
    .flatMap(([, selector]) => selector!.split(','));
  return new Set(selectors.flatMap((selector) => /^\s*\.([\w-]+)\s*$/.exec(selector)?.[1] ?? []));
}

function displayOf(attributes: string, hiddenClasses: ReadonlySet<string>): string | undefined {
  const style = attributeOf(attributes, 'style') ?? '';
  const own = /(?:^|;)\s*display\s*:\s*([a-z-]+)/.exec(style)?.[1];
  if (own !== undefined) return own;
  const classes = attributeOf(attributes, 'class')?.split(/\s+/) ?? [];
  if (classes.some((name) => hiddenClasses.has(name))) return 'none';
  return attributeOf(attributes, 'display');
}
