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
import { refuseHoldersInCompounds } from './shape-arguments.ts';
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

async function prepareLibrary(): Promise<ReplicadLibrary> {
  const library = await import('replicad');
  findSubshapesByHash(library);
  findListedByPlace(library);
  passOverPointEdges(library);
  findTurnedElements(library);
  countFoundElements(library);
  measureOnlyNearby(library);
  explainUsedShapes(library);
  logSizes(library);
  combineWithoutTraces(library);
  cutWithBlocks(library);
  refuseFlatTools(library);
  warnOfFlatTurns(library);
  explainCrossedAxes(library);
  shareMovedGeometry(library);
  warnOfMisplacedAxes(library);
  selectBeforeChange(library, await import('replicad/shape-functions'));
  protectDrawings(library);
  combineByFaces(library);
  offsetWholeOutlines(library);
  refuseEmptyLines(library);
  roundAllCorners(library);
  meshEdgesAnew(library);
  const changed = {
    ...refuseOtherSizes(
      allowZeroSizes(
        makeDownwardCylinders(
          drawUprightSlots(
            useProfileCopies(
              warnOfOppositeSides(drawWithoutSeams(refuseHoldersInCompounds(library))),
            ),
          ),
        ),
      ),
    ),
    ...createFontFunctions(library),
    importSTEP: createStepImport(library),
    importSTL: createStlImport(library),
  };
  refuseOtherProfiles(changed); // before copies of them are made
  routeMethods(changed);
  return changed;
}
