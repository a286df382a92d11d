import { isStlText, modelingFrame, plainStl } from '@zorlen/gltf';
import type { NamedFile } from '../backend/contract.ts';
import { toPlainText } from './encodings.ts';
import { growingFloats } from './growing-array.ts';
import { MeshScene } from './mesh-scene.ts';
import { TextScanner } from './text-scanner.ts';

const HEADER_LENGTH = 84; // 80 bytes of any text, then the number of triangles
const TRIANGLE_LENGTH = 50; // a normal, three corners and two bytes that mean nothing
const MAX_TRIANGLES = 100_000_000; // of 5 GB. Texts and packed data have letters or noise there, which stand for more

/** Photos, archives, documents and web pages, which get the names of models by mistake. */
const otherKind = /^(?:\xff\xd8\xff|\x89PNG|PK\x03\x04|%PDF|\s*<(?:!doctype|html|\?xml)\b)/i;

/** STL files tell neither unit nor axes. As programs around 3D printing do, we take millimetres and Z up. */
export function readStl({ name, bytes: file }: NamedFile): MeshScene {
  const bytes = plainStl(file);
  const scene = new MeshScene(modelingFrame);
  const words = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const count = bytes.length >= HEADER_LENGTH ? words.getUint32(80, true) : 0;
  const isBinary = bytes.length === HEADER_LENGTH + count * TRIANGLE_LENGTH;
  const start = Buffer.from(bytes.subarray(0, 80)).toString('latin1');
  if (!isBinary && otherKind.test(start)) throw new Error(`${name} is no STL file`);
  const text = isBinary ? bytes : toPlainText(bytes);
  if (!isBinary && isStlText(text)) readText(name, text, scene);
  else scene.addShape('', [{ positions: readTriangles(name, words, count) }]);
  return scene;
}

function readTriangles(name: string, words: DataView, count: number): Float32Array<ArrayBuffer> {
  const there = Math.floor((words.byteLength - HEADER_LENGTH) / TRIANGLE_LENGTH);
  if (there < 0 || (there < count && count > MAX_TRIANGLES)) {
    throw new Error(`${name} is no STL file`);
  }
  if (there < count) {
    throw new Error(`${name} is cut off: only ${there} of its ${count} triangles are there`);
  }
  const positions = new Float32Array(count * 9);
  for (let triangle = 0; triangle < count; triangle += 1) {
    const start = HEADER_LENGTH + triangle * TRIANGLE_LENGTH + 12;
    for (let value = 0; value < 9; value += 1) {
      positions[triangle * 9 + value] = words.getFloat32(start + value * 4, true);
    }
  }
  return positions;
}

/** Each "solid" of a text is a shape of its own. */
function readText(name: string, bytes: Uint8Array, scene: MeshScene): void {
  const text = new TextScanner(bytes);
  for (let first = text.word(); first !== ''; first = text.word()) {
    if (first.toLowerCase() !== 'solid') {
      text.skipLine(); // a comment
      continue;
    }
    const title = text.restOfLine();
    const positions = growingFloats();
    for (let word = '', before = ''; ; before = word) {
      word = text.word().toLowerCase();
      if (word === 'endfacet' && positions.length % 9 !== 0) {
        throw new Error(`${name} is damaged: one of its triangles doesn't have three corners`);
      }
      if (word === 'vertex') positions.push(text.number(), text.number(), text.number());
      if (word === 'endsolid' || (before === 'end' && word === 'solid')) break;
      if (word === '') throw new Error(`${name} is cut off: its last solid has no end`);
    }
    text.restOfLine(); // the name once more
    scene.addShape(title, [{ positions: positions.toArray() }]);
  }
}
