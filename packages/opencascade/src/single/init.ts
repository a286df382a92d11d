/*
 * Sets up the single variant, whose bindings are imported when load is called.
 */
import { createInstanceOf, wasmExceptions } from '../fixed-variant.ts';

export const createInstance = createInstanceOf({
  variant: 'single',
  capabilities: [wasmExceptions],
  load: () => import('replicad-opencascadejs'),
});
