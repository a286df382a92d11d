/*
 * Turns the shapes of a model into one STEP file and a list of issues. Meshes are set aside and
 * each is reported as a warning, while the other shapes become bodies with the name and colour of
 * their config and go to `toStep` together. The work runs inside `runAlone`, which hands in the
 * collector of warnings, and whatever is thrown on the way leaves as an `SmlibBuildError`.
 */
import { linearToSrgb } from '@zorlen/gltf';
import type { ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { KernelExportResult } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { SmlibBuildError } from './build-error.ts';
import type { SmlibKernelContext } from './context.ts';
import type { Body, MeshableShape, ShapeConfig, SmlibHandle } from './handle.ts';
import { formatSmlibError } from './issues.ts';
import { runAlone } from './run-alone.ts';

/** Exports the exact shapes of a model under the names and in the colours that it shows. */
export function exportStepModel(
  { shapes }: SmlibHandle,
  context: SmlibKernelContext,
): Promise<KernelExportResult> {
  const { Face, Mesh, toStep } = context.library;
  return runAlone(context, async (warnings) => {
    try {
      const exact = shapes.filter(({ shape }) => !(shape instanceof Mesh));
      const bodies = exact.map((config) => {
        const { shape, name } = config as ShapeConfig<
          Exclude<MeshableShape, InstanceType<typeof Mesh>>
        >;
        const body: Body = shape instanceof Face ? shape.toShell() : shape;
        // The colour of the config comes first. Without one the body keeps its own.
        return body.named(name).colored(colorOf(config) ?? body.color);
      });
      // This has to come before `warnings.toIssues()`, so that warnings from the writing are in
      // the list.
      const bytes = new TextEncoder().encode(toStep(bodies));
      const meshes = shapes.filter(({ shape }) => shape instanceof Mesh);
      return {
        files: [createExportFile('step', 'model.step', bytes)],
        issues: [...meshes.map(({ name }) => leftOut(name)), ...warnings.toIssues()],
      };
    } catch (error) {
      throw new SmlibBuildError([formatSmlibError(error)], { cause: error });
    }
  });
}

/** STEP files hold no materials, only their colours. */
function colorOf({ color, material }: ShapeAppearance): readonly number[] | string | undefined {
  const { baseColorFactor } = material?.pbrMetallicRoughness ?? {};
  // A material's base colour is linear and has an alpha, which is cut off here; it wins over
  // `color`, which passes through unconverted.
  return baseColorFactor?.slice(0, 3).map(toSrgb) ?? color;
}

/** Without the traces of calculation. */
const toSrgb = (linear: number) => Number(linearToSrgb(linear).toFixed(6));

/**
 * A warning and not an error, since the file is still written with the other shapes.
 */
const leftOut = (name: string): KernelIssue => ({
  message: `"${name}" is a mesh, which STEP files can't hold: it was left out. Export GLB or STL to have it.`,
  code: 'GEOMETRY_INVALID',
  type: 'kernel',
  severity: 'warning',
});
