export { sphereOf, type PlainMesh } from './sphere.ts';
