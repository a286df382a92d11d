/** The guides to our own languages, by what the names of their models end in. Others have manuals on the web. */
export const guides = { '.smlib.ts': 'kestrelio', '.granulith.ts': 'granulith' };

/** Shows the guide to a language, or "guide", which tells how to reach a purpose. */
export async function openGuide(name: string): Promise<void> {
  const { showGuide } = await import('./guide.tsx');
  await showGuide(name);
}

/** What links call a heading, also at Git hosts. */
export function anchorOf(heading: string): string {
  return heading
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_ -]/gu, '')
    .replaceAll(' ', '-');
}
