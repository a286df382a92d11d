/**
 * Where a program names a shape by what it is, by a number or by the program itself, nobody has named it. A part that
 * somebody calls "Shell" keeps its name: programs write such words in capitals.
 */
export function usableNameOf(name: string): string | undefined {
  const isMadeUp =
    /^(?:NONE|#\d+|=>\[.*\]|COMPOUND|COMPSOLID|SOLID|SHELL|FACE|Open CASCADE .*)?$/.test(
      name.trim(),
    );
  return isMadeUp ? undefined : name;
}
