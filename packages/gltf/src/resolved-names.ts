import { normalizeGeometryName, type NameSource } from './shape-names.ts';

/** The material's name when it tells people something: made-up names count only with a semantic role. */
export function resolveMaterialName({
  name,
  source = 'authored',
  semanticRole = false,
}: {
  name: string | undefined;
  source?: NameSource | undefined;
  semanticRole?: boolean;
}): string | undefined {
  const usable = normalizeGeometryName(name);
  if (usable === undefined || source === 'authored') return usable;
  if (source === 'external-generated') return isGeneratedMaterialName(usable) ? undefined : usable;
  return semanticRole ? usable : undefined;
}

/** The scene's name when it tells people something. */
export function resolveSceneName({
  name,
  source = 'authored',
}: {
  name: string | undefined;
  source?: NameSource | undefined;
}): string | undefined {
  const usable = normalizeGeometryName(name);
  if (usable === undefined || source === 'authored') return usable;
  const isGenerated = source !== 'external-generated' || isGeneratedSceneName(usable);
  return isGenerated ? undefined : usable;
}

/** Labels such as "Material.001", "mat_3", "DefaultMaterial" and "12". */
function isGeneratedMaterialName(name: string): boolean {
  return /^(?:default|unnamed|untitled|none)?[\s._-]*(?:material|mat)?[\s._-]*\d*$/i.test(name);
}

/** Labels such as "Scene", "Scene 1", "AuxScene" and "RootNode". */
function isGeneratedSceneName(name: string): boolean {
  return /^(?:default|unnamed|untitled|aux|root)?[\s._-]*(?:scene|node)?[\s._-]*\d*$/i.test(name);
}
