import { kernelCall } from '../../kernel/calls.ts';
import { ModelingError } from '../../kernel/errors.ts';
import { BrepHandle, scope } from '../../kernel/handles.ts';
import { ext } from '../../kernel/module.ts';
import { _crashOf, _isCrash } from '../../kernel/native-failures.ts';
import { _warn } from '../../kernel/warnings.ts';
import '../../booleans/booleans.ts';
import { Part } from '../../bodies/part.ts';
import { Shell } from '../../bodies/shell.ts';
import { _label } from './label.ts';
import { _agreeingLoops } from './loops.ts';
import type { BodyData } from './record.ts';
import { _apart, _repaired, _sewn } from './repair.ts';

/**
 * Makes a part of a solid, and a sheet of anything else. `what` names the import in messages. Without `heal`, faces
 * that lie apart stay so.
 */
export function _buildBody(data: BodyData, what: string, heal = true): Part | Shell {
  return scope(() => {
    const ready = { ...data, faces: _agreeingLoops(data) };
    return data.kind === 'sheet' ? buildSheet(ready, what, heal) : buildSolid(ready, what, heal);
  });
}

function buildSheet(data: BodyData, what: string, heal: boolean): Part | Shell {
  const sheet = Shell._wrap(build(data, what), attributesOf(data));
  return heal && _apart(data) ? _sewn(sheet, data, what) : sheet;
}

function buildSolid(data: BodyData, what: string, heal: boolean): Part | Shell {
  const built = withCavities(data, what);
  const problem = built._shapeProblem() ?? freeFormProblem(built, data);
  if (problem === null) return built;
  const [part, rest] = heal ? _repaired(built, data, what) : [built, problem];
  if (rest === null) return part;
  if (part._shapeProblem() === null) {
    _warn(`${what}: ${_label(data)} is ${rest}`);
    return part;
  }
  _warn(`${what}: the faces of ${_label(data)} do not close up: it is read as a Shell`);
  return Shell._wrap(part._h, attributesOf(data));
}

/**
 * Measures solids with free-form faces that close up, because what these cover of their surface had to be worked out. For
 * all others, measuring would take as long as reading and find little.
 */
function freeFormProblem(part: Part, { faces, surfaces }: BodyData): string | null {
  const closesUp = faces.some(
    ({ surface, loops }) =>
      surfaces[surface]!.kind === 'bspline' &&
      loops.some(
        (loop) =>
          'vertex' in loop || new Set(loop.edges.map(([edge]) => edge)).size < loop.edges.length,
      ),
  );
  return closesUp ? part._solidProblem(null, true) : null;
}

/** The solid of a body. Cavities that touch its outside, where they are no spaces of their own, are cut out of it. */
function withCavities(data: BodyData, what: string): Part {
  const whole = partOf(data, what);
  const count = data.shells.length;
  if (count < 2 || isOneSolid(whole, count)) return whole;
  const pieces = data.shells.map((shell) => partOf(shellAlone(data, shell), `${what}: cavities`));
  if (pieces.some((piece) => piece._shapeProblem() !== null)) return whole;
  const [outer, ...cavities] = pieces;
  try {
    return outer!.cut(...cavities);
  } catch (failure) {
    if (!(failure instanceof ModelingError) || _isCrash(failure)) throw _crashOf(failure);
    throw new ModelingError(
      `its cavities could not be built, neither as void regions nor by subtracting them (${failure.message})`,
    );
  }
}

function isOneSolid({ _brep }: Part, shells: number): boolean {
  const cells = ext.brep_shells(_brep).flatMap((one) => (one.kind === 'cell' ? one.cell : []));
  return cells.length === shells && new Set(cells).size === 1;
}

function shellAlone(data: BodyData, shell: BodyData['shells'][number]): BodyData {
  const faces = shell.faces.map((face) => data.faces[face]!);
  return { ...data, faces, shells: [{ ...shell, faces: [...faces.keys()] }] };
}

const partOf = (data: BodyData, what: string): Part =>
  Part._wrap(build(data, what), attributesOf(data));

function build(data: BodyData, what: string): BrepHandle {
  const handle = new BrepHandle(kernelCall(what, () => ext.build_brep(data)));
  handle.imported = true;
  return handle;
}

const attributesOf = ({ name, color }: BodyData) => ({ name: name || null, color });
