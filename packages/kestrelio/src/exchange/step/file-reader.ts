/*
 * Turns the contents of a STEP file into bodies, or into a model that also holds frames, curves
 * and points. The contents are first brought to text with plain line ends, then parsed once inside
 * a kernel scope, and one loop reads, builds and places the bodies. A body that fails is noted and
 * left out, and the notes travel with the result, so an empty file can be told from one whose
 * bodies could not be read. The interpreter made for the bodies is handed on to the reading of
 * loose items.
 */
import { decodeStep, findHiddenItems, parseStep, StepColors } from '@zorlen/opencascade/step-text';
import type { _Body } from '../../topology/body.ts';
import { ModelingError } from '../../kernel/errors.ts';
import { scope } from '../../kernel/handles.ts';
import { _isCrash } from '../../kernel/native-failures.ts';
import { _opts, declareOptions } from '../../kernel/options.ts';
import { _warn } from '../../kernel/warnings.ts';
import { type ShapeList, _list } from '../../topology/shape-list.ts';
import { _asBytes, _readFile } from '../../values/files.ts';
import type { Matrix } from '../../values/matrices.ts';
import { _buildBody } from '../body/build.ts';
import { _label } from '../body/label.ts';
import type { BodyData } from '../body/record.ts';
import { Assembly } from './assembly.ts';
import { BODY_TYPES, readBody } from './bodies.ts';
import { _Interp } from './interpreter.ts';
import { readLooseItems } from './loose-items.ts';
import { StepCurve, StepFrame, StepModel, StepPoint } from './model.ts';

const WHAT = 'import STEP';

/** The bodies of a STEP file with their names, colours and places: one shape, or a list of several. */
export function fromStep(contents: unknown): _Body | ShapeList<_Body> {
  const text = _text(contents);
  return scope(() => {
    const { bodies, skipped } = _bodies(text);
    if (bodies.length === 0) {
      throw new RangeError(`the STEP file holds no bodies${reasonsOf(skipped)}`);
    }
    return bodies.length === 1 ? bodies[0]! : _list(bodies);
  });
}

function reasonsOf(skipped: readonly string[]): string {
  if (skipped.length === 0) return '';
  // Five reasons are spelled out at most: with 7 skipped bodies the message ends in "; and 2
  // more".
  const more = skipped.length > 5 ? `; and ${skipped.length - 5} more` : '';
  return ` that can be read: ${skipped.slice(0, 5).join('; ')}${more}`;
}

/** The bodies of the STEP file at a path. */
export function importStep(path: string): _Body | ShapeList<_Body> {
  return fromStep(_readFile(path, 'importStep'));
}

export interface ReadStepOptions {
  /** Whether solids whose faces lie apart are repaired, which is the default. */
  heal?: boolean;
  /** Whether a body that can't be read ends the whole, instead of being left out. */
  strict?: boolean;
}
declareOptions<ReadStepOptions>('fromStepModel', 1, ['heal', 'strict']);
declareOptions<ReadStepOptions>('readStep', 1, ['heal', 'strict']);

/** All that a STEP file holds: its bodies, and the coordinate systems, curves and points that it names. */
export function fromStepModel(contents: unknown, options?: ReadStepOptions | null): StepModel {
  _opts('fromStepModel', options, arguments.length);
  const text = _text(contents, 'fromStepModel');
  return scope(() => {
    // `source` is what remains: the interpreter, the assembly and the colours. Loose items are
    // thus resolved against the same parsed file as the bodies.
    const { bodies, skipped, ...source } = _bodies(text, options ?? {});
    const loose = readLooseItems(source);
    return new StepModel(
      bodies,
      loose.filter((item) => item instanceof StepFrame),
      loose.filter((item) => item instanceof StepCurve),
      loose.filter((item) => item instanceof StepPoint),
      skipped,
    );
  });
}

export function readStep(path: string, options?: ReadStepOptions | null): StepModel {
  _opts('readStep', options, arguments.length);
  return fromStepModel(_readFile(path, 'readStep'), options);
}

/** Each body is built once, however often the assembly has it. */
export function _bodies(text: string, { heal = true, strict = false }: ReadStepOptions = {}) {
  const interp = new _Interp(parseStep(text));
  const { file, units } = interp;
  const assembly = new Assembly(interp);
  const colors = new StepColors(file);
  const hidden = findHiddenItems(file);
  const bodies: _Body[] = [];
  const skipped: string[] = [];
  // With `strict` the first note becomes an error. Both calls lie outside the `try` block, so that
  // error leaves the loop instead of being caught as one more faulty body.
  const leaveOut = (note: string) => {
    if (strict) throw new ModelingError(`${WHAT}: ${note}`);
    skipped.push(note);
    _warn(`${WHAT}: left out ${note}`);
  };
  const ids = file.ofType(...BODY_TYPES);
  // Hidden bodies are counted too, and those without an owner share the key null.
  const byOwner = Map.groupBy(ids, (id) => assembly.ownerOf(id));
  for (const id of ids) {
    if (hidden.has(id)) {
      leaveOut(`body #${id}: the file hides it`);
      continue;
    }
    const owner = assembly.ownerOf(id);
    const product = (owner !== null && assembly.productNames.get(owner)) || '';
    const placements = assembly.placementsOf(id);
    // Stays undefined if reading fails, and the note then says `body #12`. Once it is set, a
    // failing build is reported under the body's label.
    let data: BodyData | undefined;
    try {
      // The units are state of the interpreter. Without this call the body would be read in those
      // of the body before it.
      interp.useUnits(owner);
      const isAlone = byOwner.get(owner)!.length === 1;
      const uncertainty = units.uncertaintyOf(owner);
      data = readBody(interp, id, { colors, product, isAlone, uncertainty });
      const body = _buildBody(data, WHAT, heal);
      for (const { matrix, occurrences } of placements) {
        const copy = placed(body, matrix);
        const color =
          colors.get(id, occurrences) ?? data.color ?? colors.ofOccurrence(occurrences) ?? null;
        // A recoloured copy is made just where the colour found for this placement differs from
        // the one read with the body.
        bodies.push(color === data.color ? copy : copy.colored(color));
      }
    } catch (failure) {
      if (!isOfOneBody(failure)) throw failure;
      const copies = placements.length > 1 ? ` (${placements.length} instances)` : '';
      leaveOut(`${data ? _label(data) : `body #${id}`}: ${failure.message}${copies}`);
    }
  }
  return { bodies, skipped, interp, assembly, colors };
}

function placed(body: _Body, placement: Matrix): _Body {
  // In a matrix with rows of four, every fifth entry from 0 on lies on the diagonal, so this tests
  // exactly for the identity.
  const isAtHome = placement.every((entry, at) => entry === (at % 5 === 0 ? 1 : 0));
  return isAtHome ? body : body._transformed(placement);
}

/** A faulty body is left out. A crash of the kernel ends the import. */
function isOfOneBody(failure: unknown): failure is Error {
  // Tested first, so that a crash ends the import even if its error is also of a kind listed
  // below.
  if (_isCrash(failure)) return false;
  return [ModelingError, RangeError, TypeError].some((kind) => failure instanceof kind);
}

export function _text(contents: unknown, caller = 'fromStep'): string {
  const bytes = typeof contents === 'string' ? null : _asBytes(contents);
  const text = bytes ? decodeStep(bytes) : contents;
  if (typeof text !== 'string') {
    throw new TypeError(
      `${caller} takes the file's contents: a string or bytes (Uint8Array or ArrayBuffer)`,
    );
  }
  // Both `\r\n` and a lone `\r` become `\n`. The test spares text without them the replacement.
  return text.includes('\r') ? text.replaceAll(/\r\n?/g, '\n') : text;
}
