import { isClosedMesh } from '../mesh/closed-mesh.ts';
import type { TriangleMesh } from '../mesh/triangle-model.ts';
import { cutLayers } from './layers.ts';
import { footWidthOf } from './foot-width.ts';
import { PrintHead } from './print-head.ts';
import { printLayer } from './print-layer.ts';
import {
  closingLines,
  executableBlock,
  headerLines,
  openingLines,
  type SliceSummary,
} from './program-text.ts';
import { leastLineWidth, type ReferenceSettings, type Size } from './settings.ts';
import { printSkirt } from './skirt.ts';

export interface SlicedProgram extends SliceSummary {
  readonly gcode: Uint8Array;
  readonly min: readonly [number, number, number];
  readonly max: readonly [number, number, number];
  /** The surface had holes, which were closed with straight lines. */
  readonly isOpen: boolean;
  /** The height of the first layer in which walls were left out because they are too thin. */
  readonly leftOutAt: number | undefined;
  /** That of the first one with something that has nothing below it on which it could be printed. */
  readonly inAirAt: number | undefined;
  /** Where the first wall begins that leans out too far. */
  readonly leansOutFrom: number | undefined;
  /** How wide the model stands, in millimetres, where it is so high that it may break loose. */
  readonly narrowFoot: number | undefined;
  /** What to look at before printing, where the model is as small as if its unit were wrong. */
  readonly sizeWarning: string | undefined;
}

/** The model can't be printed as it is; the message tells why, and the way out. */
export class UnprintableModelError extends Error {}

/** Models that are more than so many times as high as they stand wide need a brim. */
const HIGHEST_ON_FOOT = 12;

/** Others in this thread get a turn as often. */
const TURN_MILLISECONDS = 30;

/** Slices the mesh in the middle of the plate, in the order and turn that it has. */
export async function sliceReference(
  mesh: TriangleMesh & { readonly color?: string },
  settings: ReferenceSettings,
  { signal, isForBambu }: { readonly signal: AbortSignal; readonly isForBambu: boolean },
): Promise<SlicedProgram> {
  const { placed, size } = placeOnPlate(mesh, settings);
  const head = new PrintHead(settings.filamentDiameter, settings.buildVolume.height);
  let layerCount = 0;
  let skirtLength = 0;
  let isOnPlate = false;
  let leftOutAt: number | undefined;
  let inAirAt: number | undefined;
  let leansOutFrom: number | undefined;
  let narrowFoot: number | undefined;
  const sizeWarning = warningOfSize(size);
  let lastTurn = performance.now();
  for (const layer of cutLayers(placed, size.height, settings)) {
    head.comment('CHANGE_LAYER');
    head.comment(`Z_HEIGHT: ${Number(layer.z.toFixed(3))}`);
    head.comment(`LAYER_HEIGHT: ${Number(layer.height.toFixed(3))}`);
    if (isForBambu) head.lines.push(`M73 L${layerCount + 1}`);
    if (layerCount === 0) {
      printSkirt(head, layer, settings);
      skirtLength = head.filamentLength;
      const width = footWidthOf(layer.outline);
      if (size.height > HIGHEST_ON_FOOT * width) narrowFoot = width;
    }
    if (layerCount === 1) {
      head.lines.push(`M106 S${Math.round(settings.cooling * 255)}`); // the first layer has to stick
    }
    printLayer(head, layer, { index: layerCount, settings });
    if (layerCount === 0) isOnPlate = head.filamentLength > skirtLength;
    layerCount += 1;
    if (layer.isLeftOut) leftOutAt ??= layer.z;
    if (layer.beginsInAir) inAirAt ??= layer.z;
    leansOutFrom ??= layer.leansOutFrom;
    if (performance.now() - lastTurn > TURN_MILLISECONDS) {
      await new Promise((resolve) => setImmediate(resolve));
      signal.throwIfAborted();
      lastTurn = performance.now();
    }
  }
  if (head.filamentLength === skirtLength) {
    const least = Number(leastLineWidth(settings).toFixed(3));
    const reason = `Nothing of the model can be printed: it is thinner than ${least} mm everywhere.`;
    throw new UnprintableModelError(sizeWarning ? `${reason} ${sizeWarning}` : reason);
  }
  if (!isOnPlate) {
    const reason =
      'The model touches the plate with less than a line, so it would be printed into the air.';
    throw new UnprintableModelError(
      `${reason} ${sizeWarning ?? `Turn it onto a flat side ${inCode('rotate([90, 0, 0])')}`}`,
    );
  }

  const { filamentLength, seconds, min, max } = head;
  const summary = { layerCount, filamentLength, seconds };
  const opening = openingLines(settings);
  const commands = [...opening, ...head.lines, ...closingLines(settings, head.z)];
  const marks = head.marks.map((mark) => ({ ...mark, line: mark.line + opening.length }));
  const lines = [
    ...headerLines(settings, summary, mesh.color),
    ...(isForBambu ? executableBlock(commands, marks, seconds) : commands),
  ];
  const gcode = new TextEncoder().encode(`${lines.join('\n')}\n`);
  const isOpen = !isClosedMesh(mesh);
  const warnings = { isOpen, leftOutAt, inAirAt, leansOutFrom, narrowFoot, sizeWarning };
  return { gcode, ...summary, min, max, ...warnings };
}

function placeOnPlate(
  mesh: TriangleMesh,
  { buildVolume: volume, isVolumeTold }: ReferenceSettings,
): { placed: TriangleMesh; size: Size } {
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  // Files may have vertices that no triangle uses: below the model, they would lift it into the air.
  for (const corner of mesh.indices) {
    for (let axis = 0; axis < 3; axis += 1) {
      const value = mesh.positions[corner * 3 + axis]!;
      if (!Number.isFinite(value)) {
        throw new UnprintableModelError('The model is damaged: some of its corners are nowhere.');
      }
      if (value < min[axis]!) min[axis] = value;
      if (value > max[axis]!) max[axis] = value;
    }
  }
  const [width = 0, depth = 0, height = 0] = max.map((value, axis) => value - min[axis]!);
  const size = { width, depth, height };
  const fits = width <= volume.width && depth <= volume.depth && height <= volume.height;
  if (!fits) {
    const wayOut = isVolumeTold
      ? 'Turn'
      : 'If yours is larger, set the options "Bed width", "Bed depth" and "Build height"; otherwise turn';
    throw new UnprintableModelError(
      `The model doesn't fit: it is ${describeSize(size)}, and the printer builds ${describeSize(volume)}. ${wayOut} the model, scale it down or cut it into parts that a parameter chooses from, ${inCode('scale(0.5)')}`,
    );
  }
  const shift = [
    (volume.width - width) / 2 - min[0]!,
    (volume.depth - depth) / 2 - min[1]!,
    -min[2]!,
  ];
  const positions = mesh.positions.map((value, index) => value + shift[index % 3]!);
  return { placed: { ...mesh, positions }, size };
}

/** The window has no tool that turns or scales a model. */
export const inCode = (call: string) =>
  `in the model's code, or for an STL file by a ".scad" file with \`${call} import("part.stl");\`.`;

const SMALL = 5; // millimetres

/** Many files don't tell their unit: one in inches or metres makes a print of a few seconds. */
function warningOfSize(size: Size): string | undefined {
  if (Math.max(size.width, size.depth, size.height) >= SMALL) return undefined;
  return `The model is only ${describeSize(size)}. If its file counts in another unit than millimetres, choose it as "Unit of the file" under "Parameters".`;
}

function describeSize({ width, depth, height }: Size): string {
  const round = (length: number) => Number(length < 1 ? length.toPrecision(2) : length.toFixed(1));
  return `${[width, depth, height].map(round).join(' × ')} mm`;
}
