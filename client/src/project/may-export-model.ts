import { drawsCircuit, runsAsModel } from '@zorlen/desktop-runtime/model-scripts';

/**
 * Tells scripts that only help models from those that may be one: these export their function by the name "main" or
 * as the default, and Python ones may do without one.
 */
export function mayExportModel(script: string, path = ''): boolean {
  if (/\.[jt]sx$/i.test(path)) return drawsCircuit(script);
  return (
    /\bmain\b|\bdefault\b(?!\s*:)|\bmodule\.exports\b|\bexport\s*[*=]|^result\s*=/m.test(script) ||
    runsAsModel(script)
  );
}
