/*
 * Turns bodies and curves into bytes and back. Encoding makes one block for each shape, and
 * `joinBytes` puts them behind the header line. Decoding goes the other way: `blocksOf` checks the
 * header and the length and digest of every block before `readBody` or the JSON parser sees any
 * content. Nothing is kept between calls.
 */
import { contentDigestOf, isPlainRecord } from '@zorlen/core';
import { readBrep, writeBrep, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { Curve } from '../curves/data.ts';
import { identity, type Matrix } from '../placements.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { Body, freshMarks, type FaceAttributes } from './body.ts';
import { Prototype } from './prototype.ts';

/**
 * The kernel's own files. A first line names the kind and its version; then come blocks, each a line of JSON and the
 * bytes that it announces, with their digest: OpenCascade never ends on a text that was cut off.
 *
 * Tags stay behind. They number the bodies of one process, so in another they would stand for other bodies.
 */
const bodyHeader = 'SMLib body 1';
const partsHeader = 'SMLib parts 1';

export function encodeBody(oc: OpenCascadeInstance, body: Body, ascii: boolean): Uint8Array {
  return joinBytes([line(bodyHeader), ...bodyBlock(oc, body, ascii, {})]);
}

/**
 * Takes the first block only, though `blocksOf` has checked any that follow. A file with nothing
 * but its header has no block and is refused here, while `decodeParts` makes an empty list of it.
 */
export function decodeBody(oc: OpenCascadeInstance, bytes: Uint8Array): Body {
  const [block] = blocksOf(bytes, bodyHeader, 'body');
  if (!block) throw invalidInput('the file ends before its body');
  return readBody(oc, block);
}

/** An entry of a part file, as `PartItem` has it. */
export interface PartEntry {
  readonly shape: Body | Curve;
  readonly name: string | null;
  readonly color: readonly number[] | null;
  readonly wire: number;
  readonly folds: readonly number[] | null;
}

export function encodeParts(
  oc: OpenCascadeInstance,
  entries: readonly PartEntry[],
  ascii: boolean,
): Uint8Array {
  // What is known of an entry apart from its shape goes into the JSON line. A curve is plain data,
  // so its content is JSON as well.
  const blocks = entries.flatMap(({ shape, ...about }) =>
    shape instanceof Body
      ? bodyBlock(oc, shape, ascii, about)
      : block(new TextEncoder().encode(`${JSON.stringify(shape)}\n`), { ...about, form: 'curve' }),
  );
  return joinBytes([line(partsHeader), ...blocks]);
}

export function decodeParts(oc: OpenCascadeInstance, bytes: Uint8Array): PartEntry[] {
  return blocksOf(bytes, partsHeader, 'part').map((found) => {
    const { name, color, wire, folds, form } = found.about as Omit<PartEntry, 'shape'> & About;
    const shape =
      form === 'curve'
        ? (JSON.parse(new TextDecoder().decode(found.content)) as Curve)
        : readBody(oc, found);
    return { shape, name, color, wire, folds };
  });
}

interface About {
  readonly form: 'text' | 'binary' | 'curve';
  readonly length: number;
  readonly digest: string;
}

interface BodyAbout extends About {
  readonly placement: Matrix;
  readonly attributes: readonly FaceAttributes[] | null;
}

interface Block {
  readonly about: About;
  readonly content: Uint8Array;
}

function bodyBlock(oc: OpenCascadeInstance, body: Body, ascii: boolean, about: object) {
  // The prototype's shape is written without the placement, which goes into the JSON line beside
  // it; `readBody` joins the two again.
  const { prototype, placement, marks } = body;
  const content = ascii
    ? new TextEncoder().encode(`${prototype.text}\n`)
    : writeBrep(oc, prototype.shape);
  if (!content) throw noResult('the body could not be written');
  const form = ascii ? 'text' : 'binary';
  return block(content, { ...about, form, placement, attributes: marks.attributes });
}

function readBody(oc: OpenCascadeInstance, { about, content }: Block): Body {
  const { form, placement, attributes } = about as BodyAbout;
  const shape =
    form === 'text'
      ? oc.BRepToolsWrapper.Read(new TextDecoder().decode(content))
      : readBrep(oc, content);
  if (!shape || shape.IsNull()) throw invalidInput('the file holds no body that can be read');
  // Parsing always makes a new array, so a placement equal to `identity` entry by entry is
  // replaced by that shared object.
  const place = placement.every((entry, at) => entry === identity[at]) ? identity : placement;
  // The attributes must come after the fresh marks, or those of the file would be overwritten.
  return new Body(new Prototype(oc, shape), place, { ...freshMarks(), attributes });
}

function block(content: Uint8Array, about: object): Uint8Array[] {
  const { length } = content;
  // Length and digest come last so that no entry of `about` with the same name can replace them.
  // The length counts bytes, not characters.
  return [line(JSON.stringify({ ...about, length, digest: contentDigestOf(content) })), content];
}

/**
 * Returns views into `bytes` rather than copies, so the caller must not change the bytes while the
 * blocks are in use.
 */
function blocksOf(bytes: Uint8Array, header: string, kind: string): Block[] {
  const first = readLine(bytes, 0);
  if (first.text !== header) {
    throw invalidInput(
      `this is no ${kind} file of this kernel; exchange bodies with other programs as STEP files`,
    );
  }
  const blocks: Block[] = [];
  // A header of 12 characters puts the first block at 13. If its JSON line takes 300 bytes with
  // the line break and announces 1000, the content starts at 313 and the next block at 1313.
  for (let at = first.end; at < bytes.length;) {
    const { text, end } = readLine(bytes, at);
    const about = parseAbout(text);
    const content = bytes.subarray(end, end + about.length);
    // `subarray` stops at the end of the bytes, so a file cut off gives too short a content. A
    // negative length never matches either, which keeps `at` moving forward.
    if (content.length !== about.length || contentDigestOf(content) !== about.digest) {
      throw invalidInput(`the ${kind} file is damaged or was cut off`);
    }
    blocks.push({ about, content });
    at = end + about.length;
  }
  return blocks;
}

/**
 * Broken JSON and JSON without a whole number as its length both end in the throw at the bottom.
 */
function parseAbout(text: string): About {
  try {
    const about: unknown = JSON.parse(text);
    if (isPlainRecord(about) && Number.isInteger(about.length)) return about as unknown as About;
  } catch {
    // told below
  }
  throw invalidInput('the file is damaged or was cut off');
}

const line = (text: string): Uint8Array => new TextEncoder().encode(`${text}\n`);

/**
 * Byte 10 is the line break. `JSON.stringify` escapes those within names, so the first one found
 * ends the line. Without any, the rest is the line and `end` lies one past the bytes, where the
 * content comes out empty.
 */
function readLine(
  bytes: Uint8Array,
  start: number,
): { readonly text: string; readonly end: number } {
  const found = bytes.indexOf(10, start);
  const end = found < 0 ? bytes.length : found;
  return { text: new TextDecoder().decode(bytes.subarray(start, end)), end: end + 1 };
}

function joinBytes(parts: readonly Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}
