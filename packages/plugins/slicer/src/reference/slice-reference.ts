import { isClosedMesh } from '../mesh/closed-mesh.ts';
import type { TriangleMesh } from '../mesh/triangle-model.ts';
import { cutLayers } from './layers.ts';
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
  /** Walls were left out because they are too thin. */
  readonly isLeftOut: boolean;
  /** Something has nothing below it that it could be printed on. */
  readonly beginsInAir: boolean;
}

/** The model can't be printed as it is; the message tells why, and the way out. */
export class UnprintableModelError extends Error {}

/** Others in this thread get a turn as often. */
const TURN_MILLISECONDS = 30;

/** Slices the mesh in the middle of the plate, in the order and turn that it has. */
export async function sliceReference(
  mesh: TriangleMesh & { readonly color?: string },
  settings: ReferenceSettings,
  { signal, isForBambu }: { readonly signal: AbortSignal; readonly isForBambu: boolean },
): Promise<SlicedProgram> {
  const { placed, size } = placeOnPlate(mesh, settings.buildVolume);
  const head = new PrintHead(settings.filamentDiameter, settings.buildVolume.height);
  let layerCount = 0;
  let skirtLength = 0;
  let isOnPlate = false;
  let isLeftOut = false;
  let beginsInAir = false;
  let lastTurn = performance.now();
  for (const layer of cutLayers(placed, size.height, settings)) {
    head.comment('CHANGE_LAYER');
    head.comment(`Z_HEIGHT: ${Number(layer.z.toFixed(3))}`);
    head.comment(`LAYER_HEIGHT: ${Number(layer.height.toFixed(3))}`);
    if (isForBambu) head.lines.push(`M73 L${layerCount + 1}`);
    if (layerCount === 0) {
      printSkirt(head, layer, settings);
      skirtLength = head.filamentLength;
    }
    if (layerCount === 1) {
      head.lines.push(`M106 S${Math.round(settings.cooling * 255)}`); // the first layer has to stick
    }
    printLayer(head, layer, { index: layerCount, settings });
    if (layerCount === 0) isOnPlate = head.filamentLength > skirtLength;
    layerCount += 1;
    isLeftOut ||= layer.isLeftOut;
    beginsInAir ||= layer.beginsInAir;
    if (performance.now() - lastTurn > TURN_MILLISECONDS) {
      await new Promise((resolve) => setImmediate(resolve));
      signal.throwIfAborted();
      lastTurn = performance.now();
    }
  }
  if (head.filamentLength === skirtLength) {
    const least = Number(leastLineWidth(settings).toFixed(3));
    throw new UnprintableModelError(
      `Nothing of the model can be printed: it is thinner than ${least} mm everywhere.`,
    );
  }
  if (!isOnPlate) {
    throw new UnprintableModelError(
      'The model touches the plate with less than a line, so it would be printed into the air. Turn it onto a flat side.',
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
  return { gcode, ...summary, min, max, isOpen, isLeftOut, beginsInAir };
}

function placeOnPlate(mesh: TriangleMesh, volume: Size): { placed: TriangleMesh; size: Size } {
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
    throw new UnprintableModelError(
      `The model doesn't fit: it is ${describeSize(size)}, and the printer builds ${describeSize(volume)}. Scale it down, turn it, or print it in parts.`,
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

function describeSize({ width, depth, height }: Size): string {
  return `${[width, depth, height].map((length) => Number(length.toFixed(1))).join(' × ')} mm`;
}
