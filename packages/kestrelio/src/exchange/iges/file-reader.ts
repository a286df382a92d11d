import type { _Body } from '../../topology/body.ts';
import { ModelingError } from '../../kernel/errors.ts';
import { scope } from '../../kernel/handles.ts';
import { _isCrash } from '../../kernel/native-failures.ts';
import { _warn } from '../../kernel/warnings.ts';
import { Part } from '../../bodies/part.ts';
import { type ShapeList, _list } from '../../topology/shape-list.ts';
import { _readFile } from '../../values/files.ts';
import { type Matrix, productOf } from '../../values/matrices.ts';
import { _buildBody } from '../body/build.ts';
import type { FileFormat } from '../file-format.ts';
import { _text } from '../step/file-reader.ts';
import { readFace } from './faces.ts';
import { type Entity, type Value, parse, subordinateOf, useOf } from './file.ts';
import { _Interp } from './interpreter.ts';
import { _face, _stitched, _withCavities } from './sheets.ts';
import { readSolid } from './solids.ts';

const WHAT = 'import IGES';
const SOLID = 186;
/** The shells and faces that solids consist of, where they stand alone. */
const PARTS_OF_SOLIDS = [510, 514];
const TRIMMED_FACES = [143, 144];
const WHOLE_FACES = [114, 128];
const INSTANCE = 408;
const ASSOCIATIVITY = 402;
/** The forms of it that list entities which belong together: ordered or not, and with pointers back or without. */
const GROUPS = [1, 7, 14, 15];

/** The solids and sheets of an IGES file: one shape, or a list of several. Loose faces are joined where they meet. */
export function fromIges(contents: unknown): _Body | ShapeList<_Body> {
  const text = _text(contents, 'fromIges');
  return scope(() => {
    const interp = new _Interp(parse(text));
    const notes = new Notes('left out ');
    const doubts = new Notes();
    const solids: _Body[] = [];
    const sheets = new Map<number, Sheet[]>();
    const groupOf = groupsOf(interp);
    for (const { entity, within } of bodiesOf(interp, notes)) {
      notes.unlessLeftOut(entity.de, () => {
        if (entity.type === SOLID) {
          solids.push(_buildBody(readSolid(interp, entity, within), WHAT));
          return;
        }
        const isPart = PARTS_OF_SOLIDS.includes(entity.type);
        const record = (isPart ? readSolid : readFace)(interp, entity, within);
        const sheet = isPart ? _buildBody(record, WHAT, false) : _face(record);
        if (!sheet) notes.add(entity.de, 'its border encloses no area');
        else sheets.getOrInsertComputed(groupOf.get(entity.de) ?? 0, () => []).push(sheet);
        if ('isOpen' in record && record.isOpen) {
          doubts.add(entity.de, 'its border does not close, so the face may be wrong');
        }
      });
    }
    const shapes = [...solids, ...joined([...sheets.values()], interp.resolution)];
    if (shapes.length === 0) {
      throw new RangeError(`the IGES file holds no solids or faces${notes.reasons}`);
    }
    notes.warn();
    doubts.warn();
    return shapes.length === 1 ? shapes[0]! : _list(shapes);
  });
}

export function importIges(path: string): _Body | ShapeList<_Body> {
  return fromIges(_readFile(path, 'importIges'));
}

export const igesFormat: FileFormat = {
  reads: { extensions: ['.igs', '.iges'], fromContents: fromIges, fromPath: importIges },
};

type Sheet = NonNullable<ReturnType<typeof _face>>;

/** Solids that touch each other are told apart by the groups of their faces, where the file has some. */
function joined(groups: readonly (readonly Sheet[])[], resolution: number | null): Sheet[] {
  const pieces = groups.flatMap((group) => _stitched(group, resolution));
  const parts = pieces.filter((piece) => piece instanceof Part);
  const open = pieces.filter((piece) => !(piece instanceof Part));
  const isScattered = groups.length > 1 && open.length > 1;
  const rest = isScattered ? _stitched(open, resolution) : open;
  for (const sheet of rest) {
    const faces = sheet.faces().length;
    // Most programs write solids as loose faces, so nobody can tell whether these were one.
    if (faces > 1 && !(sheet instanceof Part)) {
      _warn(`${WHAT}: ${faces} faces do not close up: they are read as a Shell`);
    }
  }
  return [..._withCavities(parts), ...rest];
}

/** The group of each entity that belongs to one. */
function groupsOf({ f }: _Interp): ReadonlyMap<number, number> {
  const groups = f.entities
    .values()
    .filter(({ type, form }) => type === ASSOCIATIVITY && GROUPS.includes(form));
  return new Map(
    groups.flatMap(({ de, params }) =>
      params.slice(1, 1 + Number(params[0] ?? 0)).map((member) => [Number(member), de] as const),
    ),
  );
}

interface PlacedEntity {
  readonly entity: Entity;
  readonly within: Matrix;
}

/** The solids and faces that stand for themselves, with those of subfigures wherever these are placed. */
function bodiesOf(interp: _Interp, notes: Notes): PlacedEntity[] {
  const used = new Set<number>();
  const members = new Set<number>();
  for (const entity of interp.f.entities.values()) {
    const isGroup = entity.type === 308 || entity.type === INSTANCE;
    for (const pointer of _references(entity)) (isGroup ? members : used).add(pointer);
  }
  const found = (entity: Entity, within: Matrix, depth: number): PlacedEntity[] => {
    const { type, de } = entity;
    if (used.has(de)) return [];
    const isBody = [SOLID, ...PARTS_OF_SOLIDS].includes(type) || TRIMMED_FACES.includes(type);
    const isFace = WHOLE_FACES.includes(type) && subordinateOf(entity) === 0 && useOf(entity) === 0;
    if (!isBody && !isFace && type !== INSTANCE) return [];
    if (entity.status.startsWith('01')) {
      notes.add(de, 'the file hides it');
      return [];
    }
    if (type !== INSTANCE) return [{ entity, within }];
    if (depth > DEEPEST) throw new RangeError('IGES: subfigures refer to each other in a circle');
    const definition = interp.get(entity.params[0], 308);
    const [x, y, z, told] = interp.nums(entity, 1, 4) as [number, number, number, number];
    const scale = told || 1; // it may be left out
    const own = [scale, 0, 0, x, 0, scale, 0, y, 0, 0, scale, z, 0, 0, 0, 1];
    const m = interp.placed(definition, productOf(interp.placed(entity, within), own));
    return _references(definition).flatMap((member) => {
      const inner = interp.f.entities.get(member);
      return inner ? found(inner, m, depth + 1) : [];
    });
  };
  return interp.f.entities
    .values()
    .filter(({ de }) => !members.has(de))
    .flatMap((entity) => notes.unlessLeftOut(entity.de, () => found(entity, interp.root, 1)) ?? [])
    .toArray();
}

const DEEPEST = 33;

/** The entities that one consists of, which are no bodies of their own. */
export function _references({ type, params }: Entity): number[] {
  const listed = (from: number, count: Value | undefined, step = 1): (Value | undefined)[] =>
    typeof count === 'number'
      ? Array.from({ length: Math.min(count, params.length) }, (_, at) => params[from + at * step])
      : [undefined];
  const pointers = (): (Value | undefined)[] => {
    switch (type) {
      case SOLID:
        return [params[0], ...listed(3, params[2], 2)];
      case 514:
        return listed(1, params[0], 2);
      case 510:
      case 144:
      case INSTANCE:
        return [params[0]];
      case 140:
        return [params[4]];
      case 143:
      case 142:
        return [params[1]];
      case 141:
        return [params[2]];
      case 308:
        return listed(3, params[2]);
      default:
        return [];
    }
  };
  const all = pointers();
  const end = all.findIndex((pointer) => typeof pointer !== 'number');
  return all.slice(0, end < 0 ? all.length : end) as number[];
}

/** What was left out or is in doubt and why, told once for all entities with the same fault. */
class Notes {
  readonly #entities = new Map<string, number[]>();
  readonly #what: string;

  constructor(what = '') {
    this.#what = what;
  }

  add(de: number, reason: string): void {
    // Reasons name the entity at fault, which differs from one to the next.
    this.#entities.getOrInsertComputed(reason.replaceAll(/ \(DE \d+\)/g, ''), () => []).push(de);
  }

  /** Notes a fault of one entity. A crash of the kernel ends the import. */
  unlessLeftOut<Result>(de: number, read: () => Result): Result | null {
    try {
      return read();
    } catch (failure) {
      const isOfOne = [ModelingError, RangeError, TypeError].some(
        (kind) => failure instanceof kind,
      );
      if (!isOfOne || _isCrash(failure)) throw failure;
      this.add(de, (failure as Error).message);
      return null;
    }
  }

  warn(): void {
    for (const note of this.#told()) _warn(`${WHAT}: ${this.#what}${note}`);
  }

  get reasons(): string {
    const notes = this.#told().toArray();
    return notes.length === 0 ? '' : ` that can be read: ${notes.join('; ')}`;
  }

  #told() {
    return this.#entities.entries().map(([reason, all]) => {
      const shown = all.slice(0, 5).join(', ');
      const more = all.length > 5 ? ` and ${all.length - 5} more` : '';
      return `DE ${shown}${more}: ${reason}`;
    });
  }
}
