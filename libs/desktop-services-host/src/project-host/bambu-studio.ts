/** Loads what knows the program only when somebody asks. */
export async function isBambuStudioInstalled(): Promise<boolean> {
  const { findBambuStudio } = await import('@zorlen/bambu-studio-plugin');
  return (await findBambuStudio()) !== undefined;
}
