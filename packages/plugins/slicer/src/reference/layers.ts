import type { TriangleMesh } from '../mesh/triangle-model.ts';
import { overhangOf } from './overhangs.ts';
import { areaOf, grow, intersect, subtract, type Region } from './region.ts';
import { createSections } from './sections.ts';
import { leastLineWidth, type ReferenceSettings } from './settings.ts';
import { buildWalls, type Walls } from './walls/build-walls.ts';

export interface Layer {
  /** Where the nozzle is, above the plate. */
  readonly z: number;
  readonly height: number;
  readonly outline: Region;
  /** From the surface inwards. */
  readonly walls: Walls['walls'];
  /** A wall is too thin for any line. */
  readonly isLeftOut: boolean;
  /** Some of the layer has nothing below it. */
  readonly beginsInAir: boolean;
  /** Where a wall begins that leans out too far to be printed, once it has done so for a while. */
  readonly leansOutFrom: number | undefined;
  /** Tops and bottoms, which are filled whole. */
  readonly solid: Region;
  readonly sparse: Region;
}

interface Shell
  extends Pick<Layer, 'z' | 'height' | 'outline' | 'beginsInAir' | 'leansOutFrom'>, Walls {
  /** What covers an opening of the layer below, with the ground around it that holds the lines. */
  readonly ceiling: Region;
}

/** Thinner tops show the infill below them. */
const SOLID_THICKNESS = 0.8;

/** So high, in millimetres, walls may lean out by more than a line in each layer, as at the top of a lying hole. */
const LEANING_HEIGHT = 1;

/** The mesh stands on the plate. Layers come one at a time, so that others can have a turn between them. */
export function* cutLayers(
  mesh: TriangleMesh,
  height: number,
  settings: ReferenceSettings,
): Generator<Layer> {
  const reach = Math.ceil(SOLID_THICKNESS / settings.layerHeight - 1e-9);
  const shells: Shell[] = []; // the layer and its neighbours below and above
  const complete = (index: number): Layer => {
    const neighbours = shells.slice(Math.max(0, index - reach), index + reach + 1);
    const isEnd = neighbours.length <= 2 * reach;
    return fillShell(shells[index]!, isEnd ? [] : neighbours, settings);
  };
  let done = 0;
  for (const shell of cutShells(mesh, height, settings)) {
    shells.push(shell);
    if (shells.length > reach) {
      yield complete(done);
      done += 1;
    }
    if (done > reach) {
      shells.shift();
      done -= 1;
    }
  }
  for (; done < shells.length; done += 1) yield complete(done);
}

const held = { beginsInAir: false, leansOut: false } as const;

function* cutShells(
  mesh: TriangleMesh,
  height: number,
  settings: ReferenceSettings,
): Generator<Shell> {
  const { layerHeight, firstLayerHeight } = settings;
  const sectionAt = createSections(mesh);
  let last: Shell | undefined;
  let leansFrom: number | undefined;
  for (let count = 0; ; count += 1) {
    const z = firstLayerHeight + count * layerHeight;
    const ofLayer = { z, height: count === 0 ? firstLayerHeight : layerHeight };
    const middle = z - ofLayer.height / 2; // the half of the layer that the shape fills decides
    if (middle >= height) return;
    const outline = sectionAt(middle);
    const isSame = last !== undefined && isSameRegion(outline, last.outline);
    const { beginsInAir, leansOut } =
      isSame || !last ? held : overhangOf(outline, last.outline, settings.lineWidth);
    const bottom = z - ofLayer.height;
    leansFrom = leansOut && !beginsInAir ? (leansFrom ?? bottom) : undefined;
    const isHigh = leansFrom !== undefined && z - leansFrom > LEANING_HEIGHT + 1e-6;
    const overhang = { beginsInAir, leansOutFrom: isHigh ? leansFrom : undefined };
    if (isSame) {
      last = { ...last!, ...ofLayer, ...overhang, ceiling: [] };
    } else {
      const walls = buildWalls(outline, settings);
      const isLeftOut = walls.isLeftOut && !isEdge(outline, sectionAt(z - JUST_BELOW), settings);
      const ceiling = last ? ceilingOver(last.outline, outline, settings) : [];
      last = { ...ofLayer, outline, ...overhang, ceiling, ...walls, isLeftOut };
    }
    yield last;
  }
}

/** From a layer's top, in millimetres: a shape that ends there still shows. */
const JUST_BELOW = 0.01;

/** Whether what is too thin for a line runs out within half a layer, as a sharp upper edge does: nobody misses that. */
function isEdge(middle: Region, top: Region, settings: ReferenceSettings): boolean {
  const reach = leastLineWidth(settings) / 2;
  const thinAreaOf = (region: Region) =>
    areaOf(region) - areaOf(intersect(region, grow(grow(region, -reach), reach)));
  return thinAreaOf(top) < 0.6 * thinAreaOf(middle);
}

/**
 * Lines that ended at the very edge of an opening would fall into it. Slopes have no ceiling: where a layer reaches a
 * little further out than the last one, its walls lie there.
 */
function ceilingOver(
  below: Region,
  outline: Region,
  { lineWidth, wallCount }: ReferenceSettings,
): Region {
  const open = grow(subtract(outline, below), -lineWidth);
  return grow(open, (wallCount + 2) * lineWidth); // onto the walls around the opening, and beyond them
}

/** What has no shape above or below it within the thickness of a top is filled whole. */
function fillShell(
  { inside, ceiling, ...shell }: Shell,
  neighbours: readonly Shell[],
  { lineWidth, infillDensity }: ReferenceSettings,
): Layer {
  if (neighbours.length === 0 || infillDensity === 1)
    return { ...shell, solid: inside, sparse: [] };
  let sparse = inside;
  let last = shell.outline;
  for (const { outline } of neighbours) {
    if (outline !== last && outline !== shell.outline) sparse = intersect(sparse, outline);
    last = outline;
  }
  if (sparse === inside) return { ...shell, solid: [], sparse };
  sparse = subtract(sparse, ceiling);
  sparse = intersect(grow(grow(sparse, -lineWidth), lineWidth), inside); // strips aren't worth it
  return { ...shell, solid: subtract(inside, sparse), sparse };
}

function isSameRegion(one: Region, other: Region): boolean {
  return (
    one.length === other.length &&
    one.every((contour, index) => {
      const twin = other[index]!;
      return (
        contour.length === twin.length &&
        contour.every(({ x, y }, corner) => x === twin[corner]!.x && y === twin[corner]!.y)
      );
    })
  );
}
