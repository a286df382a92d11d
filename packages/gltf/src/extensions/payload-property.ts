import { ExtensionProperty, type IProperty, type Nullable } from '@gltf-transform/core';
import type { PlainRecord } from '@zorlen/core';

interface IPayload extends IProperty {
  payload: PlainRecord;
}

/** What an extension says of a whole file, as one JSON record that is copied in and out. */
export abstract class PayloadProperty extends ExtensionProperty<IPayload> {
  protected override getDefaults(): Nullable<IPayload> {
    return Object.assign(super.getDefaults() as IProperty, { payload: {} });
  }

  getPayload(): PlainRecord {
    return structuredClone(this.get('payload'));
  }

  setPayload(payload: PlainRecord): this {
    return this.set('payload', structuredClone(payload));
  }
}
