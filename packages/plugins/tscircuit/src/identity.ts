import libraries from '../libraries/package.json' with { type: 'json' };

export const kernelId = 'tscircuit';

/** The library that elements are made with, the circuit compiler, and the types of its elements' properties. */
export const packages = {
  react: packageOf('react'),
  core: packageOf('@tscircuit/core'),
  props: packageOf('@tscircuit/props'),
};

function packageOf(name: keyof typeof libraries.dependencies) {
  return { name, version: libraries.dependencies[name] };
}
