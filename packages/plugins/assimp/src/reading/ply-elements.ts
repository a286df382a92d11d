import { withLineFeeds } from './encodings.ts';
import { growingDoubles, type GrowingArray } from './growing-array.ts';
import { TextScanner } from './text-scanner.ts';

/** What a PLY file has a list of, such as vertices: a column of values for each property. */
export type PlyElement = ReadonlyMap<string, PlyColumn>;

export interface PlyColumn {
  readonly values: GrowingArray<Float64Array<ArrayBuffer>>;
  /** Where the values of each row end. There is one in each, unless the property is a list. */
  readonly ends: readonly number[] | undefined;
  /** The greatest value of a whole number, and 1 for fractions: colours go up to there. */
  readonly greatest: number;
}

/** Reads all elements, by their names. */
export function readPlyElements(name: string, bytes: Uint8Array): Map<string, PlyElement> {
  const { format, elements, length } = parseHeader(name, bytes);
  const readValue =
    format === 'ascii'
      ? valuesOfText(new TextScanner(bytes, length))
      : valuesOfBytes(bytes, length, format !== 'binary_big_endian');
  try {
    return new Map(elements.map((element) => [element.name, readRows(element, readValue)]));
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    throw new Error(`${name} is cut off: its header tells of more than is there`, { cause: error });
  }
}

interface ValueType {
  readonly size: number;
  readonly greatest: number;
  read(view: DataView, at: number, isLittle: boolean): number;
}

const valueTypes = new Map<string, ValueType>();

/** Types have two names each, an older and a newer one. */
function addType(names: string, size: number, greatest: number, read: ValueType['read']): void {
  for (const name of names.split(' ')) valueTypes.set(name, { size, greatest, read });
}

addType('char int8', 1, 127, (view, at) => view.getInt8(at));
addType('uchar uint8', 1, 255, (view, at) => view.getUint8(at));
addType('short int16', 2, 2 ** 15 - 1, (view, at, isLittle) => view.getInt16(at, isLittle));
addType('ushort uint16', 2, 2 ** 16 - 1, (view, at, isLittle) => view.getUint16(at, isLittle));
addType('int int32', 4, 2 ** 31 - 1, (view, at, isLittle) => view.getInt32(at, isLittle));
addType('uint uint32', 4, 2 ** 32 - 1, (view, at, isLittle) => view.getUint32(at, isLittle));
addType('float float32', 4, 1, (view, at, isLittle) => view.getFloat32(at, isLittle));
addType('double float64', 8, 1, (view, at, isLittle) => view.getFloat64(at, isLittle));

interface Property {
  readonly name: string;
  readonly type: ValueType;
  /** How many values a row has is written before them. */
  readonly countType?: ValueType;
}

interface Header {
  readonly format: string;
  readonly elements: readonly Rows[];
  /** The header's length in bytes. */
  readonly length: number;
}

interface Rows {
  readonly name: string;
  readonly count: number;
  readonly properties: Property[];
}

function parseHeader(name: string, bytes: Uint8Array): Header {
  const lastWord = 'end_header';
  const { buffer, byteOffset, byteLength } = bytes;
  const end = Buffer.from(buffer, byteOffset, byteLength).indexOf(lastWord) + lastWord.length + 1;
  const header = bytes.subarray(0, end); // line ends of old programs count only here
  const text = new TextScanner(header.includes(10) ? bytes : withLineFeeds(header));
  const typeNamed = (type: string): ValueType => {
    const known = valueTypes.get(type);
    if (!known)
      throw new Error(`${name} has values of the type "${type}", which PLY files don't know`);
    return known;
  };
  if (text.word() !== 'ply') throw new Error(`${name} is no PLY file`);
  let format = '';
  const elements: Rows[] = [];
  for (;;) {
    text.skipLine();
    const keyword = text.word();
    if (keyword === lastWord) break;
    if (keyword === '') throw new Error(`${name} is cut off: its header has no end`);
    if (keyword === 'format') format = text.word();
    if (keyword === 'element') {
      elements.push({ name: text.word(), count: text.number(), properties: [] });
    }
    if (keyword === 'property') {
      const type = text.word();
      const countType = type === 'list' ? typeNamed(text.word()) : undefined;
      const valueType = typeNamed(countType ? text.word() : type);
      elements
        .at(-1)
        ?.properties.push({ name: text.word(), type: valueType, ...(countType && { countType }) });
    }
  }
  text.skipLine();
  return { format, elements, length: text.at };
}

/** Gives the next value of the file, which has this type. It throws a `RangeError` where there is none. */
type ReadValue = (type: ValueType) => number;

function valuesOfText(text: TextScanner): ReadValue {
  return () => {
    if (!text.skipSpace()) throw new RangeError('The text has ended');
    return text.number();
  };
}

function valuesOfBytes(bytes: Uint8Array, start: number, isLittle: boolean): ReadValue {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let at = start;
  return ({ size, read }) => {
    const value = read(view, at, isLittle);
    at += size;
    return value;
  };
}

function readRows({ count, properties }: Rows, readValue: ReadValue): PlyElement {
  const columns = properties.map(({ name, type, countType }) => ({
    name,
    type,
    countType,
    values: growingDoubles(),
    ends: countType && new Array<number>(),
  }));
  for (let row = 0; row < count; row += 1) {
    for (const { type, countType, values, ends } of columns) {
      const length = countType ? readValue(countType) : 1;
      for (let item = 0; item < length; item += 1) values.add(readValue(type));
      ends?.push(values.length);
    }
  }
  return new Map(
    columns.map(({ name, type, values, ends }) => [
      name,
      { values, ends, greatest: type.greatest },
    ]),
  );
}
