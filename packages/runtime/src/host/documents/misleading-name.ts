/*
 * Puts an explanation in front of the issues of a failed script when its name binds it to one
 * kernel but its imports point to another. It reads the script, collects the names that it
 * imports, and looks for a registered kernel whose library is among them. Where any of this finds
 * nothing to tell, the result is returned untouched.
 */
import { fileNameOf } from '@zorlen/core';
import { entryFormatOf } from '../../contracts/entry-format.ts';
import type { GeometryFile } from '../../contracts/document-protocol/values.ts';
import type { KernelRegistration } from '../../contracts/registrations.ts';
import type { KernelResult } from '../../contracts/results.ts';
import { importedNames } from '../plugins/kernel-of-script.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { type DocumentWork, readScript } from './document-work.ts';

/**
 * A script whose name belongs to another library fails at a line that is right, or for want of a package. So the name
 * is told first.
 */
export async function tellMisleadingName<Data>(
  { registry, services }: Pick<DocumentWork, 'registry' | 'services'>,
  file: GeometryFile,
  result: KernelResult<Data>,
): Promise<KernelResult<Data>> {
  const path = entryPathOf(file);
  const named = registry.boundKernel(path);
  if (result.success || !named?.scripts) return result;
  const source = await readScript(services, path);
  // A script that can't be read gives no evidence, and one that its own kernel recognises has the
  // right name.
  if (source === undefined || named.scripts.recognise?.(source)) return result;

  // With the global flag `match` gives the whole matches, or null if there are none.
  const imports = [...importedNames(source), ...(source.match(pythonImports) ?? [])];
  // The added slashes compare whole path segments: "lib/part" belongs to "lib", but "library"
  // doesn't.
  const importOf = ({ scripts }: KernelRegistration) =>
    imports.find((name) => scripts && `${name}/`.startsWith(`${scripts.library}/`));
  const format = entryFormatOf(fileNameOf(path), named.extensions);
  // A script that also imports the library of the kernel it is bound to isn't misnamed, so no
  // other is searched for.
  const meant = importOf(named) ? undefined : registry.kernels.find(importOf);
  if (!format || !meant) return result;
  const language = /[^.]+$/.exec(format)![0]; // "ts" of "replicad.ts"
  // Sorted by length so that the shortest fitting ending is suggested; `toSorted` leaves the
  // registration's own list in order. For the format "ts", endings "a.js" and "a.ts" give "a.ts",
  // and without a match the shortest one is taken.
  const endings = meant.extensions.toSorted((one, other) => one.length - other.length);
  const ending = endings.find((one) => one.endsWith(`.${language}`)) ?? endings[0];
  const message = `A model written with "${importOf(meant)}" needs a name that ends in ".${ending}", not in ".${format}".`;
  const issue = { message, code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;
  // The new issue comes first, and those that the kernel reported are kept behind it.
  return { ...result, issues: [issue, ...result.issues] };
}

/** Python names modules without quotes. */
const pythonImports = /(?<=^(?:from|import)\s+)\w+(?=[.\w]*(?:\s+(?:import|as)\b|\s*$))/gm;
