// For those who deliver Qiv: makes the manifests of packages with Python programs.

export { packPython, type PackedPython } from './pack-python.ts';
export { pinFile } from './pin-file.ts';
export { pinWheels } from './pin-wheels.ts';
