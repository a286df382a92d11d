/*
 * Reads a shape's text once from front to back and keeps nothing of it, only to find out whether
 * it is complete. `completeShapeText` takes the version from the header and hands the lines below
 * it to a `Walk`, which goes through the sections in their fixed order over one shared stream of
 * tokens. The count of a section is the upper bound for the numbers that later sections refer to
 * it by. The first mismatch throws, and `completeShapeText` wraps that reason in a failure of
 * invalid input.
 */
import { invalidInput } from '../../runtime/failures.ts';
import { Tokens } from './tokens.ts';

const HEADER = /CASCADE Topology V(\d+)/;

/**
 * A text of a shape from another program, from its header on, once every entry is there and refers to others that are.
 * OpenCascade never ends on a text that was cut off, and reads past its lists where a number is wrong.
 */
export function completeShapeText(text: string): string {
  const found = HEADER.exec(text);
  if (!found) throw invalidInput('this is no BREP text of OpenCascade');
  const version = Number(found[1]);
  if (version < 1 || version > 3) {
    throw invalidInput(`BREP texts of version ${version} can't be read, only those up to 3`);
  }
  const start = found.index;
  // The rest of the header's own line is skipped, since the walk expects the word "Locations" as
  // its first token.
  const body = text.slice(text.indexOf('\n', start));
  try {
    new Walk(body, version).all();
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    throw invalidInput(`the BREP text is damaged or was cut off: ${reason}`);
  }
  return `\n${text.slice(start)}`;
}

/**
 * One pass over the tokens. An instance can't be used twice, as its stream doesn't go back.
 */
class Walk {
  readonly #tokens: Tokens;
  readonly #version: number;

  constructor(text: string, version: number) {
    this.#tokens = new Tokens(text);
    this.#version = version;
  }

  all(): void {
    // The order of these calls is the order of the text. Shapes come last because they refer to
    // the counts of all the other sections.
    const locations = this.#section('Locations', (at) => this.#location(at));
    const curves2d = this.#section('Curve2ds', () => this.#curve(2));
    const curves = this.#section('Curves', () => this.#curve(3));
    const polygons = this.#section('Polygon3D', () => {
      const points = this.#count();
      const hasParameters = this.#number() !== 0;
      // Five points with parameters take 1 + 5 · 4 = 21 numbers, without them 16.
      this.#numbers(1 + points * (hasParameters ? 4 : 3));
    });
    const borders = this.#section('PolygonOnTriangulations', () => {
      const points = this.#count();
      this.#numbers(points);
      this.#word('p');
      this.#numbers(1);
      if (this.#number() !== 0) this.#numbers(points);
    });
    const surfaces = this.#section('Surfaces', () => this.#surface());
    const meshes = this.#section('Triangulations', () => this.#mesh());
    const counts = { locations, curves2d, curves, polygons, borders, surfaces, meshes };
    const shapes = this.#section('TShapes', (at, count) => this.#shape(counts, at, count));
    // The body itself is a use of a shape as well. With 0 as its own number, it may name any shape
    // from 1 on.
    this.#use(this.#tokens.word(), 0, shapes, locations);
  }

  /**
   * Entries are numbered from 1. An empty section gives 0, so a later reference that has to be at
   * least 1 finds nothing to match.
   */
  #section(name: string, read: (at: number, count: number) => void): number {
    this.#word(name);
    const count = this.#count();
    for (let at = 1; at <= count; at += 1) read(at, count);
    return count;
  }

  #word(wanted: string): void {
    const word = this.#tokens.word();
    if (word !== wanted) throw new Error(`"${word}" stands where "${wanted}" belongs`);
  }

  #number(): number {
    const word = this.#tokens.word();
    const value = Number(word);
    // This also turns away numbers too large for a double, which `Number` makes infinite.
    if (!Number.isFinite(value)) throw new Error(`"${word}" is no number`);
    return value;
  }

  #numbers(count: number): void {
    for (let left = count; left > 0; left -= 1) this.#number();
  }

  #count(): number {
    return this.#whole(0, Number.MAX_SAFE_INTEGER);
  }

  /**
   * Both bounds belong to the range. With `high` below `low`, as for a corner in a mesh of no
   * points, no value passes.
   */
  #whole(low: number, high: number): number {
    const value = this.#number();
    if (Number.isInteger(value) && value >= low && value <= high) return value;
    throw new Error(`there is no entry ${value}`);
  }

  #location(at: number): void {
    if (this.#whole(1, 2) === 1) {
      this.#numbers(12);
      return;
    }
    // A compound location is a list of pairs, a location and its power, ended by a single 0. It
    // may name only locations before it, so none can contain itself; the first one can hold
    // nothing but the closing 0.
    while (this.#whole(0, at - 1) !== 0) this.#number();
  }

  #curve(dimensions: 2 | 3): void {
    // A frame in space is a centre, a normal and two axes, 4 · 3 numbers. In u and v there is no
    // normal, which leaves 3 · 2. A circle with its radius thus takes 13 or 7 numbers.
    const frame = dimensions === 3 ? 12 : 6;
    const kind = this.#whole(1, 9);
    switch (kind) {
      case 1:
        return this.#numbers(2 * dimensions);
      case 2:
      case 4:
        return this.#numbers(frame + 1);
      case 3:
      case 5:
        return this.#numbers(frame + 2);
      case 6: {
        const isRational = this.#number() !== 0;
        // The count read here is the degree, and there is one pole more than that. A rational
        // cubic in space has 4 poles of 4 numbers, 16 in all.
        return this.#numbers((this.#count() + 1) * (dimensions + (isRational ? 1 : 0)));
      }
      case 7: {
        const isRational = this.#number() !== 0;
        this.#numbers(2);
        const [poles, knots] = [this.#count(), this.#count()];
        this.#numbers(poles * (dimensions + (isRational ? 1 : 0)));
        return this.#knots(knots);
      }
      case 8:
        // A trimmed curve has its two ends first and then a whole curve entry, which may be
        // trimmed again.
        this.#numbers(2);
        return this.#curve(dimensions);
      default:
        this.#numbers(dimensions === 3 ? 4 : 1);
        return this.#curve(dimensions);
    }
  }

  #surface(): void {
    const kind = this.#whole(1, 11);
    switch (kind) {
      case 1:
        return this.#numbers(12);
      case 2:
      case 4:
        return this.#numbers(13);
      case 3:
      case 5:
        return this.#numbers(14);
      case 6:
      case 7:
        this.#numbers(kind === 6 ? 3 : 6);
        return this.#curve(3);
      case 8: {
        // Adding reads both flags in any case. With `||` a set first flag would leave the second
        // one in the stream, and what follows would be read one token off.
        const isRational = this.#number() + this.#number() !== 0;
        const [u, v] = [this.#count(), this.#count()];
        return this.#numbers((u + 1) * (v + 1) * (isRational ? 4 : 3));
      }
      case 9: {
        const isRational = this.#number() + this.#number() !== 0;
        this.#numbers(4);
        // The four counts stand together, poles in u and v and then knots in u and v, before the
        // first pole.
        const poles = this.#count() * this.#count();
        const knots = [this.#count(), this.#count()];
        this.#numbers(poles * (isRational ? 4 : 3));
        return knots.forEach((count) => this.#knots(count));
      }
      default:
        this.#numbers(kind === 10 ? 4 : 1);
        return this.#surface();
    }
  }

  #knots(count: number): void {
    for (let left = count; left > 0; left -= 1) {
      this.#number();
      // `readKnots` writes out a knot as often as its multiplicity says, so the limit also bounds
      // the lists it makes.
      this.#whole(1, 100); // OpenCascade's highest degree is 25
    }
  }

  #mesh(): void {
    const [points, triangles] = [this.#count(), this.#count()];
    const hasParameters = this.#number() !== 0;
    // Only version 3 has this flag. The check of the version must come first, or older texts would
    // lose a token here.
    const hasNormals = this.#version === 3 && this.#number() !== 0;
    this.#numbers(1 + points * (hasParameters ? 5 : 3));
    // Corners are numbers of points in this same mesh, three to a triangle.
    for (let left = 3 * triangles; left > 0; left -= 1) this.#whole(1, points);
    if (hasNormals) this.#numbers(3 * points);
  }

  #shape(counts: Record<string, number>, at: number, count: number): void {
    // A reference may be 0, for none, unless `least` asks for a real entry.
    const entry = (section: string, least = 0) => this.#whole(least, counts[section]!);
    const kind = this.#tokens.word();
    switch (kind) {
      case 'Ve':
        this.#numbers(4);
        // The parameter comes before the kind of place, so the list ends with two numbers, the
        // second of them 0. "0.5 1 2 0" is parameter 0.5 on curve 2 at location 0.
        for (;;) {
          this.#number();
          const place = this.#whole(0, 3);
          if (place === 0) break;
          if (place === 1) entry('curves', 1);
          if (place === 2) entry('curves2d', 1);
          if (place === 3) this.#number();
          if (place > 1) entry('surfaces', 1);
          entry('locations');
        }
        break;
      case 'Ed':
        this.#numbers(4);
        for (let form = this.#whole(0, 7); form !== 0; form = this.#whole(0, 7)) {
          if (form === 1) {
            entry('curves');
            entry('locations');
            this.#numbers(2);
          } else if (form <= 3) {
            entry('curves2d', 1);
            if (form === 3) this.#seam(counts['curves2d']!);
            entry('surfaces', 1);
            entry('locations');
            this.#numbers(this.#version === 2 ? 6 : 2); // also the ends in u and v
          } else if (form === 4) {
            this.#tokens.word();
            for (const _ of [0, 1]) {
              entry('surfaces', 1);
              entry('locations');
            }
          } else {
            entry(form === 5 ? 'polygons' : 'borders', 1);
            // Form 7 has two polygons on the same mesh, one for each side of a seam.
            if (form === 7) entry('borders', 1);
            if (form > 5) entry('meshes', 1);
            entry('locations');
          }
        }
        break;
      case 'Fa':
        this.#numbers(2);
        entry('surfaces');
        entry('locations');
        // The mesh is optional. Without it the flags come next, seven digits that can't equal "2",
        // so looking ahead is enough to tell the two apart and takes nothing from the stream.
        if (this.#tokens.peek() === '2') {
          this.#number();
          entry('meshes', 1);
        }
        break;
      default:
        if (!['Wi', 'Sh', 'So', 'CS', 'Co'].includes(kind)) {
          throw new Error(`there is no shape of kind "${kind}"`);
        }
    }
    const flags = this.#tokens.word();
    if (!/^[01]{7}$/.test(flags)) throw new Error(`"${flags}" stands where flags belong`);
    // The first shape has the highest number, and holds none.
    const own = count - at + 1;
    // Parts must have higher numbers than the shape that holds them. Of 5 shapes the third has
    // number 3 and may hold only 4 and 5, which were read before it; so no shape can contain
    // itself.
    for (let word = this.#tokens.word(); word !== '*'; word = this.#tokens.word()) {
      this.#use(word, own, count, counts['locations']!);
    }
  }

  /** The second curve of a seam, with the smoothness across it: "4CN". */
  #seam(curves: number): void {
    const word = this.#tokens.word();
    const index = Number.parseInt(word, 10);
    // Written as a negation so that NaN, from a word without leading digits, fails too.
    if (!(index >= 1 && index <= curves)) throw new Error(`there is no curve "${word}"`);
    // A word of digits alone means that the smoothness stands apart, as the next token.
    if (/^\d+$/.test(word)) this.#tokens.word();
  }

  #use(word: string, own: number, shapes: number, locations: number): void {
    // One sign for the orientation, then the shape's number. A word of another form leaves `index`
    // undefined, which becomes NaN and fails the comparison below.
    const [, index] = /^[-+ie](\d+)$/.exec(word) ?? [];
    if (!(Number(index) > own && Number(index) <= shapes)) {
      throw new Error(`there is no shape "${word}"`);
    }
    this.#whole(0, locations);
  }
}
