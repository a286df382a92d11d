import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { combineWithoutTraces } from './booleans.ts';
import { explainCrossedAxes } from './crossed-axes.ts';
import { makeDownwardCylinders } from './downward-cylinders.ts';
import { combineByFaces } from './drawings/booleans.ts';
import { offsetWholeOutlines } from './drawings/offsets.ts';
import { roundAllCorners } from './drawings/rounding.ts';
import { protectDrawings } from './drawing-state.ts';
import { meshEdgesAnew } from './edge-meshes.ts';
import { measureOnlyNearby } from './elements-nearby.ts';
import { refuseFlatTools } from './flat-tools.ts';
import { warnOfFlatTurns } from './flat-turns.ts';
import { createFontFunctions } from './fonts.ts';
import { findListedByPlace } from './listed-elements.ts';
import { logSizes } from './logged-objects.ts';
import { refuseEmptyLines } from './pen-lines.ts';
import { cutWithBlocks } from './plane-cuts.ts';
import { passOverPointEdges } from './point-edges.ts';
import { drawWithoutSeams, warnOfOppositeSides } from './projections.ts';
import { shareMovedGeometry } from './rigid-moves.ts';
import { routeMethods } from './route-library.ts';
import { selectBeforeChange } from './selective-changes.ts';
import type { ReplicadLibrary } from './replicad-library.ts';
import { refuseHoldersInCompounds, warnOfSquareBrackets } from './shape-arguments.ts';
import { refuseOtherSizes } from './sizes.ts';
import { createStepImport } from './step-import.ts';
import { createStlImport } from './stl-import.ts';
import { findSubshapesByHash } from './subshapes.ts';
import { useProfileCopies } from './sweeps.ts';
import { refuseOtherProfiles } from './swept-profiles.ts';
import { warnOfMisplacedAxes } from './turn-axes.ts';
import { findTurnedElements } from './turned-elements.ts';
import { countFoundElements } from './unique-elements.ts';
import { drawUprightSlots } from './upright-slots.ts';
import { explainUsedShapes } from './used-shapes.ts';
import { allowZeroSizes } from './zero-sizes.ts';

let loading: Promise<ReplicadLibrary> | undefined; // its classes are changed once

/** Loads the library and lets it work on this instance, until it is given another one. */
export async function loadReplicadLibrary(oc: OpenCascadeInstance): Promise<ReplicadLibrary> {
  const library = await (loading ??= prepareLibrary());
  library.setOC(oc);
  return library;
}

/**
 * Each step says what the library does without it; `load-library.test.ts` shows that for those that change results. Their
 * order counts: many go on calling the function that they found.
 */
async function prepareLibrary(): Promise<ReplicadLibrary> {
  const library = await import('replicad');
  findSubshapesByHash(library); // listing the edges of a plate with 200 holes takes 0.2 s
  findListedByPlace(library); // edges and faces aren't known again in what `combineWithoutTraces` gives
  passOverPointEdges(library); // finders log an error for each edge without a length
  findTurnedElements(library); // finders miss faces of turned solids
  countFoundElements(library); // an error doesn't say whether a finder has found none or several
  measureOnlyNearby(library); // finding what is in a box measures the distance to every edge
  explainUsedShapes(library); // an error says only that an object has been deleted
  logSizes(library); // `console.log` prints the insides of OpenCascade
  combineWithoutTraces(library); // boolean operations change their inputs, and go wrong where parts of one overlap
  cutWithBlocks(library); // a plane that almost follows a face cuts beside it
  refuseFlatTools(library); // an error doesn't say that a solid was cut with a drawing
  warnOfFlatTurns(library); // a sketch that is turned within its plane gives a flat solid without a word
  explainCrossedAxes(library); // an error doesn't say that an outline crosses its axis
  shareMovedGeometry(library); // each moved copy of a solid has geometry of its own, and is meshed anew
  warnOfMisplacedAxes(library); // `rotate(90, 'X')` turns around z without a word
  selectBeforeChange(library, await import('replicad/shape-functions')); // a radius of 0 rounds by 1
  protectDrawings(library); // reading a drawing's box can change the drawing
  combineByFaces(library); // a plate with two notches is drawn twice
  offsetWholeOutlines(library); // some outlines shrink where they should grow
  refuseEmptyLines(library); // an error doesn't say that a line has no length
  roundAllCorners(library); // a radius that just fits leaves a bulge
  meshEdgesAnew(library); // edges are as fine as in an earlier mesh, whatever is asked for
  const steps = [
    refuseHoldersInCompounds, // an error doesn't say that a list or a record was given for a shape
    drawWithoutSeams, // projections have lines twice, and fail where nothing is hidden
    warnOfOppositeSides, // "top" shows a part from below without a word
    useProfileCopies, // sweeps change their profiles
    drawUprightSlots, // a rectangle as wide as its round ends fails
    makeDownwardCylinders, // a cylinder with a height below 0 can't be cut out of anything
    allowZeroSizes, // a circle of radius 0 fails, and cutting what was extruded by 0 never ends
    refuseOtherSizes, // sizes below 0 draw something else, and other errors don't name the size
  ];
  const changed = {
    ...steps.reduce((before, change) => change(before), library as ReplicadLibrary),
    ...createFontFunctions(library), // texts fail until a font is loaded, and models share their fonts
    importSTEP: createStepImport(library), // some faces can't be shown
    importSTL: createStlImport(library), // even that of a box fails
  };
  refuseOtherProfiles(changed); // an error doesn't say that a sweep was given no outline
  routeMethods(changed); // a model runs as a whole after each edit
  warnOfSquareBrackets(changed); // `box.cut[hole]` gives nothing without a word
  return changed;
}
