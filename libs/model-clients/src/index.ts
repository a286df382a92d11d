export { validateExport, type ExportValidation } from './container/validate-export.ts';
