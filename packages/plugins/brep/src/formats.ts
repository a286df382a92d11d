/** The formats of exact shapes, by what the names of their files end in. */
const formatByExtension = new Map([
  ['step', 'step'],
  ['stp', 'step'],
  ['iges', 'iges'],
  ['igs', 'iges'],
  ['brep', 'brep'],
  ['brp', 'brep'],
] as const);

export type BrepFormat = 'step' | 'iges' | 'brep';

export const brepExtensions: readonly string[] = [...formatByExtension.keys()];

export function brepFormatOf(path: string): BrepFormat {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  const format = (formatByExtension as ReadonlyMap<string, BrepFormat>).get(extension);
  if (!format) throw new Error(`${path} is no STEP, IGES or BREP file.`);
  return format;
}
