import { fileNameOf, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { KclExecutionResult, KclValue } from '../language/outcomes.ts';
import type { ImportStatement, KclProgram } from '../language/program.ts';
import { ENTRY_MODULE } from '../language/source-offsets.ts';
import type { CommandRange } from '../wire/engine-connection.ts';

/**
 * What a program calls its solids, by the engine's ids: "ring", "planets[2]" or "gear.hub" after the variable that holds
 * a solid, else after the file that it was imported from. The solids of one file have one name, and so has what a pattern
 * repeats. Other ids are named as well, such as those of a file's sketches.
 */
export type SolidNames = ReadonlyMap<string, string>;

export function collectSolidNames(
  program: KclProgram,
  { artifactGraph, variables }: Pick<KclExecutionResult, 'artifactGraph' | 'variables'>,
): SolidNames {
  const names = namesOfImports(program, artifactGraph);
  const visit = (variable: KclValue | undefined, path: string) => {
    const value = variable?.value;
    switch (variable?.type) {
      case 'Solid':
        if (isPlainRecord(value) && typeof value['id'] === 'string') names.set(value['id'], path);
        break;
      case 'ImportedGeometry':
        names.set(variable.id!, path);
        break;
      case 'Tuple':
      case 'HomArray':
        for (const [index, element] of (value as KclValue[]).entries()) {
          visit(element, `${path}[${index}]`);
        }
        break;
      case 'Object':
        for (const [name, field] of Object.entries(value as Record<string, KclValue>)) {
          visit(field, `${path}.${name}`);
        }
        break;
      default:
    }
  };
  for (const [name, variable] of Object.entries(variables)) visit(variable, name);
  for (const { sourceId = '', copyIds = [] } of Object.values(artifactsOf(artifactGraph))) {
    const name = names.get(sourceId);
    if (name !== undefined) for (const id of copyIds) names.getOrInsert(id, name);
  }
  return names;
}

interface Artifact {
  readonly codeRef?: { readonly range: CommandRange };
  /** Of a pattern: what it repeats, and the copies. */
  readonly sourceId?: string;
  readonly copyIds?: readonly string[];
}

const artifactsOf = ({ map }: PlainRecord) => map as Readonly<Record<string, Artifact>>;

/** The library tells which statement has made something. For all that an imported file makes, that is the import. */
function namesOfImports({ body }: KclProgram, graph: PlainRecord): Map<string, string> {
  const statements = body.filter((item) => item.type === 'ImportStatement') as ImportStatement[];
  const nameOfRange = new Map(
    statements.map((item) => [String([item.start, item.end, ENTRY_MODULE]), nameOfImport(item)]),
  );
  const names = new Map<string, string>();
  for (const [id, { codeRef }] of Object.entries(artifactsOf(graph))) {
    const name = nameOfRange.get(String(codeRef?.range));
    if (name !== undefined) names.set(id, name);
  }
  return names;
}

/** The name by which the program speaks of the file. */
function nameOfImport({ selector, path }: ImportStatement): string {
  if (selector.alias) return selector.alias.name;
  const file = path.type === 'Kcl' ? path.filename : path.type === 'Foreign' ? path.path : '';
  return fileNameOf(file.replace(/\/main\.kcl$/, '')).replace(/\.\w+$/, '');
}
