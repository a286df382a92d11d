/*
 * Searches the text of a project file for package references and compares each pinned version with
 * the one that runs. The file is matched with patterns and not parsed as XML, so properties and
 * conditions are not evaluated.
 */
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';

/** Warns of each library that a .NET project file wants in another version than the kernel runs. */
export function libraryVersionMismatches(
  manifest: string,
  text: string,
  /** Versions by name. */
  libraries: Readonly<Record<string, string>>,
): KernelIssue[] {
  // Keyed in lower case to find picogk as PicoGK, while the value keeps the spelling for the
  // message.
  const projectLibraries = new Map(
    Object.entries(libraries).map(([name, version]) => [name.toLowerCase(), { name, version }]),
  );
  // The match may span several lines, as [^>] includes line breaks.
  return Array.from(text.matchAll(/<PackageReference\b[^>]*/gi)).flatMap(
    ({ 0: tag, index }): KernelIssue[] => {
      const runs = projectLibraries.get(attributeOf(tag, 'Include').toLowerCase());
      const version = attributeOf(tag, 'Version');
      // Brackets around one version mean exactly that one: "[2.5.2]" becomes "2.5.2". The range
      // "[2.0,3.0)" doesn't match, stays whole and is then not pinned, like "2.*".
      const declared = /^\[([^,\]]*)\]$/.exec(version)?.[1] ?? version;
      const isPinned = /^[\d.]+(?:-[\w.]+)?$/.test(declared);
      if (!runs || !isPinned || declared === runs.version) return [];
      const startLineNumber = text.slice(0, index).split('\n').length;
      return [
        {
          message: `${manifest} references ${runs.name} ${declared}, but the picogk kernel runs ${runs.name} ${runs.version}. Set Version="${runs.version}" on its PackageReference and restore, so the project runs the same library inside and outside Qiv.`,
          code: 'LIBRARY_VERSION_MISMATCH',
          type: 'kernel',
          severity: 'warning',
          location: { fileName: manifest, startLineNumber, startColumn: 1 },
          details: {
            producer: { kernelId },
            manifest,
            library: runs.name,
            declared,
            runs: runs.version,
          },
        },
      ];
    },
  );
}

function attributeOf(tag: string, name: string): string {
  // The whitespace before the name keeps Version from matching the end of a longer attribute name.
  const found = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag);
  return (found?.[1] ?? found?.[2] ?? '').trim();
}
