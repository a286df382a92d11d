/*
 * Turns a parsed AMF model into a mesh scene, with one shape for each printed volume at each place
 * where its object stands. Placing starts from the objects and constellations that no instance
 * refers to and descends through the instances, multiplying their matrices on the way. An object's
 * shapes are made when it is first placed and reused for its other copies. What has to be left out
 * is gathered along the way and becomes a single warning after building.
 */
import { modelingFrame, type GlbScenePrimitive } from '@zorlen/gltf';
import type { NamedFile } from '../backend/contract.ts';
import {
  parseAmf,
  type AmfInstance,
  type AmfModel,
  type AmfObject,
  type AmfVolume,
} from './amf-model.ts';
import { toUtf8 } from './encodings.ts';
import { multiply, turnAbout, type Matrix } from './matrices.ts';
import { createMaterial, createPrimitive, MeshScene } from './mesh-scene.ts';
import { isPackage, unpack } from './packages.ts';
import { PlacementLimit } from './placement-limit.ts';
import { useOf } from './print-project.ts';
import { metersPerUnitOf } from './units.ts';

/** Reads each volume as a shape, in all places that its object has. */
export function readAmf(file: NamedFile): MeshScene {
  // Of a package, the first entry is taken as the model. A plain file, or a package without
  // entries, falls back to the file's own bytes.
  const [bytes = file.bytes] = isPackage(file.bytes) ? Object.values(unpack(file, () => true)) : [];
  const model = parseAmf(file.name, toUtf8(bytes));
  const scene = new MeshScene({ ...modelingFrame, metersPerUnit: metersPerUnitOf(model.unit) });
  const builder = new AmfBuilder(file.name, model, scene);
  builder.build();
  // This has to follow build(), since most losses are noticed only while objects are placed.
  if (builder.losses.size > 0) {
    const losses = new Intl.ListFormat('en').format(builder.losses);
    scene.warn(`${file.name} is shown without ${losses}.`);
  }
  return scene;
}

interface Shape {
  readonly name: string;
  readonly surfaces: readonly GlbScenePrimitive[];
}

class AmfBuilder {
  readonly losses = new Set<string>();
  readonly #model: AmfModel;
  readonly #scene: MeshScene;
  readonly #limit: PlacementLimit;
  readonly #shapes = new Map<AmfObject, readonly Shape[]>();

  constructor(name: string, model: AmfModel, scene: MeshScene) {
    this.#model = model;
    this.#scene = scene;
    this.#limit = new PlacementLimit(name);
    if (model.hasTextures) this.losses.add('its textures');
  }

  /** Whatever is no part of anything else stands where it was made. */
  build(): void {
    const { objects, constellations } = this.#model;
    // These are the very objects and instance lists that instances lead to, compared by identity
    // below. Copies that are switched off count too, so an object whose copies are all switched
    // off doesn't reappear at its original place.
    const placed = new Set(
      [...constellations.values()].flat().map(({ objectId }) => this.#find(objectId)),
    );
    for (const one of [...objects.values(), ...constellations.values()]) {
      if (!placed.has(one)) this.#place(one);
    }
  }

  /** Some programs give an object and the group of its copies the same id. */
  #find(id: string): AmfObject | readonly AmfInstance[] | undefined {
    // The object wins when both have the id. An instance in constellation 1 that names object 1
    // thus gets the object rather than its own group, and the group remains a starting point.
    return this.#model.objects.get(id) ?? this.#model.constellations.get(id);
  }

  #place(one: AmfObject | readonly AmfInstance[], placement?: Matrix, depth = 0): void {
    // Counting comes before any descent, because constellations that contain each other would
    // otherwise recurse without end.
    this.#limit.count(depth);
    if ('volumes' in one) {
      const shapes = this.#shapes.getOrInsertComputed(one, () => this.#shapesOf(one));
      for (const { name, surfaces } of shapes) this.#scene.add(name, surfaces, placement);
      return;
    }
    for (const { objectId, values } of one) {
      const copied = this.#find(objectId);
      // Only an explicit 0 switches a copy off; without the value it is shown. An instance whose
      // id leads nowhere is passed over silently.
      if (values.get('printable') === 0) {
        this.losses.add('the objects that are switched off for printing');
      } else if (copied) {
        const own = placementOf(values);
        // The copy's own matrix is on the right and so applies first, within the group. Swapped, a
        // group scaled by 2 would no longer double the distances between its copies.
        this.#place(copied, placement ? multiply(placement, own) : own, depth + 1);
      }
    }
  }

  #shapesOf(object: AmfObject): readonly Shape[] {
    const printed = object.volumes.filter((volume) => {
      // Keys lose their slic3r prefix, so that "slic3r.modifier" reaches useOf as "modifier".
      const settings = Array.from(
        volume.metadata,
        ([kind, value]) => [kind.replace(/^slic3r\./, ''), value] as const,
      );
      const use = useOf(new Map(settings));
      if (use === 'cut') this.losses.add('the cuts that its negative parts make');
      return use === 'print';
    });
    return printed.map((volume) => ({
      name: volume.metadata.get('name') || object.metadata.get('name') || '',
      surfaces: this.#surfacesOf(volume, object),
    }));
  }

  #surfacesOf(volume: AmfVolume, object: AmfObject): readonly GlbScenePrimitive[] {
    const material = this.#model.materials.get(volume.materialId ?? '');
    // Colours at the vertices replace the material altogether. Otherwise the nearest colour wins:
    // that of the surface, then of the volume, the object and the material. The material's name is
    // kept even if its colour is overruled.
    return Array.from(volume.surfaces.values()).flatMap(({ color, positions, vertexColors }) =>
      createPrimitive({
        positions: positions.toArray(),
        colors: vertexColors?.toArray(),
        material: vertexColors
          ? undefined
          : createMaterial(
              material?.metadata.get('name') ?? '',
              color ?? volume.color ?? object.color ?? material?.color,
            ),
      }),
    );
  }
}

const axes = ['x', 'y', 'z'] as const;

/** Scales, turns about x, then about y, then about z, and moves. */
function placementOf(values: ReadonlyMap<string, number>): Matrix {
  // Zero counts as missing too: a scale of 0 becomes 1, so it can't flatten the copy to nothing.
  const valueOf = (name: string, missing: number) => values.get(name) || missing;
  const turns = axes.map((axis) =>
    turnAbout([+(axis === 'x'), +(axis === 'y'), +(axis === 'z')], valueOf(`r${axis}`, 0)),
  );
  // The factors multiply: scale 2, scalex 3 and mirrorx -1 give -6 along x.
  const factors = axes.map(
    (axis) => valueOf('scale', 1) * valueOf(`scale${axis}`, 1) * valueOf(`mirror${axis}`, 1),
  );
  const [x = 1, y = 1, z = 1] = factors;
  const scaling = [x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1];
  // Each turn is multiplied from the left, so points are scaled first and then turned about x, y
  // and z in this order.
  const placement = [...turns.reduce((before, turn) => multiply(turn, before), scaling)];
  // Places 12 to 14 hold the move in a matrix stored by columns. Set last, it is neither scaled
  // nor turned.
  for (const [index, axis] of axes.entries()) placement[12 + index] = valueOf(`delta${axis}`, 0);
  return placement;
}
