import { isPlainRecord } from '@zorlen/core';
import type { KclExecutionResult, KclValue } from '../language/outcomes.ts';

/** The variables that hold a program's solids, by the engine's ids: "ring", "planets[2]" or "gear.hub". */
export type SolidNames = ReadonlyMap<string, string>;

export function collectSolidNames(variables: KclExecutionResult['variables']): SolidNames {
  const names = new Map<string, string>();
  const visit = (variable: KclValue | undefined, path: string) => {
    const value = variable?.value;
    switch (variable?.type) {
      case 'Solid':
        if (isPlainRecord(value) && typeof value['id'] === 'string') names.set(value['id'], path);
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
  return names;
}
