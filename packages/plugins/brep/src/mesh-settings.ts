/*
 * Turns a requested fineness into the settings of the mesher, in millimetres and radians. A preset
 * name gives a deflection relative to the size of the model, explicit tolerances an absolute one.
 */
import {
  occtExplicitTessellationDefaults,
  occtTessellationPresets,
  toMeshTolerances,
} from '@zorlen/opencascade';
import type { TessellationRequest } from '@zorlen/runtime';
import type { MeshSettings } from './importing/load-occt-backend.ts';

/** How finely a request has a file meshed. */
export function meshSettingsOf(
  tessellation: TessellationRequest,
  purpose: keyof typeof occtExplicitTessellationDefaults,
): MeshSettings {
  if (typeof tessellation === 'string') {
    const presets: Readonly<Record<string, { divisor: number; angularTolerance: number }>> =
      occtTessellationPresets;
    // A name that isn't among the presets is meshed as medium.
    const { divisor, angularTolerance } = presets[tessellation] ?? occtTessellationPresets.medium;
    // With a divisor of 1000, a cube of side 10 may deviate by its diagonal 17.32 / 1000 =
    // 0.01732, which is √3 / 1000 of its side. Angles of presets are in degrees: 30 becomes about
    // 0.52.
    return {
      linearUnit: 'millimeter',
      linearDeflectionType: 'bounding_box_ratio',
      linearDeflection: Math.sqrt(3) / divisor, // the importer measures a side, and presets the diagonal
      angularDeflection: (angularTolerance * Math.PI) / 180,
    };
  }
  // Each tolerance falls back by itself, so a request may give just one. A given 0 is kept.
  const defaults = occtExplicitTessellationDefaults[purpose];
  const { linearTolerance, angularTolerance } = toMeshTolerances({
    linearTolerance: tessellation.linearTolerance ?? defaults.linearTolerance,
    angularTolerance: tessellation.angularTolerance ?? defaults.angularTolerance,
  });
  return {
    linearUnit: 'millimeter',
    linearDeflectionType: 'absolute_value',
    linearDeflection: linearTolerance,
    angularDeflection: angularTolerance,
  };
}
