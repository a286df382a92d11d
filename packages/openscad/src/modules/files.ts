/*
 * Makes shapes from files that a model names: meshes, drawings and height maps. The file is found
 * and the arguments are read at the call, while the content is parsed later, when the shape table
 * runs the function with a kernel. Libraries for a format are announced through run.needs before
 * that, so that parsing need not wait. The three kinds meet in makeFromFile, which puts a digest
 * of the bytes into the parameters and turns errors into faults at the call. A mesh with gaps
 * keeps its open faces beside a solid, and centring has to move both.
 */
import { messageOf, sha256Hex } from '@zorlen/core';
import type { Manifold } from 'manifold-3d';
import { describeMissingFile } from '../files/references.ts';
import { fragmentsOf, resolutionOf } from '../geometry/fragments.ts';
import {
  solidOf,
  type Geometry,
  type GeometryKernel,
  type Point2,
  type Point3,
} from '../geometry/kernel.ts';
import { mendFaces } from '../geometry/mend-faces.ts';
import { leavesGaps, OpenMeshError } from '../geometry/meshes.ts';
import { boundsOf, cornersOf } from '../geometry/open-meshes.ts';
import { settleFile } from '../geometry/settled-bodies.ts';
import type { MadeFacts, MadeShape, Shape } from '../geometry/shapes.ts';
import { drawingFormats, type DrawingOptions } from '../imports/drawings.ts';
import { meshFormats } from '../imports/meshes.ts';
import { loadPngLibrary, readHeights, surfaceMesh } from '../imports/surface.ts';
import { ModelFault } from '../language/model-fault.ts';
import { flagAt, numberAt, textAt, vectorAt } from '../values/read-values.ts';
import type { BuiltInModule, ModuleRequest } from './module-request.ts';
import { outlineFrom } from './flat-shapes.ts';

export const fileModules: Readonly<Record<string, BuiltInModule>> = {
  import: {
    parameters: ['file', 'layer', 'convexity', 'origin', 'scale', 'center', 'dpi', 'id'],
    make: makeImport,
  },
  surface: {
    parameters: ['file', 'center', 'convexity', 'invert'],
    make: makeSurface,
  },
};

interface ReadFile {
  readonly name: string;
  readonly extension: string;
  readonly bytes: Uint8Array;
}

function readFile(request: ModuleRequest): ReadFile | undefined {
  const { run, warn, at } = request;
  const name = textAt(request, 'file');
  if (name === undefined) {
    warn('Name a file.');
    return undefined;
  }
  const bytes = run.files.data(name, at);
  if (bytes === undefined) {
    warn(describeMissingFile(name));
    return undefined;
  }
  // Takes what follows the last dot, in lower case: "Part.STL" gives "stl". A name without a dot
  // gives the whole name. The pattern also matches nothing at all, so the result is not null.
  return { name, bytes, extension: /[^.]*$/.exec(name.toLowerCase())![0] };
}

function makeImport(request: ModuleRequest): Shape | undefined {
  const file = readFile(request);
  if (file === undefined) return undefined;
  const { run, warn } = request;
  const { extension, bytes } = file;
  const isCentered = flagAt(request, 'center');
  // Formats given to the run come first, so one of them replaces a built-in format with the same
  // extension.
  const isGiven = run.givenFormats.names.includes(extension);
  if (isGiven) run.needs(extension, () => run.givenFormats.load(extension));
  const readMesh = isGiven
    ? (kernel: GeometryKernel) => run.givenFormats.read(kernel, extension, file)
    : meshFormats[extension];
  // Meshes leave here, so layer, id, dpi, origin and scale are read for drawings only.
  if (readMesh) return makeMesh(request, file, isCentered, readMesh);
  const format = drawingFormats[extension];
  if (format === undefined) {
    const formats = [meshFormats, drawingFormats].flatMap(Object.keys);
    const known = [...formats, ...run.givenFormats.names].join(', ').toUpperCase();
    warn(`Files that end in ".${extension}" can't be imported, but these can: ${known}.`);
    return undefined;
  }
  // The read below is synchronous and can't wait for a library, so loading is asked for here.
  run.needs(extension, format.load);
  const resolution = resolutionOf(request);
  const options: DrawingOptions = {
    layer: textAt(request, 'layer'),
    id: textAt(request, 'id'),
    dpi: numberAt(request, 'dpi') ?? 72,
    sidesOf: (radius) => fragmentsOf(radius, resolution),
  };
  const [x = 0, y = 0] = vectorAt(request, 'origin', [2, 2]) ?? [];
  const scale = numberAt(request, 'scale') ?? 1;
  // JSON leaves out sidesOf, as it is a function. The resolution it depends on is therefore listed
  // by itself.
  const parameters = JSON.stringify([options, resolution, x, y, scale, isCentered]);
  return makeFromFile(request, file, { dimension: 2, parameters }, (kernel, tell) => {
    let hasTexts = false;
    const areas = format.read(bytes, { ...options, onText: () => void (hasTexts = true) });
    const { at, entryCall } = request;
    const tellWarning = (message: string) =>
      tell(new ModelFault(message, at, { isWarning: true, entryCall }));
    // This also holds if there are no areas at all. The reason is looked for only then, and a note
    // about texts is not added to it.
    if (areas.every((area) => area.length === 0)) {
      const reason = format.findEmptiness(bytes, options);
      tellWarning(`There is nothing to see of "${file.name}": ${reason}.`);
    } else if (hasTexts) {
      tellWarning(`The texts of "${file.name}" are left out. Turn them into paths.`);
    }
    // The origin is taken off before scaling, so it counts in units of the drawing: with origin 10
    // and scale 2, a point at 15 lands at (15 - 10) * 2 = 10.
    const place = ([px, py]: Point2): Point2 => [(px - x) * scale, (py - y) * scale];
    const paths = areas
      .flatMap((area) => (areas.length === 1 ? area : withoutOverlaps(kernel, area)))
      .map((path) => path.map(place));
    // Within one area, even-odd finds the holes. Across several it would punch a hole wherever two
    // overlap, so each is first given clean directions by withoutOverlaps, and NonZero then joins
    // them.
    const rule = areas.length === 1 ? 'EvenOdd' : 'NonZero';
    // Centring comes last and undoes whatever the origin has moved.
    return outlineFrom(kernel, isCentered ? centerPaths(paths) : paths, rule);
  });
}

/** Files that other programs made often have small gaps: these can be shown and moved, and need no solid for it. */
function makeMesh(
  request: ModuleRequest,
  file: ReadFile,
  isCentered: boolean,
  readMesh: (kernel: GeometryKernel, bytes: Uint8Array) => Manifold,
): Shape {
  const { run, at, entryCall } = request;
  const parameters = String(isCentered);
  const openFaults = {
    refused: new ModelFault(
      `The file "${file.name}" can be shown, but not joined with other shapes or cut. ${leavesGaps}`,
      at,
      { entryCall },
    ),
    mended: new ModelFault(
      `The surface of "${file.name}" has holes. To join or cut it, they were closed with flat faces: look whether that is right.`,
      at,
      { isWarning: true, entryCall },
    ),
  };
  // Ends in one of three ways. A closed mesh, or one mended without fillings, gives a plain solid.
  // One whose holes were filled gives the filled solid together with the open faces. One that
  // can't be mended gives an empty solid with the open faces, and isMended tells these last two
  // apart.
  const read = (kernel: GeometryKernel): Extract<Geometry, { dimension: 3 }> => {
    try {
      return { dimension: 3, solid: settleFile(kernel, readMesh(kernel, file.bytes)) };
    } catch (error) {
      // Other errors, and open meshes that bring no faces along, are left to makeFromFile to
      // report.
      if (!(error instanceof OpenMeshError && error.mesh)) throw error;
      const mended = mendFaces(kernel, error.mesh);
      const solid = mended ? settleFile(kernel, mended.solid) : kernel.Manifold.union([]);
      if (mended && !mended.hasFillings) return { dimension: 3, solid };
      return { dimension: 3, solid, open: { mesh: error.mesh, isMended: mended !== undefined } };
    }
  };
  const make = (kernel: GeometryKernel) => (isCentered ? centerSolid(read(kernel)) : read(kernel));
  const facts = { dimension: 3, parameters, openFaults } as const;
  const shape = makeFromFile(request, file, facts, make);
  // A hull needs corners and no closed surface, so an open mesh can give one directly even where
  // its solid is empty. The parameters stay empty because the file and its centring are already
  // settled by the shape this is made from.
  const forHull = run.shapes.made(
    { name: 'import for a hull', parameters: '', dimension: 3 },
    ({ Manifold }, [geometry]) => ({
      dimension: 3,
      solid:
        geometry?.dimension === 3 && geometry.open
          ? Manifold.hull(cornersOf(geometry.open.mesh.positions))
          : Manifold.hull([solidOf(geometry)]),
    }),
    [shape],
  );
  return { ...shape, forHull };
}

/**
 * Takes over the solid it is given: translate makes a new one, and the old one is deleted because
 * memory of the kernel is not freed by garbage collection. Callers must not use the old solid
 * afterwards.
 */
function centerSolid(geometry: Extract<Geometry, { dimension: 3 }>): Geometry {
  const { solid, open } = geometry;
  const { min, max } = boundsOf(geometry);
  // Moves the middle of the bounds to 0: from 2 to 10 the middle is 6, so the move is -6.
  const move = ([0, 1, 2] as const).map((axis) => -(min[axis] + max[axis]) / 2) as Point3;
  const centered = solid.translate(move);
  solid.delete();
  if (!open) return { dimension: 3, solid: centered };
  // Positions are one flat list of x, y, z in turn, so the remainder by 3 picks the axis. The
  // faces move exactly as far as the solid, or the two would no longer fit.
  const positions = open.mesh.positions.map((coordinate, at) => coordinate + move[at % 3]!);
  return { dimension: 3, solid: centered, open: { ...open, mesh: { ...open.mesh, positions } } };
}

/** The same area with its outlines turned one way and its holes the other, so that areas can lie over each other. */
function withoutOverlaps({ CrossSection }: GeometryKernel, area: Point2[][]): Point2[][] {
  const outline = new CrossSection(area, 'EvenOdd');
  const polygons = outline.toPolygons();
  // The polygons are plain arrays by now, so the outline in the kernel's memory can go.
  outline.delete();
  return polygons as Point2[][];
}

/**
 * Centres the box around the points, not their average, so a side with many points doesn't pull
 * the middle towards it. Without points the middle is NaN, which does no harm as there is nothing
 * to move.
 */
function centerPaths(paths: readonly Point2[][]): Point2[][] {
  const points = paths.flat();
  const middle = ([0, 1] as const).map((axis) => {
    const values = points.map((point) => point[axis]);
    // Reducing works for long lists, where spreading the values into Math.min could exceed the
    // limit of arguments.
    const least = values.reduce((one, other) => Math.min(one, other), Infinity);
    const most = values.reduce((one, other) => Math.max(one, other), -Infinity);
    return (least + most) / 2;
  });
  return paths.map((path) => path.map(([x, y]): Point2 => [x - middle[0]!, y - middle[1]!]));
}

function makeSurface(request: ModuleRequest): Shape | undefined {
  const file = readFile(request);
  if (file === undefined) return undefined;
  const isCentered = flagAt(request, 'center');
  const isInverted = flagAt(request, 'invert');
  // Height maps with another extension are read without this library.
  if (file.extension === 'png') request.run.needs('png', loadPngLibrary);
  const parameters = `${isCentered},${isInverted}`;
  return makeFromFile(request, file, { dimension: 3, parameters }, (kernel) => ({
    dimension: 3,
    solid: surfaceMesh(kernel, readHeights(file, isInverted), isCentered),
  }));
}

/** The file counts by its content, so that an edit of it is seen. What is wrong with it is told at the call. */
function makeFromFile(
  { run, at, entryCall }: ModuleRequest,
  { name, bytes }: ReadFile,
  facts: Pick<MadeFacts, 'dimension' | 'parameters' | 'openFaults'>,
  read: (kernel: GeometryKernel, tell: (fault: ModelFault) => void) => Geometry,
): MadeShape {
  const parameters = `${digestOf(bytes)} ${facts.parameters}`;
  return run.shapes.made({ ...facts, name: 'import', parameters }, (kernel, _children, tell) => {
    try {
      return read(kernel, tell);
    } catch (error) {
      // WebAssembly throws errors of this name when it breaks down, which says nothing about the
      // content of the file. Other errors carry their own message into the fault.
      const hasLibraryFailed = error instanceof Error && error.name === 'RuntimeError';
      const reason = hasLibraryFailed ? 'it may be too large.' : messageOf(error);
      const message = `The file "${name}" can't be read: ${reason}`;
      const fault = new ModelFault(message, at, { entryCall });
      if (!hasLibraryFailed) throw fault;
      // The fault is told instead of thrown, so that the original error can still go on to the
      // caller and show that the kernel itself failed.
      tell(fault);
      throw error; // it may never answer again after a full memory, so the next model needs a new one
    }
  });
}

/**
 * Keyed by the array itself, so the same bytes are hashed once and the digest goes when the array
 * does. Changing an array in place would keep its old digest: new content needs a new array.
 */
const digests = new WeakMap<Uint8Array, string>();

function digestOf(bytes: Uint8Array): string {
  let digest = digests.get(bytes);
  if (digest === undefined) {
    digest = sha256Hex(bytes);
    digests.set(bytes, digest);
  }
  return digest;
}
