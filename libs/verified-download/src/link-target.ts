/** Where a link inside an archive leads, as a path from the archive's root; nothing when it leads out of it. */
export function resolveLinkTarget(linkPath: string, linkText: string): string | undefined {
  if (linkText === '' || linkText.startsWith('/') || /[\\\0]/.test(linkText)) return undefined;
  const segments = linkPath.split('/').slice(0, -1);
  for (const segment of linkText.split('/')) {
    if (segment === '..') {
      if (segments.pop() === undefined) return undefined;
    } else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  return segments.length > 0 ? segments.join('/') : undefined;
}
