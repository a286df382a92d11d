import {
  Extension,
  PropertyType,
  type ReaderContext,
  type WriterContext,
} from '@gltf-transform/core';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { zorlenTopologyExtension as NAME } from '@zorlen/types';
import { decodeTopology, encodeTopology, topologyReference } from '../topology-extension.ts';
import { PayloadProperty } from './payload-property.ts';

/** Carries the CAD topology of a file through reading and writing. */
export class ZorlenTopology extends Extension {
  static override readonly EXTENSION_NAME = NAME;
  override readonly extensionName = NAME;
  override readonly prewriteTypes = [PropertyType.BUFFER];

  createRoot(): ZorlenTopologyRoot {
    return new ZorlenTopologyRoot(this.document.getGraph());
  }

  /** Takes both forms: the payload itself, and a reference to the buffer view that holds it. */
  read({ jsonDoc: { json }, bufferViews }: ReaderContext): this {
    const value = json.extensions?.[NAME];
    if (!isPlainRecord(value)) return this;
    const payload =
      'topologyBufferView' in value
        ? decodeTopology(bufferViews[value['topologyBufferView'] as number])
        : value;
    if (payload) this.document.getRoot().setExtension(NAME, this.createRoot().setPayload(payload));
    return this;
  }

  /** Queues the payload as one more buffer view, whose index `write` learns. */
  override prewrite({ otherBufferViews, extensionData }: WriterContext): this {
    const root = this.document.getRoot();
    const topology = root.getExtension<ZorlenTopologyRoot>(NAME);
    if (!topology) return this;
    const bytes = topology.getEncodedPayload() ?? encodeTopology(topology.getPayload());
    const buffer = root.listBuffers()[0] ?? this.document.createBuffer();
    otherBufferViews.set(buffer, [...(otherBufferViews.get(buffer) ?? []), bytes]);
    extensionData[NAME] = bytes;
    return this;
  }

  write({ jsonDoc: { json }, otherBufferViewsIndexMap, extensionData }: WriterContext): this {
    const view = otherBufferViewsIndexMap.get(extensionData[NAME] as Uint8Array);
    if (view !== undefined)
      json.extensions = { ...json.extensions, [NAME]: topologyReference(view) };
    return this;
  }
}

// Kept beside the properties, so that a copied property and a new payload start without one.
const encodedPayloads = new WeakMap<ZorlenTopologyRoot, Uint8Array>();

export class ZorlenTopologyRoot extends PayloadProperty {
  static override readonly EXTENSION_NAME = NAME;
  declare extensionName: typeof NAME;
  declare propertyType: 'ZorlenTopologyRoot';
  declare parentTypes: [PropertyType.ROOT];

  protected init(): void {
    this.extensionName = NAME;
    this.propertyType = 'ZorlenTopologyRoot';
    this.parentTypes = [PropertyType.ROOT];
  }

  /** Drops the queued encoding too, which would no longer agree. */
  override setPayload(payload: PlainRecord): this {
    encodedPayloads.delete(this);
    return super.setPayload(payload);
  }

  getEncodedPayload(): Uint8Array | undefined {
    return encodedPayloads.get(this);
  }

  /** Queues bytes that are written as they are in place of the payload. */
  setEncodedPayload(encoded: Uint8Array): this {
    encodedPayloads.set(this, encoded);
    return this;
  }
}
