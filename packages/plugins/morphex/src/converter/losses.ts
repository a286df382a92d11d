import { getOwn } from '@zorlen/core';

/** Tells what a file has beside its shapes, which are all that is converted. */
export function findLosses(source: Uint8Array, from: string): string[] {
  const { names, colors } = getOwn(signs, from) ?? {};
  const text = Buffer.from(source.buffer, source.byteOffset, source.byteLength).toString('latin1');
  return [
    ...(names?.test(text) ? ['the names of its parts'] : []),
    ...(colors?.test(text) ? ['its colours'] : []),
  ];
}

/** Entries of the format that only files with names or colours have. BREP files can't have any. */
const signs: Readonly<Record<string, { readonly names?: RegExp; readonly colors?: RegExp }>> = {
  step: {
    names: /NEXT_ASSEMBLY_USAGE_OCCURRENCE/, // a single part has its name from the file
    colors: /COLOUR_RGB|PRE_DEFINED_COLOUR/,
  },
  // Both stand in the second line of an entity's entry, in columns of eight characters: a name is an entity of the
  // type 406 and the form 15, and the third column has the colour.
  iges: {
    names: /^ {5}406.{24} {6}15.{32}D *\d*[02468]\r?$/m,
    colors: /^.{16}(?! {7}[ 0]).{56}D *\d*[02468]\r?$/m,
  },
};
