/*
 * Walks each scene from the top and sets the given matrices on its nodes. At the first node whose
 * matrix leans, it changes course: from there down, matrices are multiplied into the vertices and
 * the nodes themselves become neutral. Positions, normals and the order of triangle corners are
 * adapted together, so that surfaces keep facing the right way.
 */
import type { Document, mat4, Mesh, Node } from '@gltf-transform/core';
import { cross, normalize } from '@zorlen/kinematics/vectors';
import {
  axesOf,
  isMirror,
  isPlacement,
  multiply,
  neutral,
  transformPoints,
  type Matrix,
} from './matrices.ts';
import { turnOver } from './polygons.ts';

/** Files have matrices with few digits. */
const NOISE = 1e-5;

/**
 * Gives nodes their matrices. glTF nodes only turn, stretch and move, so what is within one that leans becomes shapes that
 * lean by themselves.
 */
export function placeNodes(document: Document, matrices: ReadonlyMap<Node, Matrix>): void {
  const matrixOf = (node: Node): Matrix => matrices.get(node) ?? node.getMatrix();
  // The matrix gathers all steps from the leaning node down to this one. The node must become
  // neutral, or its matrix would apply twice. Nodes above the leaning one keep theirs, which still
  // apply.
  const deform = (node: Node, matrix: Matrix): void => {
    const mesh = node.getMesh();
    if (mesh) node.setMesh(deformed(mesh, matrix));
    node.setMatrix([...neutral] as mat4);
    for (const part of node.listChildren()) deform(part, multiply(matrix, matrixOf(part)));
  };
  const hasBones = document.getRoot().listSkins().length > 0; // these place the shapes then
  const place = (node: Node): void => {
    const matrix = matrixOf(node);
    if (!hasBones && !isPlacement(matrix, NOISE)) return deform(node, matrix);
    if (matrices.has(node)) node.setMatrix([...matrix] as mat4);
    for (const part of node.listChildren()) place(part);
  };
  for (const scene of document.getRoot().listScenes()) scene.listChildren().forEach(place);
}

function deformed(mesh: Mesh, matrix: Matrix): Mesh {
  // Other nodes may use the same mesh with other matrices, so the changes go into copies.
  const copy = mesh.clone();
  for (const primitive of mesh.listPrimitives()) {
    const leaning = primitive.clone();
    const positions = primitive.getAttribute('POSITION')!;
    const moved = transformPoints(Float32Array.from(positions.getArray()!), matrix);
    leaning.setAttribute('POSITION', positions.clone().setArray(moved));
    const normals = primitive.getAttribute('NORMAL');
    if (normals) {
      const turned = transformNormals(Float32Array.from(normals.getArray()!), matrix);
      leaning.setAttribute('NORMAL', normals.clone().setArray(turned));
    }
    const indices = primitive.getIndices();
    // A mirror reverses the direction in which corners run, which would make the front of each
    // triangle its back.
    if (indices && isMirror(matrix)) {
      const triangles = Uint32Array.from(indices.getArray()!);
      turnOver(triangles);
      leaning.setIndices(indices.clone().setArray(triangles));
    }
    copy.removePrimitive(primitive).addPrimitive(leaning);
  }
  return copy;
}

/** Unlike points, they stay upright on their surfaces. */
function transformNormals(normals: Float32Array, matrix: Matrix): Float32Array<ArrayBuffer> {
  const [x, y, z] = axesOf(matrix);
  const side = isMirror(matrix) ? -1 : 1;
  // Cross products of the axes keep normals at right angles to stretched surfaces. Stretching x by
  // 2 gives the factors 1, 2, 2, so (1,1,0) becomes (1,2,0) before it is normalized. In a mirror
  // these products point the opposite way, which the side corrects. The zeros at the end keep
  // moves out.
  const rows = [cross(y, z), cross(z, x), cross(x, y), [0, 0, 0]].map((axis) => [
    ...axis.map((value) => value * side),
    0,
  ]);
  const turned = transformPoints(normals, rows.flat());
  for (let at = 0; at < turned.length; at += 3) {
    const normal = normalize([turned[at]!, turned[at + 1]!, turned[at + 2]!]);
    turned.set(normal, at);
  }
  return turned;
}
