import type { GLTF } from '@gltf-transform/core';
import { MAX_GLB_LENGTH, padded } from './binary-plan.ts';

const GLB_MAGIC = 0x46546c67; // "glTF"
const JSON_CHUNK = 0x4e4f534a; // "JSON"
const BIN_CHUNK = 0x004e4942; // "BIN" and a zero byte
const JSON_START = 20; // behind the file's header and that of the first chunk

export function isGlb(bytes: Uint8Array): boolean {
  return bytes.length >= 4 && wordsOf(bytes).getUint32(0, true) === GLB_MAGIC;
}

/** Makes a GLB whose binary chunk `writeBin` fills in place, from the offset that it is given. */
export function assembleGlb(
  json: GLTF.IGLTF,
  binaryLength: number,
  writeBin: (target: Uint8Array, offset: number) => void,
): Uint8Array<ArrayBuffer> {
  const { glb, jsonEnd } = beginGlb(json, 8 + padded(binaryLength));
  const words = wordsOf(glb);
  words.setUint32(jsonEnd, padded(binaryLength), true);
  words.setUint32(jsonEnd + 4, BIN_CHUNK, true);
  writeBin(glb, jsonEnd + 8);
  return glb;
}

/** The JSON of a GLB, read without its binary data. */
export function readGlbJson(glb: Uint8Array): GLTF.IGLTF {
  const jsonEnd = jsonEndOf(glb);
  const isWhole =
    jsonEnd !== undefined &&
    wordsOf(glb).getUint32(4, true) === 2 &&
    wordsOf(glb).getUint32(8, true) === glb.length;
  if (!isWhole) throw new Error('Invalid glTF 2.0 binary');
  return parseJson(glb.subarray(JSON_START, jsonEnd)) as GLTF.IGLTF;
}

/** The GLB with another JSON; everything behind it stays as it is. */
export function writeGlbJson(glb: Uint8Array, json: GLTF.IGLTF): Uint8Array<ArrayBuffer> {
  const rest = glb.subarray(JSON_START + wordsOf(glb).getUint32(12, true));
  const written = beginGlb(json, rest.length);
  written.glb.set(glb.subarray(4, 8), 4); // the version
  written.glb.set(rest, written.jsonEnd);
  return written.glb;
}

/**
 * The JSON and the binary chunk of bytes that may be anything: nothing when they don't begin as a GLB.
 * A binary chunk that is cut off gives what there is of it.
 */
export function readGlbChunks(bytes: Uint8Array): { json: unknown; bin?: Uint8Array } | undefined {
  const jsonEnd = jsonEndOf(bytes);
  if (jsonEnd === undefined) return undefined;
  const json = parseJson(bytes.subarray(JSON_START, jsonEnd));
  const hasBin =
    bytes.length >= jsonEnd + 8 && wordsOf(bytes).getUint32(jsonEnd + 4, true) === BIN_CHUNK;
  if (!hasBin) return { json };
  const binLength = wordsOf(bytes).getUint32(jsonEnd, true);
  return { json, bin: bytes.subarray(jsonEnd + 8, jsonEnd + 8 + binLength) };
}

/** Where the JSON chunk ends, or nothing when the bytes don't begin with a GLB header and a whole one. */
function jsonEndOf(bytes: Uint8Array): number | undefined {
  if (bytes.length < JSON_START || !isGlb(bytes)) return undefined;
  const end = JSON_START + wordsOf(bytes).getUint32(12, true);
  const isJson = wordsOf(bytes).getUint32(16, true) === JSON_CHUNK;
  return isJson && end <= bytes.length ? end : undefined;
}

function parseJson(chunk: Uint8Array): unknown {
  return JSON.parse(new TextDecoder().decode(chunk).trim());
}

function beginGlb(json: GLTF.IGLTF, restLength: number) {
  const text = new TextEncoder().encode(JSON.stringify(json));
  const jsonEnd = JSON_START + padded(text.length);
  const length = jsonEnd + restLength;
  if (length > MAX_GLB_LENGTH) throw new RangeError('GLB exceeds uint32 capacity');
  const glb = new Uint8Array(length);
  const header = [GLB_MAGIC, 2, length, jsonEnd - JSON_START, JSON_CHUNK];
  for (const [index, word] of header.entries()) wordsOf(glb).setUint32(index * 4, word, true);
  glb.set(text, JSON_START);
  glb.fill(0x20, JSON_START + text.length, jsonEnd);
  return { glb, jsonEnd };
}

function wordsOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
