import type { MechanismPlan } from './plan.ts';

// Evaluations share these buffers and run to their end one after the other.
const coefficients = { cosine: 1, sine: 1, versine: 0.5 };
/** A rotation vector, then a translation. */
const motion = new Float64Array(6);
const local = new Float64Array(12);

/**
 * Writes how far each link is displaced from where the model has it: 12 numbers for each place in `linkIds`, a
 * 3 × 3 rotation by columns and a translation. Takes the coordinates of all degrees of freedom.
 */
export function writeTransforms(
  plan: MechanismPlan,
  coordinates: Float64Array,
  transforms: Float64Array,
): void {
  transforms.fill(0, 0, 12);
  transforms[0] = 1;
  transforms[4] = 1;
  transforms[8] = 1;
  for (let joint = 0; joint < plan.jointParent.length; joint += 1) {
    writeJointMotion(plan, coordinates, joint);
    writeRotation(motion, local, 0);
    writeShift(plan.jointOrigin, 3 * joint);
    // The parent stands before its children, so it is final.
    writeProduct(transforms, 12 * plan.jointParent[joint]!, 12 * (joint + 1));
  }
}

/** Sums the joint's degrees of freedom: several angles make one rotation vector, not turns in a row. */
function writeJointMotion(plan: MechanismPlan, coordinates: Float64Array, joint: number): void {
  motion.fill(0);
  const start = plan.jointDofStart[joint]!;
  const end = start + plan.jointDofCount[joint]!;
  for (let dof = start; dof < end; dof += 1) {
    const value = plan.internalScale[dof]! * coordinates[dof]!;
    for (let axis = 0; axis < 3; axis += 1) {
      motion[axis]! += value * plan.rotationAxis[3 * dof + axis]!;
      motion[3 + axis]! += value * plan.translationAxis[3 * dof + axis]!;
    }
  }
}

/** Writes the turn about a vector by its length in radians, right-handed. */
function writeRotation(vector: ArrayLike<number>, target: Float64Array, offset: number): void {
  const x = vector[0]!;
  const y = vector[1]!;
  const z = vector[2]!;
  updateCoefficients(Math.hypot(x, y, z));
  const { cosine: c, sine: s, versine: k } = coefficients;
  target[offset] = c + k * x * x;
  target[offset + 1] = s * z + k * x * y;
  target[offset + 2] = -s * y + k * x * z;
  target[offset + 3] = -s * z + k * x * y;
  target[offset + 4] = c + k * y * y;
  target[offset + 5] = s * x + k * y * z;
  target[offset + 6] = s * y + k * x * z;
  target[offset + 7] = -s * x + k * y * z;
  target[offset + 8] = c + k * z * z;
}

function updateCoefficients(angle: number): void {
  const isTiny = angle < 1e-8; // the quotients' limits are exact there, and 0 can't divide
  coefficients.cosine = isTiny ? 1 : Math.cos(angle);
  coefficients.sine = isTiny ? 1 : Math.sin(angle) / angle;
  coefficients.versine = isTiny ? 0.5 : (1 - Math.cos(angle)) / (angle * angle);
}

/** The child turns about the joint's origin and then shifts. */
function writeShift(origins: Float64Array, at: number): void {
  const x = origins[at]!;
  const y = origins[at + 1]!;
  const z = origins[at + 2]!;
  for (let row = 0; row < 3; row += 1) {
    const turned = local[row]! * x + local[3 + row]! * y + local[6 + row]! * z;
    local[9 + row] = origins[at + row]! + motion[3 + row]! - turned;
  }
}

/** Puts the parent's transform before the local one. */
function writeProduct(transforms: Float64Array, parent: number, child: number): void {
  for (let column = 0; column < 12; column += 3) {
    const x = local[column]!;
    const y = local[column + 1]!;
    const z = local[column + 2]!;
    for (let row = 0; row < 3; row += 1) {
      transforms[child + column + row] =
        transforms[parent + row]! * x +
        transforms[parent + 3 + row]! * y +
        transforms[parent + 6 + row]! * z +
        (column === 9 ? transforms[parent + 9 + row]! : 0);
    }
  }
}
