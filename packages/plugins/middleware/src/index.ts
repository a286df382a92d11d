export { parameterFileResolver } from './parameter-file-resolver.ts';
