/** Where a file names a shape by what it is or by a number, or its program by itself, nobody has named it. */
export function usableNameOf(name: string): string | undefined {
  const isMadeUp =
    /^(?:none|#\d+|=>\[.*\]|compound|compsolid|solid|shell|face|open cascade .*)?$/i.test(
      name.trim(),
    );
  return isMadeUp ? undefined : name;
}
