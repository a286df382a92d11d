import type { GLTF } from '@gltf-transform/core';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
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
  const chunks = splitGlb(glb);
  const words = wordsOf(glb);
  if (!chunks || words.getUint32(4, true) !== 2 || words.getUint32(8, true) !== glb.length) {
    throw new Error('Invalid glTF 2.0 binary');
  }
  return parseChunk(chunks.json) as GLTF.IGLTF;
}

/** The GLB with another JSON; everything behind it stays as it is. */
export function writeGlbJson(glb: Uint8Array, json: GLTF.IGLTF): Uint8Array<ArrayBuffer> {
  const rest = glb.subarray(JSON_START + wordsOf(glb).getUint32(12, true));
  const written = beginGlb(json, rest.length);
  written.glb.set(glb.subarray(4, 8), 4); // the version
  written.glb.set(rest, written.jsonEnd);
  return written.glb;
}

export interface GlbChunks {
  readonly json: PlainRecord;
  readonly bin?: Uint8Array;
}

/** The chunks of bytes that may be anything. Gives nothing where they are no GLB, and never fails. */
export function readGlbChunks(bytes: Uint8Array): GlbChunks | undefined {
  const chunks = splitGlb(bytes);
  if (chunks === undefined) return undefined;
  try {
    const json = parseChunk(chunks.json);
    return isPlainRecord(json) ? { ...chunks, json } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Finds the chunks' bytes, or nothing when there is no header with a whole JSON chunk behind it. Of a
 * binary chunk that is cut off it gives what is there.
 */
export function splitGlb(bytes: Uint8Array): { json: Uint8Array; bin?: Uint8Array } | undefined {
  if (bytes.length < JSON_START || !isGlb(bytes)) return undefined;
  const words = wordsOf(bytes);
  const jsonEnd = JSON_START + words.getUint32(12, true);
  if (words.getUint32(16, true) !== JSON_CHUNK || jsonEnd > bytes.length) return undefined;

  const json = bytes.subarray(JSON_START, jsonEnd);
  const binStart = jsonEnd + 8;
  const hasBin = bytes.length >= binStart && words.getUint32(jsonEnd + 4, true) === BIN_CHUNK;
  if (!hasBin) return { json };
  return { json, bin: bytes.subarray(binStart, binStart + words.getUint32(jsonEnd, true)) };
}

/** Parses a JSON chunk, the spaces at its end included. */
export function parseChunk(chunk: Uint8Array): unknown {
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
