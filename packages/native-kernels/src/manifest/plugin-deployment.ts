import { isPlainRecord } from '@zorlen/core';
import {
  PreparationError,
  type DependencyVariant,
  type KernelDeployment,
  type PluginDeploymentManifest,
} from '../contract.ts';
import { readDependencyFile } from './dependency-file.ts';
import { compareVersions, readTarget, targetFloor, targetKey } from './target.ts';
import { ManifestProblem, memberOf, readList, readMembers, readPattern } from './values.ts';

const SCHEMA_VERSION = 1;
const name = /^[A-Za-z\d][\w.+-]*$/;
const dependencyName = { pattern: name, description: 'a dependency name' };
const kernelId = { pattern: name, description: 'a kernel id' };
const fileExtension = {
  pattern: /^[A-Za-z\d]+(?:[._-][A-Za-z\d]+)*$/,
  description: 'a file extension without its dot',
};

/** Reads a package's "qiv-plugin.json", whose name for messages is the source. */
export function parsePluginDeployment(
  value: unknown,
  source = 'qiv-plugin.json',
): PluginDeploymentManifest {
  try {
    const members = readMembers(value, '', ['//', 'schemaVersion', 'dependencies', 'kernels']);
    const { '//': comment, schemaVersion } = members;
    if (comment !== undefined && typeof comment !== 'string') {
      throw new ManifestProblem('//', 'must be a comment string');
    }
    if (schemaVersion !== SCHEMA_VERSION) {
      const text = `is ${JSON.stringify(schemaVersion)}; this host reads schema ${SCHEMA_VERSION}`;
      throw new ManifestProblem('schemaVersion', text);
    }
    const dependencies = readDependencies(members.dependencies);
    return { schemaVersion, dependencies, kernels: readKernels(members.kernels, dependencies) };
  } catch (error) {
    if (!(error instanceof ManifestProblem)) throw error;
    const message = `${source}: ${error.message}. The package is broken; report it or pin another version.`;
    throw new PreparationError('MANIFEST_INVALID', message, { field: error.field, cause: error });
  }
}

type Dependencies = PluginDeploymentManifest['dependencies'];

function readDependencies(value: unknown): Dependencies {
  return readEntries(value, 'dependencies', 'dependency', (variants, field, id) => {
    readPattern(id, field, dependencyName);
    const read = readList(variants, field, readVariant);
    for (const [index, { target }] of read.entries()) {
      const earlier = read.findIndex((other) => isSameTarget(other.target, target));
      if (earlier === index) continue;
      const text = `repeats ${field}[${earlier}].target (same key and floor)`;
      throw new ManifestProblem(`${field}[${index}].target`, text);
    }
    return read;
  });
}

type Target = DependencyVariant['target'];

function isSameTarget(first: Target, second: Target): boolean {
  const [floor, otherFloor] = [targetFloor(first), targetFloor(second)];
  if (targetKey(first) !== targetKey(second)) return false;
  if (floor === undefined || otherFloor === undefined) return floor === otherFloor;
  return compareVersions(floor, otherFloor) === 0;
}

function readVariant(value: unknown, field: string): DependencyVariant {
  if (isPlainRecord(value) && Object.hasOwn(value, 'payloads')) {
    const text = 'was renamed to "files"; rename the field and keep its entries';
    throw new ManifestProblem(memberOf(field, 'payloads'), text);
  }
  const members = readMembers(value, field, ['target', 'files']);
  const target = readTarget(members.target, memberOf(field, 'target'));
  const filesField = memberOf(field, 'files');
  const files = readList(members.files, filesField, readDependencyFile);
  for (const [index, file] of files.entries()) {
    const earlier = files.findIndex((other) => other.name === file.name);
    if (earlier === index) continue;
    const text = `"${file.name}" repeats ${filesField}[${earlier}].name`;
    throw new ManifestProblem(`${filesField}[${index}].name`, text);
  }
  return { target, files };
}

function readKernels(
  value: unknown,
  dependencies: Dependencies,
): Readonly<Record<string, KernelDeployment>> {
  return readEntries(value, 'kernels', 'kernel', (kernel, field, id) => {
    readPattern(id, field, kernelId);
    const { requires, extensions } = readMembers(kernel, field, ['requires', 'extensions']);
    return {
      requires: readList(requires, memberOf(field, 'requires'), (dependency, at) => {
        if (typeof dependency === 'string' && Object.hasOwn(dependencies, dependency)) {
          return dependency;
        }
        const text = `names ${JSON.stringify(dependency)}, which dependencies does not declare`;
        throw new ManifestProblem(at, text);
      }),
      extensions: readList(extensions, memberOf(field, 'extensions'), (extension, at) =>
        readPattern(extension, at, fileExtension),
      ),
    };
  });
}

/** An object whose member names are ids. It has some. */
function readEntries<Entry>(
  value: unknown,
  field: string,
  what: string,
  readEntry: (value: unknown, field: string, id: string) => Entry,
): Readonly<Record<string, Entry>> {
  if (!isPlainRecord(value) || Object.keys(value).length === 0) {
    throw new ManifestProblem(field, `must be an object with at least one ${what}`);
  }
  return Object.fromEntries(
    Object.entries(value).map(([id, entry]) => [id, readEntry(entry, memberOf(field, id), id)]),
  );
}
