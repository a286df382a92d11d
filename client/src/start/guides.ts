/** The guides to our own languages, by what the names of their models end in. Others have manuals on the web. */
export const guides = { '.smlib.ts': 'kestrelio', '.granulith.ts': 'granulith' };

export async function openGuide(language: string): Promise<void> {
  const { showGuide } = await import('./guide.tsx');
  await showGuide(language);
}
