/* oxlint-disable no-underscore-dangle -- the library's names */
import { Matrix4, Mesh, Object3D, SkinnedMesh } from 'three';
import { USDAParser } from 'three/addons/loaders/usd/USDAParser.js';
import { USDComposer } from 'three/addons/loaders/usd/USDComposer.js';
import { USDCParser } from 'three/addons/loaders/usd/USDCParser.js';
import { USDLoader } from 'three/addons/loaders/USDLoader.js';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import type { MeshScene } from './mesh-scene.ts';
import { bufferOf, parseByThree } from './three-loaders.ts';
import { sceneOfThree } from './three-scene.ts';
import { composeThings, usdSpecifiers, type UsdSpecs } from './usd-references.ts';

/** What the file that is read at the moment has, and nobody can show. */
const lost = new Set<string>();
let nameOfFile = '';

export async function readUsd(file: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  lost.clear();
  nameOfFile = file.name;
  const loaded = parseByThree(file, () => new USDLoader().parse(bufferOf(file.bytes)));
  const losses = new Intl.ListFormat('en').format(lost);
  const scene = await sceneOfThree(loaded, resolve);
  if (losses) scene.warn(`${file.name} is shown without ${losses}.`);
  return scene;
}

// The loader reads packages of several files by itself, so its parts are taught here what they lack.

const resolveReference = USDComposer.prototype._resolveReference;
USDComposer.prototype._resolveReference = function resolveOrNote(reference, variants) {
  const found = resolveReference.call(this, reference, variants);
  if (!found) lost.add(`what it takes from "${reference.replace(/^@(.*)@.*$/, '$1')}"`);
  return found;
};

const applyTransform = USDComposer.prototype.applyTransform;

/** Takes also matrices that lean, and steps with names of their own, such as "xformOp:translate:rotatePivot". */
USDComposer.prototype.applyTransform = function applyWhole(object, fields, attributes = {}) {
  const values = { ...fields, ...attributes };
  const steps = values['xformOpOrder'];
  if (!Array.isArray(steps) || steps.length === 0) {
    return applyTransform.call(this, object, fields, attributes);
  }
  const placement = new Matrix4();
  for (const step of steps) {
    const [, inverse = '', name = '', kind = ''] =
      /^(!invert!)?((xformOp:\w+).*)$/.exec(step) ?? [];
    const single = new Object3D();
    const order = { xformOpOrder: [inverse + kind] };
    applyTransform.call(this, single, order, { [kind]: values[name] });
    placement.multiply(single.matrix);
  }
  for (const place of [3, 7, 11]) placement.elements[place] = 0; // some files have numbers there that mean nothing
  // Where a thing refers to a mesh of another file, it places that mesh, which has a place within its file already.
  object.matrix.premultiply(placement);
  object.matrix.decompose(object.position, object.quaternion, object.scale);
  object.matrixAutoUpdate = false; // these three can't tell all of it
};

const buildMesh = USDComposer.prototype._buildMesh;
const built = new WeakMap<
  object,
  { readonly content: readonly unknown[]; readonly mesh: Mesh }[]
>();

/** Copies share what they are made of: there may be thousands. */
USDComposer.prototype._buildMesh = function buildOrShare(path, spec) {
  const attributes = this._getAttributes(path);
  const { points } = attributes;
  if (!points || typeof points !== 'object') return buildMesh.call(this, path, spec);
  const shape = Object.entries(attributes).filter(
    ([name]) => !/^(?:xformOp|visibility)/.test(name),
  );
  const looks = this._getGeomSubsets(path).flatMap((part) => [part.indices, part.materialPath]);
  const material = this._getMaterialPath(path, spec.fields) ?? path.split('/')[1]; // it may be that of all
  const content = [material, ...shape.flat(), ...looks];
  const alike = built.getOrInsertComputed(points, () => []);
  const known = alike.find(
    (one) =>
      one.content.length === content.length &&
      one.content.every((value, at) => value === content[at]),
  );
  if (!known || known.mesh instanceof SkinnedMesh) {
    const mesh = buildMesh.call(this, path, spec);
    alike.push({ content, mesh });
    return mesh;
  }
  const mesh = new Mesh(known.mesh.geometry, known.mesh.material);
  mesh.name = path.slice(path.lastIndexOf('/') + 1);
  this.applyTransform(mesh, spec.fields, attributes);
  return mesh;
};

const parseText = USDAParser.prototype.parseData;
USDAParser.prototype.parseData = function parseWhole(text) {
  const layer = parseText.call(this, withKnownWords(text));
  if (/^\s*variantSet\s/m.test(text)) lost.add('its variants');
  restoreFields(layer.specsByPath);
  completeThings(layer.specsByPath);
  return layer;
};

/** The parser drops what it doesn't know, but keeps any property, and any type of a thing. */
function withKnownWords(text: string): string {
  return text
    .replaceAll(/^(\s*)custom\s+/gm, '$1')
    .replaceAll(/^(\s*)(over|class)\s+(\w*)/gm, '$1def $2_$3 ')
    .replaceAll(
      /^(\s*)(?:(?:prepend|append|add)\s+)?(inherits|references|payload|specializes|active)\s*=/gm,
      '$1token field:$2 =',
    );
}

function restoreFields(specs: UsdSpecs): void {
  for (const path of Object.keys(specs)) {
    const { specType, fields } = specs[path]!;
    const [, thing, field] = /^(.*)\.field:(\w+)$/.exec(path) ?? [];
    if (thing && field) {
      const value = fields['default'] === 'false' ? false : fields['default'];
      specs[thing] = { ...specs[thing]!, fields: { ...specs[thing]!.fields, [field]: value } };
      delete specs[path];
      continue;
    }
    const [, word, typeName] = /^(over|class)_(.*)$/.exec(String(fields['typeName'])) ?? [];
    if (word)
      specs[path] = {
        specType,
        fields: { ...fields, typeName, specifier: usdSpecifiers.indexOf(word as 'over') },
      };
  }
}

const parseBytes = USDCParser.prototype.parseData;
USDCParser.prototype.parseData = function parseWhole(bytes) {
  const layer = parseBytes.call(this, bytes);
  const specs = layer.specsByPath;
  for (const [path, { specType, fields }] of Object.entries(specs)) {
    const inherits = listOf(fields['inheritPaths']);
    const specializes = listOf(fields['specializes']);
    if (inherits || specializes)
      specs[path] = { specType, fields: { ...fields, inherits, specializes } };
  }
  completeThings(specs);
  return layer;
};

function completeThings(specs: UsdSpecs): void {
  composeThings(nameOfFile, specs);
  const scatters = Object.values(specs).some(
    ({ fields }) => fields['typeName'] === 'PointInstancer',
  );
  if (scatters) lost.add('the copies that it scatters');
}

function listOf(paths: unknown): string | undefined {
  return Array.isArray(paths) ? paths.map((path) => `<${path}>`).join() : undefined;
}

const readValue = USDCParser.prototype._readScalarValue;
USDCParser.prototype._readScalarValue = function readMore(type) {
  const isReferences = type === 35;
  return isReferences || type === 55
    ? readReferences(this, isReferences)
    : readValue.call(this, type);
};

const DICTIONARY = 31;

/** Lists of what is added, taken away and so on, of which only some are there. Those to refer to come first. */
function readReferences(parser: USDCParser, haveMetadata: boolean): string {
  const { reader, paths, strings, tokens } = parser;
  const kinds = reader.readUint8();
  const references: string[] = [];
  for (const kind of [0x02, 0x04, 0x20, 0x40]) {
    const count = kinds & kind ? reader.readUint64() : 0;
    for (let item = 0; item < count; item += 1) {
      const file = tokens[strings[reader.readUint32()]!];
      const path = paths[reader.readUint32()];
      references.push(`${file ? `@${file}@` : ''}${path ? `<${path}>` : ''}`);
      reader.readFloat64(); // when its animation begins
      reader.readFloat64(); // and how fast it runs
      if (haveMetadata) parser._readScalarValue(DICTIONARY);
    }
  }
  return references.join();
}
