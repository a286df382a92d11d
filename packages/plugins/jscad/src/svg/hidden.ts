import { attributeOf, tags } from './attributes.ts';

/** Only clones show these, and clones are drawn out before. */
const definitions: ReadonlySet<string> = new Set(['defs', 'symbol']);
const shapes = /^(?:path|rect|circle|ellipse|line|polyline|polygon)$/;

interface OpenElement {
  readonly name: string;
  readonly isLeftOut: boolean;
  /** Its shapes aren't seen, but for those that are made visible again. */
  readonly isInvisible: boolean;
}

/** Leaves out what is defined or hidden, such as a layer in Inkscape: the library's reader draws it. */
export function withoutHidden(svg: string): string {
  const classes = stylesByClass(svg);
  const open: OpenElement[] = [];
  return svg.replace(tags, (written: string, closing, name: string, attributes: string, end) => {
    if (closing) {
      const at = open.findLastIndex((element) => element.name === name);
      return at >= 0 && open.splice(at)[0]!.isLeftOut ? '' : written;
    }
    if (name === 'svg') return written; // pages hide drawings whose symbols they show elsewhere
    const outer = open.at(-1);
    const visibility = styleOf(attributes, 'visibility', classes);
    const isInvisible = visibility
      ? /^(?:hidden|collapse)$/.test(visibility)
      : outer?.isInvisible === true;
    const isLeftOut =
      outer?.isLeftOut === true ||
      definitions.has(name) ||
      styleOf(attributes, 'display', classes) === 'none' ||
      (isInvisible && shapes.test(name));
    if (!end) open.push({ name, isLeftOut, isInvisible });
    return isLeftOut ? '' : written;
  });
}

/** Illustrator hides layers by a class of their own: `.st0{display:none;}`. */
function stylesByClass(svg: string): ReadonlyMap<string, string> {
  const styles = new Map<string, string>();
  for (const [sheet] of svg.matchAll(/<style\b[^]*?<\/style/g)) {
    for (const [, selectors, declarations] of sheet.matchAll(/([^{}<>[\]]*)\{([^{}]*)\}/g)) {
      for (const selector of selectors!.split(',')) {
        const name = /^\s*\.([\w-]+)\s*$/.exec(selector)?.[1];
        if (name) styles.set(name, `${declarations};${styles.get(name) ?? ''}`); // the last one counts
      }
    }
  }
  return styles;
}

function styleOf(
  attributes: string,
  property: string,
  classes: ReadonlyMap<string, string>,
): string | undefined {
  const names = attributeOf(attributes, 'class')?.split(/\s+/) ?? [];
  const declared = [attributeOf(attributes, 'style'), ...names.map((name) => classes.get(name))];
  const value = new RegExp(`(?:^|;)\\s*${property}\\s*:\\s*([a-z-]+)`).exec(
    declared.join(';'),
  )?.[1];
  return value ?? attributeOf(attributes, property);
}
