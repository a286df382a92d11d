/*
 * Takes a boundary representation out of glTF JSON into document properties on reading, and puts
 * it back on writing. The record for the whole file hangs on the document's root, and each node
 * may hold the number of the solid it shows. Both sit under the same extension name, so `read` and
 * `write` find them again with `getExtension`. Malformed entries are skipped without an error.
 */
import {
  Extension,
  ExtensionProperty,
  PropertyType,
  type IProperty,
  type Nullable,
  type ReaderContext,
  type WriterContext,
} from '@gltf-transform/core';
import { isPlainRecord } from '@zorlen/core';
import { kittyCadBoundaryRepresentationExtension as NAME } from '@zorlen/types';
import { PayloadProperty } from './payload-property.ts';

/**
 * Serves twice: as the default of a solid that was not set, and as an index at which no JSON node
 * is found.
 */
const UNSET = -1;

/** Carries a modelling service's boundary representation through reading and writing. */
export class KittyCadBoundaryRepresentation extends Extension {
  static override readonly EXTENSION_NAME = NAME;
  override readonly extensionName = NAME;

  /**
   * The new property belongs to the document's graph but is written only once `setExtension`
   * attaches it to the root.
   */
  createRoot(): KittyCadBrepRoot {
    return new KittyCadBrepRoot(this.document.getGraph());
  }

  createNode(): KittyCadBrepNode {
    return new KittyCadBrepNode(this.document.getGraph());
  }

  read({ jsonDoc: { json }, nodes }: ReaderContext): this {
    const payload = json.extensions?.[NAME];
    if (isPlainRecord(payload)) {
      this.document.getRoot().setExtension(NAME, this.createRoot().setPayload(payload));
    }
    // Relies on `nodes` having the order of the JSON nodes, so that one index fits both.
    for (const [index, definition] of (json.nodes ?? []).entries()) {
      const brep = definition.extensions?.[NAME];
      if (isPlainRecord(brep) && typeof brep['solid'] === 'number') {
        nodes[index]?.setExtension(NAME, this.createNode().setSolid(brep['solid']));
      }
    }
    return this;
  }

  write({ jsonDoc: { json }, nodeIndexMap }: WriterContext): this {
    const root = this.document.getRoot();
    const brep = root.getExtension<KittyCadBrepRoot>(NAME);
    // Spreading the old extensions first keeps those that others have already written.
    if (brep) json.extensions = { ...json.extensions, [NAME]: brep.getPayload() };
    for (const node of root.listNodes()) {
      const solid = node.getExtension<KittyCadBrepNode>(NAME)?.getSolid();
      const definition = json.nodes?.[nodeIndexMap.get(node) ?? UNSET];
      // Solid 0 is valid, so the test is for undefined and not for a falsy value.
      if (solid === undefined || definition === undefined) continue;
      definition.extensions = { ...definition.extensions, [NAME]: { solid } };
    }
    return this;
  }
}

/** The solids, shells, faces, loops and edges of the whole file. */
export class KittyCadBrepRoot extends PayloadProperty {
  static override readonly EXTENSION_NAME = NAME;
  /**
   * `declare` emits no field. A real one would be initialised after the base constructor has
   * called `init`, and would wipe what that set.
   */
  declare extensionName: typeof NAME;
  declare propertyType: 'KittyCadBrepRoot';
  declare parentTypes: [PropertyType.ROOT];

  protected init(): void {
    this.extensionName = NAME;
    this.propertyType = 'KittyCadBrepRoot';
    this.parentTypes = [PropertyType.ROOT];
  }
}

interface IBrepNode extends IProperty {
  solid: number;
}

/** Which solid of the boundary representation a node shows. */
export class KittyCadBrepNode extends ExtensionProperty<IBrepNode> {
  static override readonly EXTENSION_NAME = NAME;
  declare extensionName: typeof NAME;
  declare propertyType: 'KittyCadBrepNode';
  declare parentTypes: [PropertyType.NODE];

  protected init(): void {
    this.extensionName = NAME;
    this.propertyType = 'KittyCadBrepNode';
    this.parentTypes = [PropertyType.NODE];
  }

  protected override getDefaults(): Nullable<IBrepNode> {
    return Object.assign(super.getDefaults() as IProperty, { solid: UNSET });
  }

  getSolid(): number | undefined {
    const solid = this.get('solid');
    // Any negative number counts as unset: after `setSolid(-5)` this gives undefined.
    return solid >= 0 ? solid : undefined;
  }

  setSolid(solid: number): this {
    return this.set('solid', solid);
  }
}
