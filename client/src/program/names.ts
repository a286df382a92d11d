/** Programs for printers, which are looked at by their layers. */
export function isPrintProgram(path: string): boolean {
  return /\.(?:gcode(?:\.3mf)?|bgcode)$/i.test(path);
}

/** Programs for machines of any kind, which are looked at as toolpaths. */
export function isProgram(path: string): boolean {
  return isPrintProgram(path) || /\.(?:nc|ngc|tap|cnc)$/i.test(path);
}

/** Programs that aren't text. */
export function isPackedProgram(path: string): boolean {
  return /\.(?:3mf|bgcode)$/i.test(path);
}
