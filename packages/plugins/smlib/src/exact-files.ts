/*
 * Writes a model's exact shapes as a STEP, BREP or USD file. The export id picks the writer from
 * one table, which also gives the file's extension and the format's name in messages. Shapes that
 * are meshes don't reach the writer, and each comes back as a warning beside the file.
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
import type { KestrelioLibrary } from './library.ts';
import { runAlone } from './run-alone.ts';

/** The formats that hold exact shapes. */
const formats = {
  step: { name: 'STEP', write: ({ toStep }: KestrelioLibrary, bodies: Body[]) => toStep(bodies) },
  brep: { name: 'BREP', write: ({ toBrep }: KestrelioLibrary, bodies: Body[]) => toBrep(bodies) },
  usda: { name: 'USD', write: ({ toUsd }: KestrelioLibrary, bodies: Body[]) => toUsd(bodies) },
};

/**
 * Only the table's own keys count, so an inherited name such as "toString" is no format.
 */
export const isExactFormat = (exportId: string): exportId is keyof typeof formats =>
  Object.hasOwn(formats, exportId);

/** Exports the exact shapes of a model under the names and in the colours that it shows. */
export function exportExactModel(
  exportId: keyof typeof formats,
  { shapes }: SmlibHandle,
  context: SmlibKernelContext,
): Promise<KernelExportResult> {
  const { Face, Mesh } = context.library;
  const { name: format, write } = formats[exportId];
  return runAlone(context, async (warnings) => {
    try {
      const exact = shapes.filter(({ shape }) => !(shape instanceof Mesh));
      const bodies = exact.map((config) => {
        const { shape, name } = config as ShapeConfig<
          Exclude<MeshableShape, InstanceType<typeof Mesh>>
        >;
        // A single face is turned into a shell first, since the writers take bodies.
        const body: Body = shape instanceof Face ? shape.toShell() : shape;
        // The colour set for the shape comes first, and the body's own is kept where there is
        // none.
        return body.named(name).colored(colorOf(config) ?? body.color);
      });
      // The writers return text, which is stored as UTF-8. If all shapes are meshes, they get an
      // empty list.
      const bytes = new TextEncoder().encode(write(context.library, bodies));
      const meshes = shapes.filter(({ shape }) => shape instanceof Mesh);
      return {
        files: [createExportFile(exportId, `model.${exportId}`, bytes)],
        issues: [...meshes.map(({ name }) => leftOut(name, format)), ...warnings.toIssues()],
      };
    } catch (error) {
      throw new SmlibBuildError([formatSmlibError(error)], { cause: error });
    }
  });
}

/** These files hold no materials, only their colours. */
function colorOf({ color, material }: ShapeAppearance): readonly number[] | string | undefined {
  // A material's base colour wins over the plain colour. It is linear with alpha as its fourth
  // number, so alpha is cut off and the other three are converted: [1, 0, 0, 0.5] becomes [1, 0,
  // 0].
  const { baseColorFactor } = material?.pbrMetallicRoughness ?? {};
  return baseColorFactor?.slice(0, 3).map(toSrgb) ?? color;
}

/** Part of a colour in sRGB, without the traces of calculation. */
const toSrgb = (linear: number) => Number(linearToSrgb(linear).toFixed(6));

const leftOut = (name: string, format: string): KernelIssue => ({
  message: `"${name}" is a mesh, and the ${format} file holds only exact shapes: it was left out. Export GLB or STL to have it.`,
  code: 'GEOMETRY_INVALID',
  type: 'kernel',
  severity: 'warning',
});
