import { getOwn, isPlainRecord } from '@zorlen/core';
import type { Document, Node } from '@gltf-transform/core';
import { multiply, neutral, turnAbout, type Matrix } from './matrices.ts';
import { scanXml } from './xml-scanner.ts';

/**
 * The Open Asset Import Library writes no matrix to a GLB if all of its numbers are this close to one that changes
 * nothing: in metres, parts would stand up to 10 mm beside their place. Its JSON has them all.
 */
const LOST_BELOW = 0.0101;

/** Whether the file may have such matrices. The other formats place nothing. */
export function mayLosePlaces(name: string, content: Uint8Array): boolean {
  return /\.3ds$/i.test(name) || (/\.dae$/i.test(name) && hasSmallTransforms(content));
}

function hasSmallTransforms(collada: Uint8Array): boolean {
  const placements: Matrix[] = []; // of the nodes that are open
  let isFound = false;
  scanXml(collada, {
    open(tag) {
      if (tag.name === 'node') placements.push(neutral);
    },
    close(element, text) {
      if (element === 'node') {
        const placement = placements.pop() ?? neutral;
        const differences = placement.map((value, index) => Math.abs(value - neutral[index]!));
        // A transform that isn't known here gives NaN, and may be a small one.
        isFound ||=
          !differences.some((one) => one > LOST_BELOW) && !differences.every((one) => one === 0);
      }
      const transform = getOwn(transforms, element);
      if (!transform || placements.length === 0) return;
      const numbers = text().trim().split(/\s+/).map(Number);
      placements.push(multiply(placements.pop()!, transform(numbers)));
    },
  });
  return isFound;
}

const transforms: Readonly<Record<string, (values: readonly number[]) => Matrix>> = {
  matrix: (rows) => transposed(rows),
  translate: ([x = 0, y = 0, z = 0]) => [...neutral.slice(0, 12), x, y, z, 1],
  rotate: ([x = 0, y = 0, z = 0, angle = 0]) => turnAbout([x, y, z], angle),
  scale: ([x = 1, y = 1, z = 1]) => [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1],
  skew: () => Array(16).fill(NaN),
  lookat: () => Array(16).fill(NaN),
};

function transposed(rows: readonly number[]): Matrix {
  return Array.from(
    { length: 16 },
    (_, index) => rows[(index % 4) * 4 + Math.floor(index / 4)] ?? NaN,
  );
}

/** Gives the matrices that the library's JSON has of a document's nodes. */
export function matricesInJson(document: Document, json: Uint8Array): Map<Node, Matrix> {
  const matrices = new Map<Node, Matrix>();
  const [root] = document.getRoot().listScenes()[0]?.listChildren() ?? [];
  if (root) collectMatrices(root, rootNodeOf(json), matrices);
  return matrices;
}

/** It comes first. The meshes behind it would take most of the time. */
function rootNodeOf(json: Uint8Array): unknown {
  const end = Buffer.from(json.buffer, json.byteOffset, json.byteLength).indexOf(',"flags":');
  const start: unknown = JSON.parse(`${new TextDecoder().decode(json.subarray(0, end))}}`);
  return isPlainRecord(start) ? start['rootnode'] : undefined;
}

function collectMatrices(node: Node, described: unknown, matrices: Map<Node, Matrix>): void {
  if (!isPlainRecord(described)) return;
  const { transformation, children = [] } = described;
  if (Array.isArray(transformation)) matrices.set(node, transposed(transformation));
  const parts = node.listChildren();
  if (!Array.isArray(children) || children.length !== parts.length) return;
  for (const [index, part] of parts.entries()) collectMatrices(part, children[index], matrices);
}
