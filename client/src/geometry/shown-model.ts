import {
  isFlatMesh,
  readCadTopology,
  readGlbChunks,
  type AsideExtras,
  type ExactBoundsExtras,
} from '@zorlen/gltf/topology';
import { admitMechanism } from '@zorlen/kinematics';
import type { MechanismDocument } from '@zorlen/types';
import {
  Box3,
  Color,
  DoubleSide,
  Group,
  Line,
  LineSegments,
  LoadingManager,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  Vector3,
  type LineBasicMaterial,
  type Material,
  type Object3D,
  type WebGLProgramParametersWithUniforms,
} from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { clippingPlanesOf, type Cut } from './cuts.ts';
import { prepareLines } from './edge-lines.ts';
import { joinShapes, separateShapes } from './join-shapes.ts';

/** A part of a model, or a group of parts, as the model names it. */
export interface Part {
  /** The id that the kernel gave the part, or else its name. */
  readonly id: string;
  readonly name: string;
  /** How many groups the part is in. */
  readonly depth: number;
  readonly node: Object3D;
}

export interface Display {
  readonly surfaces: boolean;
  readonly lines: boolean;
  /** Shows all surfaces of one clay. */
  readonly matcap: boolean;
}

const loader = new GLTFLoader(withinFile());

/** What has no colour of its own. Lines in it could hardly be seen, and lit surfaces are as white as the light ground. */
const plainGrey = new Color(0.7, 0.7, 0.7);

/** Stands out from both grounds. With more blue, plain parts look painted, and like the chosen one. */
const plainSurface = new Color('#949aa1');

/**
 * A model can write its GLB itself, with pictures that lie elsewhere. It has no network, and by asking for such a picture
 * the window would tell others what the model put into its address.
 */
function withinFile(): LoadingManager {
  const isWithin = (url: string) => /^(?:blob|data):/.test(url);
  return new LoadingManager().setURLModifier((url) => (isWithin(url) ? url : 'data:,'));
}

/** A model as it is drawn. Its frame is that in which people design: z points upwards, and lengths are in metres. */
export class ShownModel {
  readonly object = new Group();
  readonly parts: readonly Part[];
  /** Whether all surfaces lie in one plane, or the lines of a model that has nothing else. */
  readonly isFlat: boolean;
  /** How the parts move, as the kernel has told. */
  readonly mechanism: MechanismDocument | undefined;
  /** The model as it is in its file, but turned: there, y points upwards. */
  readonly #content = new Group();
  /** What the model's text marks for looking at. It can't be pointed at, and is no part of the model. */
  readonly #marked = new Group();
  readonly #materials: ReadonlyMap<Mesh | Line, Material>;
  /** A material goes on with the shader of its first shape, so shapes without normals would be black in that of others. */
  readonly #clays = { smooth: createClay(), faceted: createClay() };
  readonly #restingPlaces: ReadonlyMap<Object3D, Matrix4>;
  #joined = new Group();
  #showsSurfaces = true;
  #isPosed = false;

  static async load(glb: Uint8Array): Promise<ShownModel> {
    const { scene, scenes } = await loader.parseAsync(glb.buffer as ArrayBuffer, '');
    const chunks = readGlbChunks(glb);
    const marked = scenes.filter(({ userData }) => (userData as Partial<AsideExtras>).qivAside);
    const admitted = admitMechanism(chunks && readCadTopology(chunks)?.['mechanism']);
    const mechanism = admitted.status === 'admitted' ? admitted.mechanism : undefined;
    return new ShownModel(scene, marked, mechanism);
  }

  private constructor(scene: Object3D, marked: readonly Object3D[], mechanism?: MechanismDocument) {
    this.mechanism = mechanism;
    for (const node of Array.from(scene.children)) this.#content.add(node);
    if (marked.length > 0) this.#marked.add(...marked);
    for (const group of [this.#content, this.#marked]) group.rotation.x = Math.PI / 2;
    this.object.add(this.#content, this.#marked, this.#joined);
    this.object.updateMatrixWorld();
    this.parts = this.#content.children.flatMap((node) => partsIn(node, 0));
    this.#restingPlaces = new Map(this.parts.map(({ node }) => [node, node.matrix.clone()]));
    this.#materials = new Map(
      shapesIn(this.#content).map((shape) => [shape, shape.material as Material]),
    );
    for (const [shape, material] of this.#materials) {
      prepareMaterial(shape, material);
      useExactBounds(shape);
      if (shape instanceof Line) prepareLines(shape, material, () => this.#showsSurfaces);
    }
    const shapes = shapesIn(this.#content);
    const surfaces = shapes.filter((shape) => shape instanceof Mesh);
    this.isFlat = isFlat(surfaces.length > 0 ? surfaces : shapes);
    this.#join();
  }

  /** What can be pointed at: the parts by themselves, however they are drawn. */
  get pointable(): Object3D {
    return this.#content;
  }

  get isEmpty(): boolean {
    return this.#materials.size === 0;
  }

  /** The bounds of the parts that are seen. */
  get bounds(): Box3 {
    return boundsOf(this.#content);
  }

  /** The bounds of all that is seen, also of what isn't the model. */
  get surroundings(): Box3 {
    return boundsOf(this.#marked).union(this.bounds);
  }

  /** Whether parts are away from where the model has them. */
  get isPosed(): boolean {
    return this.#isPosed;
  }

  boundsOf({ node }: Part): Box3 {
    return boundsOf(node);
  }

  /** Whether a part, or a shape of one, is seen: neither it nor a group that it is in is hidden. */
  isSeen({ node }: Pick<Part, 'node'>): boolean {
    return isSeen(node);
  }

  /**
   * The parts that can be hidden. What a module of an OpenSCAD model has cut or joined belongs to the solid of another one,
   * and leaves an empty group.
   */
  get filledParts(): readonly Part[] {
    return this.parts.filter(({ node }) => shapesIn(node).length > 0);
  }

  /** What the person has hidden: a group by its own name, without those of its parts. */
  get hiddenParts(): readonly Part[] {
    return this.filledParts.filter(
      ({ node }) => !node.visible && (!node.parent || isSeen(node.parent)),
    );
  }

  /** A box that holds all that is seen. It is found at once, but turned parts may be smaller than it says. */
  get reach(): Box3 {
    const reach = new Box3();
    for (const shape of seenShapesIn(this.#content)) reach.union(turnedBoxOf(shape));
    return reach;
  }

  /** Whether the bounds may be a little short: those of round parts that are turned come from triangles. */
  hasRoughBounds(part?: Part): boolean {
    return seenShapesIn(part?.node ?? this.#content).some(
      ({ geometry, matrixWorld }) =>
        geometry.userData['qivExactBounds'] !== undefined && !keepsAxes(matrixWorld),
    );
  }

  /** What is drawn: the parts that are seen, several joined into one where there are many. */
  get drawnSurfaces(): readonly Mesh[] {
    const surfaces: Mesh[] = [];
    for (const group of [this.#content, this.#joined]) {
      group.traverseVisible((node) => {
        if (node instanceof Mesh && node.layers.isEnabled(0)) surfaces.push(node);
      });
    }
    return surfaces;
  }

  /** The surfaces that are seen, each by itself. */
  get seenSurfaces(): readonly Mesh[] {
    return seenShapesIn(this.#content).filter((shape) => shape instanceof Mesh);
  }

  display({ surfaces, lines, matcap }: Display): void {
    this.#showsSurfaces = surfaces;
    for (const [shape, material] of this.#materials) {
      const isSurface = shape instanceof Mesh;
      shape.material = isSurface && matcap ? this.#clayOf(shape) : material;
      material.visible = isSurface ? surfaces : lines;
    }
    for (const clay of Object.values(this.#clays)) clay.visible = surfaces;
    this.#join();
  }

  hide(ids: ReadonlySet<string>): void {
    for (const { id, node } of this.parts) node.visible = !ids.has(id);
    this.#join();
  }

  cut(cuts: readonly Cut[]): void {
    const clippingPlanes = clippingPlanesOf(cuts);
    const marked = shapesIn(this.#marked).map(({ material }) => material as Material);
    const clays = Object.values(this.#clays);
    for (const material of [...clays, ...this.#materials.values(), ...marked]) {
      material.clippingPlanes = clippingPlanes;
    }
  }

  /** Moves parts away from where the model has them, by matrices in the frame of its file. */
  pose(displacements: ReadonlyMap<string, Matrix4>): void {
    for (const { id, node } of this.parts) {
      const resting = this.#restingPlaces.get(node)!;
      const displacement = displacements.get(id);
      node.matrixAutoUpdate = false;
      if (displacement) node.matrix.multiplyMatrices(displacement, resting);
      else node.matrix.copy(resting);
      node.matrixWorldNeedsUpdate = true;
    }
    const isPosed = displacements.size > 0;
    this.#content.updateMatrixWorld(true);
    if (isPosed === this.#isPosed) return;
    this.#isPosed = isPosed;
    this.#join();
  }

  /** Frees what it holds on the graphics card. */
  dispose(): void {
    disposeShapes(this.#joined);
    for (const { geometry, material } of shapesIn(this.#marked)) {
      geometry.dispose();
      (material as Material).dispose();
    }
    for (const [shape, material] of this.#materials) {
      shape.geometry.dispose();
      material.dispose();
    }
    for (const clay of Object.values(this.#clays)) clay.dispose();
  }

  #clayOf({ geometry }: Mesh): Material {
    return geometry.hasAttribute('normal') ? this.#clays.smooth : this.#clays.faceted;
  }

  /** Parts that move are drawn by themselves. */
  #join(): void {
    disposeShapes(this.#joined);
    this.#joined.removeFromParent();
    separateShapes(this.#content);
    this.#joined = this.#isPosed ? new Group() : joinShapes(this.#content);
    this.object.add(this.#joined);
  }
}

function createClay(): Material {
  return new MeshStandardMaterial({
    color: '#cfc8bd',
    roughness: 0.9,
    side: DoubleSide,
    polygonOffset: true,
    polygonOffsetFactor: 1,
    polygonOffsetUnits: 1,
  });
}

function isSeen(node: Object3D): boolean {
  for (let at: Object3D | null = node; at; at = at.parent) if (!at.visible) return false;
  return true;
}

function shapesIn(model: Object3D): (Mesh | Line)[] {
  const shapes: (Mesh | Line)[] = [];
  model.traverse((node) => {
    if (node instanceof Mesh || node instanceof Line) shapes.push(node);
  });
  return shapes;
}

/** The triangles of a round part end short of its true size, which its kernel may tell. */
function useExactBounds({ geometry }: Mesh | Line): void {
  const { qivExactBounds: exact } = geometry.userData as Partial<ExactBoundsExtras>;
  if (!exact) return;
  const [min, max] = [exact.min, exact.max].map((corner) => new Vector3().fromArray(corner));
  geometry.boundingBox = new Box3(min, max);
}

/** Most models have a first shape that is not flat, and the others need no look. */
function isFlat(shapes: readonly (Mesh | Line)[]): boolean {
  return (
    shapes.length > 0 &&
    shapes.every((shape) => isFlatMesh([placedPositionsOf(shape)])) &&
    isFlatMesh(shapes.map(placedPositionsOf))
  );
}

function placedPositionsOf({ geometry, matrixWorld }: Mesh | Line): Float32Array {
  const positions = geometry.getAttribute('position');
  const placed = new Float32Array(positions.count * 3);
  const point = new Vector3();
  for (let index = 0; index < positions.count; index += 1) {
    point
      .fromBufferAttribute(positions, index)
      .applyMatrix4(matrixWorld)
      .toArray(placed, index * 3);
  }
  return placed;
}

function prepareMaterial(shape: Mesh | Line, material: Material): void {
  if (shape instanceof Mesh) {
    darkenPlainSurface(shape, material as MeshStandardMaterial);
    // Faces move back a little, or they would hide half of each edge.
    Object.assign(material, { polygonOffset: true, polygonOffsetFactor: 1, polygonOffsetUnits: 1 });
    material.onBeforeCompile = mirrorRoom;
    return;
  }
  const { color } = material as LineBasicMaterial;
  if (color.equals(plainGrey)) color.multiplyScalar(0.25);
}

function darkenPlainSurface(
  { geometry }: Mesh,
  { color, map, vertexColors }: MeshStandardMaterial,
): void {
  if (map) return;
  if (!vertexColors) {
    if (color.equals(plainGrey)) color.copy(plainSurface);
    return;
  }
  // Where some faces have colours, the others have the grey at their corners.
  const corners = geometry.getAttribute('color');
  const grey = Math.fround(plainGrey.r);
  const { r, g, b } = plainSurface;
  for (let at = 0; at < corners.count; at += 1) {
    const isPlain =
      corners.getX(at) === grey && corners.getY(at) === grey && corners.getZ(at) === grey;
    if (isPlain) corners.setXYZ(at, r, g, b);
  }
}

/**
 * Metals show what they mirror, and would be dark brown or black here. So they get a room of bright and dark walls that
 * turns with the eye, as in exported pictures (`packages/plugins/image/src/scene/shade.ts`). Three's own room has to be
 * drawn first, which takes a second or more without a graphics card. Where a file says nothing of a surface, it is metal too,
 * but so rough that the lamp lights all of it.
 */
function mirrorRoom(shader: WebGLProgramParametersWithUniforms): void {
  shader.fragmentShader = shader.fragmentShader.replace(
    '#include <lights_fragment_maps>',
    /* glsl */ `#include <lights_fragment_maps>
    vec3 mirrored = reflect(-geometryViewDir, geometryNormal);
    float wall = sin(5.0 * mirrored.x + 3.0 * mirrored.y);
    radiance += material.metalness * (1.0 - material.roughness) * (0.65 + 0.35 * wall);`,
  );
}

/**
 * The loader changes names that have spaces, and keeps them aside. What has none is no part: it belongs to one, or holds
 * all of them.
 */
function partsIn(node: Object3D, depth: number): Part[] {
  const { name, qivComponentId } = node.userData as Record<string, unknown>;
  if (typeof name !== 'string') {
    return depth === 0 ? node.children.flatMap((child) => partsIn(child, depth)) : [];
  }
  const id = typeof qivComponentId === 'string' ? qivComponentId : name;
  const inner = node.children.flatMap((child) => partsIn(child, depth + 1));
  return [{ id, name, depth, node }, ...inner];
}

function boundsOf(node: Object3D): Box3 {
  const bounds = new Box3();
  for (const shape of seenShapesIn(node)) bounds.union(placedBoxOf(shape));
  return bounds;
}

function seenShapesIn(node: Object3D): (Mesh | LineSegments)[] {
  const shapes: (Mesh | LineSegments)[] = [];
  node.traverseVisible((shape) => {
    if (shape instanceof Mesh || shape instanceof LineSegments) shapes.push(shape);
  });
  return shapes;
}

interface PlacedBox {
  readonly matrix: Matrix4;
  readonly box: Box3;
}

const placedBoxes = new WeakMap<Mesh | LineSegments, PlacedBox>();

/** A turned box would need a larger one around it, so what is turned is measured by its points. */
function placedBoxOf(shape: Mesh | LineSegments): Box3 {
  const { matrixWorld } = shape;
  if (keepsAxes(matrixWorld)) return turnedBoxOf(shape);
  const known = placedBoxes.get(shape);
  if (known?.matrix.equals(matrixWorld)) return known.box;
  const box = new Box3().setFromArray(placedPositionsOf(shape));
  placedBoxes.set(shape, { matrix: matrixWorld.clone(), box });
  return box;
}

function turnedBoxOf({ geometry, matrixWorld }: Mesh | LineSegments): Box3 {
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  return geometry.boundingBox!.clone().applyMatrix4(matrixWorld);
}

/** Whether each axis stays one, in whatever order and direction. */
function keepsAxes({ elements }: Matrix4): boolean {
  return [0, 4, 8].every((column) => {
    const lengths = elements.slice(column, column + 3).map(Math.abs);
    const longest = Math.max(...lengths);
    return lengths.filter((length) => length > longest * 1e-9).length <= 1;
  });
}

function disposeShapes(group: Group): void {
  for (const shape of shapesIn(group)) shape.geometry.dispose();
}
