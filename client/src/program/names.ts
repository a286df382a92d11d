/** Programs for printers, which are looked at by their layers. */
export function isPrintProgram(path: string): boolean {
  return /\.gcode(?:\.3mf)?$/i.test(path);
}

export function isPackedProgram(path: string): boolean {
  return /\.3mf$/i.test(path);
}
