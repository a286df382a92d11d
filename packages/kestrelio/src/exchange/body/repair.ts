import type { StitchResult } from '@zorlen/nurbs-kernel';
import type { _Body } from '../../topology/body.ts';
import { kernelCall } from '../../kernel/calls.ts';
import { KernelError } from '../../kernel/errors.ts';
import { ext } from '../../kernel/module.ts';
import { _crashOf, _isCrash } from '../../kernel/native-failures.ts';
import { _warn } from '../../kernel/warnings.ts';
import '../../parts/heal.ts';
import { Part } from '../../bodies/part.ts';
import type { Shell } from '../../bodies/shell.ts';
import { _generalText } from '../../values/numbers.ts';
import { _label } from './label.ts';
import type { BodyData } from './record.ts';

/** Gaps up to this share of a body's size are closed. Wider ones are faults that a person should see. */
const WIDEST_GAP = 0.001;
const NARROWEST_GAP = 1e-6; // what was closed when the body was built

/** A broken solid after the repair that helped, and what is wrong with it still. */
export function _repaired(
  part: Part,
  data: BodyData,
  what: string,
): readonly [part: Part, problem: string | null] {
  const healed = unlessKernelFails(() => part.heal());
  if (healed instanceof Part && isValid(healed)) return [healed, null];
  const stitched = stitch(part, data, what);
  if (!stitched) return [part, part._solidProblem() ?? 'not a sound solid'];
  _warn(
    `${what}: the faces of ${_label(data)} did not share their edges; stitched them, closing gaps of up to ${_g2(stitched.gap)} mm`,
  );
  return [stitched.part, null];
}

/** Joins faces whose edges lie apart, with twice the tolerance each time until they enclose a sound solid. */
function stitch(part: Part, { uncertainty }: BodyData, what: string) {
  const widest = WIDEST_GAP * part._extent();
  const attempt = (tolerance: number) => {
    const copy = part._like(part._copyBrep());
    const result = unlessKernelFails(() =>
      kernelCall(`${what}: stitch`, () => ext.stitch_into_solid(copy._brep, tolerance)),
    );
    return result?.[1] ? { copy, gap: gapOf(result) } : null;
  };
  if (!attempt(widest)) return null; // then no smaller tolerance closes it either
  const first = Math.max(uncertainty ?? 0, NARROWEST_GAP);
  for (let tolerance = Math.min(first, widest); tolerance <= widest; tolerance *= 2) {
    const closed = attempt(tolerance);
    const valid = closed && validOrHealed(closed.copy);
    if (valid) return { part: valid, gap: closed.gap };
  }
  return null;
}

function validOrHealed(part: Part): Part | null {
  if (isValid(part)) return part;
  if (part._shapeProblem() !== null) return null;
  const healed = unlessKernelFails(() => part.heal());
  return healed instanceof Part && isValid(healed) ? healed : null;
}

const isValid = (part: Part): boolean => part._solidProblem(null, true) === null;

/** Whether the faces of a sheet fall into groups that have no edge in common. */
export function _apart({ faces }: BodyData): boolean {
  const groups = new Map<number, number>(faces.map((_, face) => [face, face]));
  const groupOf = (face: number): number => {
    let group = face;
    while (groups.get(group) !== group) {
      groups.set(group, groups.get(groups.get(group)!)!);
      group = groups.get(group)!;
    }
    return group;
  };
  const owners = new Map<number, number>();
  for (const [face, { loops }] of faces.entries()) {
    for (const loop of loops) {
      for (const [edge] of 'edges' in loop ? loop.edges : []) {
        groups.set(groupOf(face), groupOf(owners.getOrInsertComputed(edge, () => face)));
      }
    }
  }
  return new Set(groups.keys().map(groupOf)).size > 1;
}

/** A sheet with its faces joined where their edges lie side by side. */
export function _sewn(sheet: Shell, data: BodyData, what: string): Shell {
  const sewn = sheet._like(sheet._copyBrep());
  const tolerance = Math.max(data.uncertainty ?? 0, WIDEST_GAP * sheet._extent());
  const result = unlessKernelFails(() =>
    kernelCall(`${what}: stitch`, () => ext.stitch_into_shell(sewn._brep, tolerance)),
  );
  if (!result || result[2] === 0) return sheet;
  _warn(
    `${what}: the faces of ${_label(data)} did not share their edges; stitched ${result[2]} edges, closing gaps of up to ${_g2(gapOf(result))} mm`,
  );
  return sewn;
}

const gapOf = ([, , , vertexGap, edgeGap]: StitchResult): number => Math.max(vertexGap, edgeGap);

const _g2 = (value: number): string => _generalText(value, 2);

/** What a repair gives, or null where the kernel can't do it. A crash ends the import. */
function unlessKernelFails<Result extends _Body | StitchResult>(
  repair: () => Result,
): Result | null {
  try {
    return repair();
  } catch (failure) {
    if (failure instanceof KernelError && !_isCrash(failure)) return null;
    throw _crashOf(failure);
  }
}
