import { srgbToLinear } from '@zorlen/gltf';
import { CORNER_SIZE, joinCorners } from './corners.ts';
import { toPlainText } from './encodings.ts';
import { growingFloats, growingIndices, type GrowingArray } from './growing-array.ts';
import type { Surface } from './mesh-scene.ts';
import { triangulate } from './polygons.ts';
import { COMMA, POINT, TextScanner } from './text-scanner.ts';
import { flipTexCoords } from './textures.ts';

const SLASH = 47;
const BACKSLASH = 92;
const NONE = 0xffff_ffff; // the place of what a corner lacks

type Floats = GrowingArray<Float32Array<ArrayBuffer>>;
type Corners = GrowingArray<Uint32Array<ArrayBuffer>>;

/** What has one material in a shape. */
interface Part {
  readonly corners: Corners;
  readonly lines: Corners;
}

/** What an OBJ file says, before its materials are known. */
export class ObjContent {
  /** The parts of shapes, by the names of shapes and in each by those of materials. */
  readonly shapes = new Map<string, Map<string, Part>>();
  /** The files that materials are described in. */
  readonly libraries: string[] = [];

  // These lists have three numbers for each member, as the file counts them.
  readonly #positions = growingFloats();
  readonly #colors = growingFloats();
  readonly #texCoords = growingFloats();
  readonly #normals = growingFloats();

  readonly #text: TextScanner;
  #shapeName = '';
  #materialName = '';
  #hasObjects = false;
  #part: Part | undefined;

  constructor(bytes: Uint8Array) {
    this.#text = new TextScanner(toPlainText(bytes));
    this.#text.otherPoint = COMMA; // some programs write "v 9,37 0 38,5" where people do
    while (this.#text.skipSpace()) {
      this.#readStatement(this.#text.word());
      this.#text.skipLine();
    }
    if (this.#colors.length > 0) this.#leaveWhite(this.#positions.length);
  }

  /** The part's triangles or, where it has none, its lines. */
  surfaceOf({ corners, lines }: Part): Surface {
    if (corners.length === 0) {
      return { mode: 'lines', positions: this.#valuesAt(lines.toArray(), 0, this.#positions) };
    }
    const all = corners.toArray();
    const hasNormals = isEveryKnown(all, 2);
    const { distinct, indices } = joinCorners(all);
    const texCoords = isEveryKnown(all, 1)
      ? this.#valuesAt(distinct, 1, this.#texCoords, 2)
      : undefined;
    return {
      positions: this.#valuesAt(distinct, 0, this.#positions),
      indices,
      normals: hasNormals ? this.#valuesAt(distinct, 2, this.#normals) : undefined,
      texCoords: texCoords && flipTexCoords(texCoords),
      colors: this.#colors.length > 0 ? this.#valuesAt(distinct, 0, this.#colors) : undefined,
    };
  }

  #readStatement(keyword: string): void {
    const text = this.#text;
    if (keyword === 'v') this.#readPosition();
    else if (keyword === 'vt') this.#texCoords.push(text.number(false), text.number(false) || 0, 0);
    else if (keyword === 'vn') this.#readVector(this.#normals);
    else if (keyword === 'f') this.#readFace();
    else if (keyword === 'l') this.#readLine();
    else if (keyword === 'mtllib') this.libraries.push(text.restOfLine());
    else if (keyword === 'usemtl') this.#begin({ materialName: text.restOfLine() });
    else if (keyword === 'o') this.#begin({ shapeName: text.restOfLine(), isObject: true });
    // Groups are the shapes of files that know no objects.
    else if (keyword === 'g' && !this.#hasObjects) this.#begin({ shapeName: text.restOfLine() });
  }

  #begin({
    shapeName = this.#shapeName,
    materialName = this.#materialName,
    isObject = false,
  }): void {
    this.#hasObjects ||= isObject;
    this.#shapeName = shapeName;
    this.#materialName = materialName;
    this.#part = undefined;
  }

  get #currentPart(): Part {
    this.#part ??= this.shapes
      .getOrInsertComputed(this.#shapeName, () => new Map())
      .getOrInsertComputed(this.#materialName, () => ({
        corners: growingIndices(),
        lines: growingIndices(),
      }));
    return this.#part;
  }

  #readVector(into: Floats): void {
    into.push(this.#readCoordinate(), this.#readCoordinate(), this.#readCoordinate());
  }

  /** Nobody knows what "1.5,2.5" or "1,234.5" means. */
  #readCoordinate(): number {
    const text = this.#text;
    const number = text.number(false);
    const next = text.bytes[text.at];
    return next === COMMA || next === POINT ? NaN : number;
  }

  /** Some programs write the vertex's colour behind its place. */
  #readPosition(): void {
    this.#readVector(this.#positions);
    const text = this.#text;
    const red = text.number(false);
    if (Number.isNaN(red)) return;
    const green = text.number(false);
    const blue = text.number(false);
    if (Number.isNaN(blue)) return; // it was a weight
    this.#leaveWhite(this.#positions.length - 3);
    this.#colors.push(srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue));
  }

  /** Makes vertices without a colour white, up to this length. */
  #leaveWhite(length: number): void {
    while (this.#colors.length < length) this.#colors.push(1, 1, 1);
  }

  readonly #polygon = growingIndices(); // the corners of the face that is being read

  #readFace(): void {
    const polygon = this.#polygon;
    polygon.length = 0;
    for (let index = this.#nextIndex(); !Number.isNaN(index); index = this.#nextIndex()) {
      const position = placeOf(index, this.#positions);
      if (position === NONE)
        throw new Error(`The OBJ file has a face at vertex ${index}, which it lacks`);
      const texCoord = placeOf(this.#indexAfterSlash(), this.#texCoords);
      polygon.push(position, texCoord, placeOf(this.#indexAfterSlash(), this.#normals));
    }
    const { corners } = this.#currentPart;
    const positions = this.#positions;
    const triangles = triangulate(polygon.length / CORNER_SIZE, (place) => {
      const at = polygon.at(place * CORNER_SIZE) * 3;
      return [positions.at(at), positions.at(at + 1), positions.at(at + 2)];
    });
    for (const place of triangles) {
      const at = place * CORNER_SIZE;
      corners.push(polygon.at(at), polygon.at(at + 1), polygon.at(at + 2));
    }
  }

  #readLine(): void {
    const { lines } = this.#currentPart;
    let before = NONE;
    for (let index = this.#nextIndex(); !Number.isNaN(index); index = this.#nextIndex()) {
      const position = placeOf(index, this.#positions);
      this.#indexAfterSlash();
      if (before !== NONE && position !== NONE) {
        lines.push(before, NONE, NONE);
        lines.push(position, NONE, NONE);
      }
      before = position;
    }
  }

  /** Long statements go on in the next line behind a backslash. */
  #nextIndex(): number {
    const text = this.#text;
    if (text.skipSpace(false) && text.bytes[text.at] === BACKSLASH) text.skipLine();
    return text.number(false);
  }

  /** Reads an index behind a slash, or gives 0 where there is none. */
  #indexAfterSlash(): number {
    const text = this.#text;
    if (text.bytes[text.at] !== SLASH) return 0;
    text.at += 1;
    const isLeftOut = text.bytes[text.at] === SLASH || text.bytes[text.at]! <= 32;
    return isLeftOut ? 0 : text.number(false);
  }

  /** What the corners' members at this offset lead to. */
  #valuesAt(
    corners: Uint32Array,
    offset: number,
    values: Floats,
    size = 3,
  ): Float32Array<ArrayBuffer> {
    const found = new Float32Array((corners.length / CORNER_SIZE) * size);
    for (let at = 0, to = 0; at < corners.length; at += CORNER_SIZE, to += size) {
      const from = corners[at + offset]! * 3;
      for (let component = 0; component < size; component += 1) {
        found[to + component] = values.at(from + component);
      }
    }
    return found;
  }
}

/** The place of a member, whose index counts from 1, or from the end when it is negative. */
function placeOf(index: number, values: Floats): number {
  const count = values.length / 3;
  const place = index > 0 ? index - 1 : index < 0 ? count + index : -1;
  return place >= 0 && place < count ? place : NONE;
}

function isEveryKnown(corners: Uint32Array, offset: number): boolean {
  for (let at = offset; at < corners.length; at += CORNER_SIZE) {
    if (corners[at] === NONE) return false;
  }
  return true;
}
