/** Finds tags: the slash of an end, the name, the attributes, and the slash where there is no content. */
export const tags = /<(\/?)([\w:.-]+)((?:"[^"]*"|'[^']*'|[^"'<>])*?)(\/?)>/g;

export function attributeOf(tag: string, name: string): string | undefined {
  const written = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(tag);
  return (written?.[1] ?? written?.[2])?.trim();
}

export function withoutAttributes(tag: string, names: readonly string[]): string {
  const written = new RegExp(`\\s(?:${names.join('|')})\\s*=\\s*(?:"[^"]*"|'[^']*')`, 'g');
  return tag.replace(written, '');
}
