export { createImportFileInventory, type ImportFileInventory } from './file-inventory.ts';
export {
  extractReferencedGltfUris,
  readGltfReferences,
  resolveGltfUri,
} from './gltf-references.ts';
export { ImportLoader, type ImportedFile, type ImportLoaderOptions } from './import-loader.ts';
