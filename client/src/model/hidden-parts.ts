/**
 * Files and prints have the whole model, whatever is hidden in the picture. Who has hidden a part may think otherwise, and
 * learns here what would leave it out.
 */
export function tellHidden(whole: 'It' | 'The print', names: readonly string[]): string {
  if (names.length === 0) return '';
  const [only] = names;
  const parts =
    names.length === 1 ? `“${only}”, which is hidden` : `${names.length} parts that are hidden`;
  return `${whole} also has ${parts}. To leave parts out, give the model a parameter for that.`;
}
