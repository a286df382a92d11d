import { scaled } from '@zorlen/kinematics/vectors';
import type { OfflineEngine } from '../offline-engine.ts';
import type { SolidEntity } from '../entities.ts';
import { badRequest, OfflineEngineError } from '../errors.ts';
import { algoHistory, rebaseSolid } from '../history.ts';
import { requireFace } from '../lookups.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Face, OpenCascadeInstance, Shape, ShapeMaker } from '../native-types.ts';
import { takeShapes, toShapeList, toSpan } from '../native-values.ts';
import { orientOutward } from '../orientation.ts';
import { bodyOf } from '../pieces.ts';
import { subShapes } from '../subshapes.ts';
import { planarFaceFrame } from '../topology/frames.ts';
import type { CommandHandlers } from './command-types.ts';

/** Thin-walled bodies. */
export function shellCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;
  return {
    solid3d_shell_face(_id, command) {
      const { object_id: objectId, face_ids: faceIds, shell_thickness: thickness } = command;
      const solid = scene.getSolid(objectId);
      if (!(thickness > 0)) throw badRequest('The thickness of a wall must be greater than 0.');
      const openings = command.hollow ? [] : faceIds.map((faceId) => requireFace(solid, faceId));
      let shelled: Shelled | undefined;
      for (const addition of ADDITIONS) {
        const wall: Wall = { solid, openings, thickness: thickness + addition };
        shelled ??= (openings.length > 0 && thicken(oc, wall)) || cutOutInside(oc, wall);
      }
      if (!shelled) {
        const message = `Shell failed. A wall of ${thickness} mm may be too thick for this solid.`;
        throw new OfflineEngineError(message, 'internal_engine');
      }
      rebaseSolid(oc, solid, shelled.shape, algoHistory(shelled.operation));
      scene.claim(solid);
    },
  };
}

interface Wall {
  readonly solid: SolidEntity;
  /** Faces that get no wall. */
  readonly openings: readonly Face[];
  readonly thickness: number;
}

interface Shelled {
  readonly shape: Shape;
  readonly operation: ShapeMaker;
}

const TOLERANCE = 1e-3;

/**
 * In millimetres. OpenCascade fails where a round corner would have a radius of nothing on the inside, as with a wall as
 * thick as the corner is round. A wall that is a little thicker has a sharp corner there.
 */
const ADDITIONS = [0, 1.5 * TOLERANCE, 4 * TOLERANCE];

function thicken(
  oc: OpenCascadeInstance,
  { solid, openings, thickness }: Wall,
): Shelled | undefined {
  const operation = new oc.BRepOffsetAPI_MakeThickSolid();
  try {
    operation.MakeThickSolidByJoin(
      solid.shape,
      toShapeList(oc, openings),
      -thickness,
      TOLERANCE,
      ...offsetManner(oc),
    );
    const shape = orientOutward(oc, operation.Shape());
    const walled = subShapes(oc, solid.shape, 'TopAbs_FACE').filter(
      (face) => !openings.some((opening) => opening.IsSame(face)),
    );
    return isSound(oc, solid.shape, shape) && areApart(oc, operation, walled, thickness)
      ? { shape, operation }
      : undefined;
  } catch {
    return undefined;
  }
}

/** Makes the inside as a body of its own, lengthens it through the openings, and cuts it out. */
function cutOutInside(
  oc: OpenCascadeInstance,
  { solid, openings, thickness }: Wall,
): Shelled | undefined {
  const offset = new oc.BRepOffsetAPI_MakeOffsetShape();
  try {
    offset.PerformByJoin(solid.shape, -thickness, TOLERANCE, ...offsetManner(oc));
    const inside = orientOutward(oc, offset.Shape());
    const walled = subShapes(oc, solid.shape, 'TopAbs_FACE');
    if (!isSound(oc, solid.shape, inside) || !areApart(oc, offset, walled, thickness)) {
      return undefined;
    }
    const mouths = openings.flatMap((opening) => {
      const { z } = planarFaceFrame(oc, opening)!;
      const span = toSpan(oc, scaled(z, thickness));
      return takeShapes(offset.Generated(opening)).map((face) =>
        new oc.BRepPrimAPI_MakePrism(face, span, false, true).Shape(),
      );
    });
    const operation = new oc.BRepAlgoAPI_Cut();
    operation.SetArguments(toShapeList(oc, [solid.shape]));
    operation.SetTools(toShapeList(oc, [inside, ...mouths]));
    operation.Build(new oc.Message_ProgressRange());
    const shape = bodyOf(oc, operation.Shape());
    return isSound(oc, solid.shape, shape) ? { shape, operation } : undefined;
  } catch {
    return undefined;
  }
}

/** Walls meet where their faces do, and nothing is cleaned up, so that faces keep their ids. */
function offsetManner(oc: OpenCascadeInstance) {
  const range = new oc.Message_ProgressRange();
  return ['BRepOffset_Skin', true, false, 'GeomAbs_Arc', false, range] as const;
}

/** OpenCascade gives a thickness that doesn't fit back as the whole solid, or as one that is inside out. */
function isSound(oc: OpenCascadeInstance, solid: Shape, result: Shape): boolean {
  const { isEmpty, isValid, volume } = helpersFor(oc);
  if (isEmpty(result) || !isValid(result)) return false;
  const [before, after] = [volume(solid), volume(result)];
  return after > 0 && after < before - 1e-9 * Math.max(1, before);
}

/** Whether each face has its wall. Where a wall is thicker than there is room, its inside lies too near. */
function areApart(
  oc: OpenCascadeInstance,
  offset: Pick<ShapeMaker, 'Generated'>,
  faces: readonly Face[],
  thickness: number,
): boolean {
  const { distance } = helpersFor(oc);
  return faces
    .filter((face) => !planarFaceFrame(oc, face))
    .every((face) =>
      takeShapes(offset.Generated(face)).every(
        (inner) => distance(face, inner) > thickness - TOLERANCE,
      ),
    );
}
